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

std::u16string CQEParameter::scope() const {
  auto* const connection = dynamic_cast<TableConnection*>(parent());
  return connection ? connection->tableSource().parameterScope() : std::u16string();
}

bool CQEParameter::isSameAs(const CQEParameter& other) const {
  if (this == &other) return true;
  if (description_.name != other.description_.name) return false;
  const std::u16string ownScope = scope();
  return !ownScope.empty() && ownScope == other.scope();
}

}  // namespace tv
