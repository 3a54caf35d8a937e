#include "session/cqe_connection.h"
#include "session/tables/member_merge.h"

namespace tv {

void CQEConnection::requireLogon() const {
  if (!dbDll_ || !dllServerHandle_) throw QEException(report(E_UNEXPECTED));
}

ComPtr<CQEParameters> CQEConnection::newParameters() { return make<CQEParameters>(sessionLink(), this); }

ComPtr<CQEParameters> CQEConnection::fetchConnectionParameters() {
  requireLogon();
  const auto parameters = newParameters();
  for (const auto& record : tableSource_.fetchConnectionParameters())
    parameters->makeParameter(describe(*record, session()));
  return parameters;
}

HRESULT CQEConnection::get_ConnectionParameters(IQEParameters** parameters) {
  return answer(parameters, [&] {
    if (!parameters_) setChild(parameters_, isOpenNow() ? fetchConnectionParameters() : newParameters());
    return parameters_;
  });
}

HRESULT CQEConnection::ResyncConnectionParameters(QEChangeTypeEnum* changes) {
  if (!changes) return report(E_POINTER);
  *changes = parameterChanges_;
  if (parameterChanges_ != QEChange_None) return S_OK;  // told once, true for good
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
  return method([&] {
    requireLogon();
    tableSource_.setConnectionParameterValues(values);
  });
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

HRESULT CQEConnection::get_HiddenFields(IQEFields*, IQEFields** fields) {
  return getter(fields, static_cast<IQEFields*>(nullptr));
}

HRESULT CQEConnection::get_UsedConnectionParameters(std::int32_t, IQEFields*, IQEParameters** parameters) {
  return get_ConnectionParameters(parameters);
}

HRESULT CQEConnection::CheckForChanges(IQEFields*, VARIANT_BOOL* hasChanged) { return getter(hasChanged, true); }

}  // namespace tv
