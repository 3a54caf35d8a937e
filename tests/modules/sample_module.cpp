// A module with one class, for the tests to load.

#include <tvplatform/classes.h>
#include <tvplatform/object.h>

namespace {

class Factory final : public tv::ComObject<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** object) override {
    if (outer) return CLASS_E_NOAGGREGATION;
    // The object created is another Factory. The temporary pointer lets go of it at the end of the
    // statement, so it lives on only if QueryInterface gave out a reference.
    return tv::make<Factory>()->QueryInterface(iid, object);
  }
  HRESULT LockServer(std::int32_t) override { return S_OK; }
};

}  // namespace

extern "C" TVPLATFORM_API HRESULT DllGetClassObject(const GUID& classId, const GUID& iid, void** factory) {
  // Any other class identifier is refused before a factory is made.
  if (classId != tv::guid("5D1C4B0E-7A53-4C7E-9D0B-2E6F1A3B4C5D")) return CLASS_E_CLASSNOTAVAILABLE;
  return tv::make<Factory>()->QueryInterface(iid, factory);
}
