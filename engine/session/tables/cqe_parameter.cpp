#include "session/tables/cqe_parameter.h"

namespace tv {

HRESULT CQEParameter::get_FullName(BSTR* name) {
  return method([&] {
    Bstr alias;
    if (table_) table_->get_Alias(alias.put());
    return getter(name, alias.view().empty() ? parameter_.name : alias.str() + u'.' + parameter_.name);
  });
}

HRESULT CQEParameter::get_table(IQETable** table) {
  if (!table) return report(E_POINTER);
  *table = nullptr;
  return table_ ? assignOut(table, ComPtr<IQETable>(table_)) : report(E_FAIL);
}

HRESULT CQEParameter::Update(IQEParameter* parameter, VARIANT_BOOL* isChanged) {
  if (!parameter || !isChanged) return report(E_POINTER);
  return method([&] { return assignOut(isChanged, update(describe(parameter))); });
}

bool CQEParameter::update(ParameterDescription current) {
  if (parameter_ == current) return false;
  parameter_ = std::move(current);
  return true;
}

}  // namespace tv
