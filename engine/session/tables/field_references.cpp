#include "session/tables/field_references.h"

namespace tv {

bool FieldReferences::toDriverValue(IUnknown* object, Owned<DbValue>& value) const {
  const auto field = query<IQEField>(object);
  if (!field) return false;
  SetDbValueField(*value, MakeDbFieldInfo(field.get(), tables_).get());
  return true;
}

}  // namespace tv
