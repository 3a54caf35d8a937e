#include "session/tables/cqe_parameter.h"

#include "session/tables/cqe_table.h"

namespace tv {

CQEParameter::CQEParameter(SessionLink session, ParameterDescription parameter, IQETable* table)
    : DescribedField(std::move(session), std::move(parameter)), table_(table) {
  if (auto* const known = engineObjectPointer<CQETable>(table)) tableLifetime_ = known->lifetime();
}

HRESULT CQEParameter::Update(IQEParameter* parameter, VARIANT_BOOL* isChanged) {
  if (!parameter || !isChanged) return report(E_POINTER);
  return method([&] {
    ParameterDescription current = describe(parameter);
    *isChanged = description_ == current ? VARIANT_FALSE : VARIANT_TRUE;
    if (*isChanged) description_ = std::move(current);
    isOffline_ = false;
  });
}

}  // namespace tv
