#pragma once

#include <tvplatform/unknown.h>
#include <tvplatform/variant.h>

// What went wrong in the latest failing call, kept per thread.
struct IErrorInfo : IUnknown {
  static constexpr GUID iid = tv::guid("1CF2B120-547D-101B-8E65-08002B2BD119");
  virtual HRESULT GetGUID(GUID* guid) = 0;
  virtual HRESULT GetSource(BSTR* source) = 0;
  virtual HRESULT GetDescription(BSTR* description) = 0;
  virtual HRESULT GetHelpFile(BSTR* file) = 0;
  virtual HRESULT GetHelpContext(std::uint32_t* context) = 0;
};

struct ISupportErrorInfo : IUnknown {
  static constexpr GUID iid = tv::guid("DF0B3D60-548F-101B-8E65-08002B2BD119");
  virtual HRESULT InterfaceSupportsErrorInfo(const GUID& iid) = 0;
};

TVPLATFORM_API HRESULT SetErrorInfo(std::uint32_t reserved, IErrorInfo* info);  // null clears it
// Also clears it. S_FALSE and null when there is none.
TVPLATFORM_API HRESULT GetErrorInfo(std::uint32_t reserved, IErrorInfo** info);
