#pragma once

#include <tvplatform/classes.h>
#include <tvplatform/object.h>

// Makes the objects of a class that hosts create by its id.
namespace tv {

// Makes an object, as part of the outer one if there is any, and hands out the interface asked for.
using CreateFunction = HRESULT(IUnknown* outer, const GUID& iid, void** object);

template <class Class>
HRESULT createAlone(IUnknown* outer, const GUID& iid, void** object) {
  if (outer) return CLASS_E_NOAGGREGATION;
  return make<Class>()->QueryInterface(iid, object);
}

template <class Class>
HRESULT createAggregable(IUnknown* outer, const GUID& iid, void** object) {
  if (!outer) return createAlone<Class>(nullptr, iid, object);
  // The outer object must get hold of the part itself, not of an interface that leads back to it.
  if (iid != IUnknown::iid) return CLASS_E_NOAGGREGATION;
  *object = Aggregated<Class>::make(outer).detach();
  return S_OK;
}

// Lives as long as the module: a reference on it only keeps the module in use.
class ClassFactory final : public IClassFactory {
 public:
  constexpr explicit ClassFactory(CreateFunction* create) : create_(create) {}

  HRESULT QueryInterface(const GUID& iid, void** object) override;
  std::uint32_t AddRef() override;
  std::uint32_t Release() override;
  HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** object) override;
  HRESULT LockServer(std::int32_t lock) override;

 private:
  CreateFunction* create_;
};

}  // namespace tv
