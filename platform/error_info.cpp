#include <limits.h>
#include <pthread.h>
#include <tvplatform/error_info.h>

namespace {

// What a thread_local object needs when a thread first uses it would end the process where memory is short.
pthread_key_t latest() {
  static const pthread_key_t key = [] {
    pthread_key_t made;
    const auto release = [](void* info) { static_cast<IErrorInfo*>(info)->Release(); };
    return pthread_key_create(&made, release) == 0 ? made : PTHREAD_KEYS_MAX;  // which holds nothing
  }();
  return key;
}

}  // namespace

HRESULT SetErrorInfo(std::uint32_t, IErrorInfo* info) {
  auto* const before = static_cast<IErrorInfo*>(pthread_getspecific(latest()));
  if (pthread_setspecific(latest(), info) != 0) return E_OUTOFMEMORY;
  if (info) info->AddRef();
  if (before) before->Release();
  return S_OK;
}

HRESULT GetErrorInfo(std::uint32_t, IErrorInfo** info) {
  if (!info) return E_POINTER;
  *info = static_cast<IErrorInfo*>(pthread_getspecific(latest()));
  if (!*info) return S_FALSE;
  pthread_setspecific(latest(), nullptr);
  return S_OK;
}
