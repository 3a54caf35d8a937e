/*
 * Holds the checks behind a range's getters and setters, and reads the ends of a range through its
 * interface, so that a host's own range works too.
 */
#include "core/cqe_range_value.h"

#include "core/getters.h"
#include "core/messages.h"
#include "core/variants.h"

namespace tv {

HRESULT CQERangeValue::getValue(VARIANT* value, const RangeEnd& end) const {
  return value ? VariantCopyInd(value, &end.value) : report(E_POINTER);
}

HRESULT CQERangeValue::putValue(RangeEnd& end, const VARIANT& value) {
  if (isReadOnly_) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  // An end is a single value. A refused array leaves the old one in place.
  if (VariantIsArray(value)) return report(E_INVALIDARG);
  // What a by-reference value points to is gone after the call.
  return VariantCopyInd(end.value.put(), &value);
}

HRESULT CQERangeValue::putInclusive(RangeEnd& end, VARIANT_BOOL isInclusive) {
  if (isReadOnly_) return report(QE_E_READ_ONLY, message::readOnlyProperty);
  // Any value other than VARIANT_FALSE counts as true, so a host that passes 1 instead of -1 is
  // understood.
  end.isInclusive = isInclusive != VARIANT_FALSE;
  return S_OK;
}

RangeEnd startOf(IQERangeValue* range) {
  return {ask(range, &IQERangeValue::get_StartValue),
          ask(range, &IQERangeValue::get_StartInclusive, VARIANT_TRUE) != VARIANT_FALSE};
}

RangeEnd endOf(IQERangeValue* range) {
  return {ask(range, &IQERangeValue::get_EndValue),
          ask(range, &IQERangeValue::get_EndInclusive, VARIANT_TRUE) != VARIANT_FALSE};
}

}  // namespace tv
