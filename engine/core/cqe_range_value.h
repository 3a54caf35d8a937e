/*
 * Describes a range as two ends, each a value with a flag that tells whether it belongs to the
 * range, and wraps them in an object for hosts. Both ends go through the same private helpers, so
 * a rule for one holds for the other.
 */
#pragma once

#include <tvqe/range_value.h>

#include "core/object_base.h"

namespace tv {

// An empty value stands for an end that a driver's range doesn't have.
struct RangeEnd {
  Variant value;
  bool isInclusive = true;
};

class CQERangeValue final : public EngineObject<IQERangeValue> {
 public:
  // Without arguments both ends are empty and inclusive, and hosts can set them.
  explicit CQERangeValue(SessionLink session, RangeEnd start = {}, RangeEnd end = {}, bool isReadOnly = false)
      : EngineObject(std::move(session)), start_(std::move(start)), end_(std::move(end)), isReadOnly_(isReadOnly) {}

  HRESULT get_StartValue(VARIANT* value) override { return getValue(value, start_); }
  HRESULT put_StartValue(VARIANT value) override { return putValue(start_, value); }
  HRESULT get_StartInclusive(VARIANT_BOOL* isInclusive) override { return getInclusive(isInclusive, start_); }
  HRESULT put_StartInclusive(VARIANT_BOOL isInclusive) override { return putInclusive(start_, isInclusive); }
  HRESULT get_EndValue(VARIANT* value) override { return getValue(value, end_); }
  HRESULT put_EndValue(VARIANT value) override { return putValue(end_, value); }
  HRESULT get_EndInclusive(VARIANT_BOOL* isInclusive) override { return getInclusive(isInclusive, end_); }
  HRESULT put_EndInclusive(VARIANT_BOOL isInclusive) override { return putInclusive(end_, isInclusive); }
  HRESULT ToString(BSTR* text) override { return getter(text, static_cast<BSTR>(nullptr)); }
  HRESULT FromString(BSTR text) override { return text ? S_OK : report(E_POINTER); }

 private:
  HRESULT getValue(VARIANT* value, const RangeEnd& end) const;
  HRESULT putValue(RangeEnd& end, const VARIANT& value);
  HRESULT getInclusive(VARIANT_BOOL* isInclusive, const RangeEnd& end) const {
    return getter(isInclusive, end.isInclusive ? VARIANT_TRUE : VARIANT_FALSE);
  }
  HRESULT putInclusive(RangeEnd& end, VARIANT_BOOL isInclusive);

  RangeEnd start_;
  RangeEnd end_;
  // Fixed for the life of the object. Ranges that come from a driver are made with true, so hosts
  // can read but not change them.
  const bool isReadOnly_;
};

// Reads any range object; an inclusive flag that it doesn't answer is true.
RangeEnd startOf(IQERangeValue* range);
RangeEnd endOf(IQERangeValue* range);

}  // namespace tv
