#pragma once

#include <tvqe/base.h>

// An interval, as the value of a condition or a parameter. An empty end means no limit on that side.
struct IQERangeValue : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D3818-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_StartValue(VARIANT* value) = 0;
  virtual HRESULT put_StartValue(VARIANT value) = 0;
  virtual HRESULT get_StartInclusive(VARIANT_BOOL* isInclusive) = 0;
  virtual HRESULT put_StartInclusive(VARIANT_BOOL isInclusive) = 0;
  virtual HRESULT get_EndValue(VARIANT* value) = 0;
  virtual HRESULT put_EndValue(VARIANT value) = 0;
  virtual HRESULT get_EndInclusive(VARIANT_BOOL* isInclusive) = 0;
  virtual HRESULT put_EndInclusive(VARIANT_BOOL isInclusive) = 0;
  virtual HRESULT ToString(BSTR* text) = 0;   // always null: a range has no text
  virtual HRESULT FromString(BSTR text) = 0;  // changes nothing

  using Members =
      tv::Members<&IQERangeValue::get_StartValue, &IQERangeValue::put_StartValue, &IQERangeValue::get_StartInclusive,
                  &IQERangeValue::put_StartInclusive, &IQERangeValue::get_EndValue, &IQERangeValue::put_EndValue,
                  &IQERangeValue::get_EndInclusive, &IQERangeValue::put_EndInclusive, &IQERangeValue::ToString,
                  &IQERangeValue::FromString>;
};
