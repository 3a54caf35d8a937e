#pragma once

#include <tvqe/parameters.h>

#include "core/object_base.h"
#include "core/persistent.h"

namespace tv {

// A parameter with a value for it: a single one, a list or a range object. Whether the parameter allows
// such a value is for those to say who use it.
class CQEParameterValue final : public EngineObject<IQEParameterValue, Persistent> {
 public:
  // A value that can't be converted to the parameter's type leaves the object without one.
  explicit CQEParameterValue(SessionLink session, IQEParameter* parameter = nullptr, const VARIANT& value = {});

  HRESULT get_Parameter(IQEParameter** parameter) override { return objectGetter(parameter, parameter_); }
  HRESULT put_Parameter(IQEParameter* parameter) override;
  HRESULT get_Value(VARIANT* value) override { return getter(value, value_); }
  HRESULT put_Value(VARIANT value) override;

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  ComPtr<IQEParameter> parameter_;
  Variant value_;
};

}  // namespace tv
