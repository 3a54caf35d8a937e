#include "module/class_factory.h"

#include "core/errors.h"

namespace tv {

HRESULT ClassFactory::QueryInterface(const GUID& iid, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (iid != IUnknown::iid && iid != IClassFactory::iid) return E_NOINTERFACE;
  AddRef();
  *object = static_cast<IClassFactory*>(this);
  return S_OK;
}

std::uint32_t ClassFactory::AddRef() { return static_cast<std::uint32_t>(++ModuleUse::count()); }

std::uint32_t ClassFactory::Release() { return static_cast<std::uint32_t>(--ModuleUse::count()); }

HRESULT ClassFactory::CreateInstance(IUnknown* outer, const GUID& iid, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  try {
    return create_(outer, iid, object);
  } catch (...) {
    return resultOfException();
  }
}

HRESULT ClassFactory::LockServer(std::int32_t lock) {
  lock ? AddRef() : Release();
  return S_OK;
}

}  // namespace tv
