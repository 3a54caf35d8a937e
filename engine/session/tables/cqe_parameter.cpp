#include "session/tables/cqe_parameter.h"

namespace tv {

HRESULT CQEParameter::Update(IQEParameter* parameter, VARIANT_BOOL* isChanged) {
  if (!parameter || !isChanged) return report(E_POINTER);
  return method([&] {
    ParameterDescription current = describe(parameter);
    *isChanged = description_ == current ? VARIANT_FALSE : VARIANT_TRUE;
    if (*isChanged) description_ = std::move(current);
  });
}

}  // namespace tv
