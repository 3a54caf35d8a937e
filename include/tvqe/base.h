#pragma once

#include <tvplatform/dispatch.h>

struct IQESession;

// What every object of the engine answers.
struct IQEBase : IDispatch {
  using Parent = IDispatch;
  static constexpr GUID iid = tv::guid("210D37F0-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Session(IQESession** session) = 0;

  using Members = tv::Members<999, &IQEBase::get_Session>;
};
