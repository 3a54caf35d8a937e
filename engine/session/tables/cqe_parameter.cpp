#include "session/tables/cqe_parameter.h"

#include "core/getters.h"

namespace tv {

HRESULT CQEParameter::get_FullName(BSTR* name) {
  return method([&] {
    const std::u16string alias = ask(table_, &IQETable::get_Alias);
    return getter(name, alias.empty() ? parameter_.name : alias + u'.' + parameter_.name);
  });
}

HRESULT CQEParameter::get_table(IQETable** table) {
  if (!table) return report(E_POINTER);
  *table = nullptr;
  return table_ ? assignOut(table, ComPtr<IQETable>(table_)) : report(E_FAIL);
}

HRESULT CQEParameter::Update(IQEParameter* parameter, VARIANT_BOOL* isChanged) {
  if (!parameter || !isChanged) return report(E_POINTER);
  return method([&] {
    ParameterDescription current = describe(parameter);
    *isChanged = parameter_ == current ? VARIANT_FALSE : VARIANT_TRUE;
    if (*isChanged) parameter_ = std::move(current);
  });
}

}  // namespace tv
