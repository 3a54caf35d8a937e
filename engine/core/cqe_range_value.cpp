#include "core/cqe_range_value.h"

#include "core/messages.h"
#include "core/variants.h"

namespace tv {

HRESULT CQERangeValue::getValue(VARIANT* value, const RangeEnd& end) const {
  return value ? VariantCopyInd(value, &end.value) : report(E_POINTER);
}

HRESULT CQERangeValue::putValue(RangeEnd& end, const VARIANT& value) {
  if (isReadOnly_) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  if (VariantIsArray(value)) return report(E_INVALIDARG);
  // What a by-reference value points to is gone after the call.
  return VariantCopyInd(end.value.put(), &value);
}

HRESULT CQERangeValue::putInclusive(RangeEnd& end, VARIANT_BOOL isInclusive) {
  if (isReadOnly_) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  end.isInclusive = isInclusive != VARIANT_FALSE;
  return S_OK;
}

RangeEnd startOf(IQERangeValue* range) {
  RangeEnd end;
  VARIANT_BOOL isInclusive = VARIANT_TRUE;
  range->get_StartValue(&end.value);
  range->get_StartInclusive(&isInclusive);
  end.isInclusive = isInclusive != VARIANT_FALSE;
  return end;
}

RangeEnd endOf(IQERangeValue* range) {
  RangeEnd end;
  VARIANT_BOOL isInclusive = VARIANT_TRUE;
  range->get_EndValue(&end.value);
  range->get_EndInclusive(&isInclusive);
  end.isInclusive = isInclusive != VARIANT_FALSE;
  return end;
}

}  // namespace tv
