#pragma once

#include <tvplatform/dispatch.h>

struct IQESession;

// What every object of a session answers. These rules hold for all their interfaces:
// - Arguments stay the caller's. Texts, values and references that come back are the caller's, too: tv::Bstr,
//   tv::Variant and tv::ComPtr free them (tvplatform/values.h).
// - A failure is a negative HRESULT (results.h); IQESession::get_Errors has its texts.
// - Collections count from 0. An index that is a VARIANT may also be the item itself or, where items have names, a name
//   in any letter case. One that finds nothing gives DISP_E_BADINDEX. get__NewEnum gives an IEnumVARIANT.
//   BuildSchemaRowset shows the items as rows; it needs a connection of the same session, no matter which.
// - `Members` lists what can be called by name (tvplatform/dispatch.h). Hosts in C++ don't need it.
struct IQEBase : IDispatch {
  using Parent = IDispatch;
  static constexpr GUID iid = tv::guid("210D37F0-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_Session(IQESession** session) = 0;

  using Members = tv::Members<999, &IQEBase::get_Session>;
};
