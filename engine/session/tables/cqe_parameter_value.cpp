#include "session/tables/cqe_parameter_value.h"

#include "core/getters.h"
#include "core/value_types.h"

namespace tv {

CQEParameterValue::CQEParameterValue(SessionLink session, IQEParameter* parameter, const VARIANT& value)
    : EngineObject(std::move(session)), parameter_(parameter) {
  CQEParameterValue::put_Value(value);
}

HRESULT CQEParameterValue::put_Parameter(IQEParameter* parameter) {
  if (!parameter) return report(E_POINTER);
  parameter_ = ComPtr<IQEParameter>(parameter);
  return S_OK;
}

HRESULT CQEParameterValue::put_Value(VARIANT value) {
  return method([&] {
    Variant copy;
    // What a by-reference value points to is gone after the call.
    ThrowIfFailed(VariantCopyInd(&copy, &value));
    value_.clear();
    const QEValueTypeEnum type = ask(parameter_.get(), &IQEParameter::get_DataType, QEUnknownValue);
    value_ = type == QEUnknownValue ? std::move(copy) : ConvertRangeValue(type, std::move(copy));
  });
}

}  // namespace tv
