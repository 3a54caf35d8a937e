/*
 * Guards a property's setters and value by its attribute bits, and keeps secrets from hosts while
 * drivers still get them. get_Value refuses passwords and strips secrets from text where
 * hideSecrets was called, whereas value() gives the raw value that PropertyToDbProperty hands on.
 * Children live in a CQEProperties made on first request, and copying and conversion walk down
 * through it. FillPropertyFromDbProperty needs its order of calls: type before value, and
 * attributes at the end.
 */
#include "core/cqe_property.h"

#include <atomic>

#include "core/cqe_properties.h"
#include "core/driver_values.h"
#include "core/getters.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/records.h"
#include "driverkit/secrets.h"

namespace tv {

namespace {

// Once set, these stay.
constexpr std::int32_t lastingAttributes = QEPropAttribute_ReadOnlyValue | QEPropAttribute_ReadOnlyMembers |
                                           QEPropAttribute_Password | QEPropAttribute_SystemProperty |
                                           QEPropAttribute_InternalProperty;

// A value that doesn't fit its type stays empty. It must not keep the rest of a driver's answer out.
void takeValue(IQEProperty* property, const DbValue& value, const SessionRef& session) {
  try {
    // A failed put_Value becomes an exception, so one handler covers both the conversion and the
    // storing.
    ThrowIfFailed(property->put_Value(DriverValueToVariant(value, session)));
  } catch (const QEException& error) {
    // Lack of memory says nothing about the value, so it goes on to the caller.
    if (error.result() == E_OUTOFMEMORY) throw;
  }
}

}  // namespace

// The name, localized name and description share this check. It tests ReadOnlyMembers, while
// put_Value tests ReadOnlyValue, so a system property can have a fixed name and a value that hosts
// may change.
HRESULT CQEProperty::putMember(std::u16string& member, BSTR text) {
  if (has(QEPropAttribute_ReadOnlyMembers)) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  return method([&] { member = view(text); });
}

HRESULT CQEProperty::get_Value(VARIANT* value) {
  if (!value) return report(E_POINTER);
  // Holds for callers inside the engine too; they need value() to read a password.
  if (has(QEPropAttribute_Password)) return report(QE_E_WRITE_ONLY, message::writeOnlyValue);
  if (!hidesSecrets_ || !VariantIsString(value_)) return VariantCopyInd(value, &value_);
  return method([&] {
    const Variant shown(withoutSecrets(name_, VariantGetString(value_)));
    return VariantCopyInd(value, &shown);
  });
}

// The flag alone isn't enough: the answer is true only if stripping would change the text.
bool CQEProperty::hasHiddenSecrets() const {
  const std::u16string_view text = VariantGetString(value_);
  return hidesSecrets_ && withoutSecrets(name_, text) != text;
}

void CQEProperty::setGivenNow() {
  // One counter for all properties, so stamps can be compared across lists. It is atomic because
  // properties may be set on several threads. The first stamp is 1, which leaves 0 for a property
  // that was never given.
  static std::atomic<std::uint64_t> latest{0};
  givenAt_ = ++latest;
}

HRESULT CQEProperty::put_Value(VARIANT value) {
  if (has(QEPropAttribute_ReadOnlyValue)) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  // Stamped before the conversion, so an attempt that fails counts as given as well.
  setGivenNow();
  return method([&] {
    // What a by-reference value points to is gone after the call.
    Variant copy;
    const HRESULT copied = VariantCopyInd(&copy, &value);
    // Cleared before the conversion, which may throw. The property is then empty and doesn't keep
    // its old value.
    value_.clear();
    if (FAILED(copied)) {
      // The failure itself is stored as an error value, so later readers can tell it from an empty
      // one.
      value_.vt = VT_ERROR;
      value_.scode = copied;
      return copied;
    }
    // Without a declared type the value is kept as it came.
    value_ = dataType_ == QEUnknownValue ? std::move(copy) : ConvertRangeValue(dataType_, std::move(copy));
    return S_OK;
  });
}

// A value that is already stored isn't converted, so the type has to be set before the value.
HRESULT CQEProperty::put_DataType(QEValueTypeEnum type) {
  if (has(QEPropAttribute_ReadOnlyMembers)) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  dataType_ = type;
  return S_OK;
}

HRESULT CQEProperty::put_Attributes(std::int32_t attributes) {
  if (has(QEPropAttribute_ReadOnlyMembers)) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  // Putting 0 on a property with the password bit leaves that bit set. Once ReadOnlyMembers is in,
  // this method refuses further calls, and only setUp and addAttributes can still change the bits.
  attributes_ = attributes | (attributes_ & lastingAttributes);
  return S_OK;
}

HRESULT CQEProperty::get_ChildProperties(IQEProperties** properties) {
  return answer(properties, [&] {
    // Asking creates the list, so one of these properties answers with an empty list, not with
    // null, when it has no children.
    if (!childProperties_)
      childProperties_ = make<CQEProperties>(sessionLink(), CollectionSettings{.allowDuplicateNames = true});
    return childProperties_;
  });
}

// Reads childProperties_ directly, as the getter would create lists during the search. A host's
// own objects among the children aren't looked into. The recursion ends because CQEProperties::Add
// refuses cycles.
bool CQEProperty::holds(const CQEProperties& list) const {
  if (!childProperties_) return false;
  if (childProperties_.get() == &list) return true;
  for (std::size_t i = 0; i < childProperties_->size(); ++i) {
    const auto child = engineObject<CQEProperty>(childProperties_->item(i));
    if (child && child->holds(list)) return true;
  }
  return false;
}

// Replaces all attributes, including those that put_Attributes would keep, and neither converts
// nor stamps the value.
void CQEProperty::setUp(std::u16string localizedName, std::u16string description, Variant value,
                        std::int32_t attributes) {
  localizedName_ = std::move(localizedName);
  description_ = std::move(description);
  value_ = std::move(value);
  attributes_ = attributes;
}

// The name is checked as well, since a property may hold a secret without carrying the password
// bit.
bool isSecret(IQEProperty* property) {
  return (ask(property, &IQEProperty::get_Attributes) & QEPropAttribute_Password) ||
         isSecretName(ask(property, &IQEProperty::get_Name));
}

// Strips secrets whether or not hideSecrets was called, and also from a host's own objects.
Variant valueWithoutSecrets(IQEProperty* property) {
  if (isSecret(property)) return {};
  Variant value = ask(property, &IQEProperty::get_Value);
  if (!VariantIsString(value)) return value;
  const std::u16string_view text = VariantGetString(value);
  const std::u16string shown = withoutSecrets(ask(property, &IQEProperty::get_Name), text);
  return shown == text ? value : Variant(shown);
}

ComPtr<CQEProperty> CopyProperty(IQEProperty* source, const SessionLink& session) {
  auto copy = make<CQEProperty>(session, ask(source, &IQEProperty::get_Name),
                                ask(source, &IQEProperty::get_DataType, QEUnknownValue));
  // The copy is read through the public getters, so where hideSecrets is on it receives the text
  // without the secrets. hidesSecrets_ itself isn't copied.
  const std::int32_t attributes = ask(source, &IQEProperty::get_Attributes);
  copy->setUp(ask(source, &IQEProperty::get_LocalizedName), ask(source, &IQEProperty::get_Description),
              attributes & QEPropAttribute_Password ? Variant() : ask(source, &IQEProperty::get_Value), attributes);

  const auto children = ask(source, &IQEProperty::get_ChildProperties);
  if (!children) return copy;
  ComPtr<IQEProperties> copiedChildren;
  ThrowIfFailed(copy->get_ChildProperties(copiedChildren.put()));
  for (const auto& child : itemsOf<IQEProperty>(children.get()))
    copiedChildren->Add(CopyProperty(child.get(), session).get());
  return copy;
}

Owned<DbProperty> PropertyToDbProperty(IQEProperty* property, const SessionRef& session) {
  // value() gets past the refusal and the stripping in get_Value. A host's own object can be read
  // only through its interface.
  const auto own = engineObject<CQEProperty>(property);
  Variant value = own ? own->value() : ask(property, &IQEProperty::get_Value);
  // Drivers get integers of 64 bits as decimals.
  if (value.vt == VT_I8 || value.vt == VT_UI8) value = ConvertRangeValue(QEDecimalValue, std::move(value));

  Owned<DbProperty> record;
  setText(record->name, ask(property, &IQEProperty::get_Name));
  setText(record->localizedName, ask(property, &IQEProperty::get_LocalizedName));
  setText(record->description, ask(property, &IQEProperty::get_Description));
  record->valueType = ask(property, &IQEProperty::get_DataType, QEUnknownValue);
  record->attributes = static_cast<std::uint32_t>(ask(property, &IQEProperty::get_Attributes));
  *record->value = std::exchange(*RangeValueToDriverValues(value, session), DbValue{});
  const auto children = ask(property, &IQEProperty::get_ChildProperties);
  if (!children) return record;
  Owned<DbPropertyCollection> copies = PropertiesToDbPropertyCollection(children.get(), session);
  // An empty list is left out, so a null children pointer means none. release hands the ownership
  // to the record.
  if (copies->count > 0) record->children = copies.release();
  return record;
}

void FillPropertyFromDbProperty(const DbProperty& record, IQEProperty* property, const SessionRef& session) {
  property->put_Name(Bstr(textOf(record.name)).get());
  property->put_LocalizedName(Bstr(textOf(record.localizedName)).get());
  property->put_Description(Bstr(textOf(record.description)).get());
  // Set before the value, because put_Value converts to the type that is in place at that moment.
  property->put_DataType(static_cast<QEValueTypeEnum>(record.valueType));
  if (record.value) takeValue(property, *record.value, session);
  if (record.children && record.children->count > 0) {
    ComPtr<IQEProperties> children;
    ThrowIfFailed(property->get_ChildProperties(children.put()));
    AddPropertiesFromDbPropertyCollection(*record.children, children.get(), session);
  }
  // Last, so that read-only bits don't stand in the way.
  property->put_Attributes(static_cast<std::int32_t>(record.attributes));
}

}  // namespace tv
