#include "session/tables/query_references.h"

namespace tv {

bool QueryReferences::toDriverValue(IUnknown* object, Owned<DbValue>& value) const {
  const auto field = query<IQEField>(object);
  if (!field) return false;
  SetDbValueField(*value, MakeDbFieldInfo(field.get(), tables_).get());
  return true;
}

}  // namespace tv
