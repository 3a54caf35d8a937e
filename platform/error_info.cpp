#include <tvplatform/error_info.h>

namespace {
thread_local tv::ComPtr<IErrorInfo> latest;
}

HRESULT SetErrorInfo(std::uint32_t, IErrorInfo* info) {
  latest = tv::ComPtr<IErrorInfo>(info);
  return S_OK;
}

HRESULT GetErrorInfo(std::uint32_t, IErrorInfo** info) {
  if (!info) return E_POINTER;
  *info = latest.detach();
  return *info ? S_OK : S_FALSE;
}
