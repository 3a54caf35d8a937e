#include "core/connection_properties.h"

#include <tvplatform/text.h>

#include "core/collection.h"

namespace tv {

namespace {

Variant valueOf(IQEConnection* connection, std::u16string_view name) {
  const auto properties = ask(connection, &IQEConnection::get_Properties);
  return ask(findItem<IQEProperty>(properties.get(), Variant(name)).get(), &IQEProperty::get_Value);
}

}  // namespace

bool ReadBoolConnectionPropertyById(IQEConnection* connection, std::uint32_t nameId, bool defaultValue) {
  Variant value = valueOf(connection, loadMessage(nameId));
  if (value.vt == VT_EMPTY || FAILED(VariantChangeType(&value, &value, 0, VT_BOOL))) return defaultValue;
  return value.boolVal != VARIANT_FALSE;
}

bool isSwitchedOff(IQEConnection* connection, std::u16string_view name) {
  const Variant value = valueOf(connection, name);
  return VariantIsString(value) && equalNoCase(VariantGetString(value), u"FALSE");
}

}  // namespace tv
