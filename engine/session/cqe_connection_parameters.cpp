#include "session/cqe_connection.h"
#include "session/tables/member_merge.h"

namespace tv {

ComPtr<CQEParameters> CQEConnection::newParameters() { return make<CQEParameters>(sessionLink(), this); }

ComPtr<CQEParameters> CQEConnection::fetchConnectionParameters() {
  const auto parameters = newParameters();
  for (ParameterDescription& parameter : source_->connectionParameters())
    parameters->makeParameter(std::move(parameter));
  return parameters;
}

HRESULT CQEConnection::get_ConnectionParameters(IQEParameters** parameters) {
  return answer(parameters, [&] {
    if (parameters_) return parameters_;
    const auto parameters = isOpenNow() ? fetchConnectionParameters() : newParameters();
    if (!parameters_) setChild(parameters_, parameters);  // else a call within this one was quicker
    return parameters_;
  });
}

HRESULT CQEConnection::ResyncConnectionParameters(QEChangeTypeEnum* changes) {
  if (!changes) return report(E_POINTER);
  *changes = parameterChanges_;
  if (parameterChanges_ != QEChange_None || !source_->knowsParameters()) return S_OK;  // told once, true for good
  return method([&] {
    const auto latest = fetchConnectionParameters();
    if (!parameters_) return setChild(parameters_, latest);
    const auto merged = mergeMembers(itemsOf<IQEParameter>(parameters_), itemsOf<IQEParameter>(latest.get()));
    const auto parameters = newParameters();
    for (const auto& parameter : merged.items) parameters->addObject(parameter.get());
    setChild(parameters_, parameters);
    *changes = parameterChanges_ = static_cast<QEChangeTypeEnum>(merged.changes);
  });
}

HRESULT CQEConnection::SetConnectionParameterValues(IQEParameterValues* values) {
  return method([&] { source_->setConnectionParameterValues(values); });
}

HRESULT CQEConnection::MakeConnectionParameter(BSTR name, BSTR description, QEParameterDirectionEnum direction,
                                               QEValueTypeEnum type, std::int32_t size, std::int32_t attributes,
                                               VARIANT_BOOL isNullable, VARIANT_BOOL allowsMultipleValues,
                                               VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                                               IQEParameter** parameter) {
  return method([&] {
    if (!parameters_) setChild(parameters_, newParameters());
    return parameters_->MakeParameterWithId(nullptr, nullptr, name, description, direction, type, size, attributes,
                                            isNullable, allowsMultipleValues, allowsRanges, defaultValue, parameter);
  });
}

HRESULT CQEConnection::get_HiddenFields(IQEFields* usedFields, IQEFields** fields) {
  return answer(fields, [&] { return source_->hiddenFields(usedFields); });
}

HRESULT CQEConnection::get_UsedConnectionParameters(std::int32_t userId, IQEFields* usedFields,
                                                    IQEParameters** parameters) {
  if (!parameters) return report(E_POINTER);
  *parameters = nullptr;
  return method([&] {
    const auto used = source_->usedParameters(userId, usedFields);
    return used ? assignOut(parameters, *used) : get_ConnectionParameters(parameters);
  });
}

HRESULT CQEConnection::CheckForChanges(IQEFields*, VARIANT_BOOL* hasChanged) { return getter(hasChanged, true); }

}  // namespace tv
