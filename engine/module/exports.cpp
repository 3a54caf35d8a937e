#include <tvplatform/module.h>

#include "core/errors.h"
#include "module/class_table.h"
#include "module/registration.h"

// The whole surface of tvqe.dll; exports.map keeps everything else inside.
#define TVQE_EXPORT extern "C" __attribute__((visibility("default")))

namespace {

// The exported functions may be found in another module of the same surface; this is surely here.
const char insideThisModule = 0;

}  // namespace

TVQE_EXPORT HRESULT DllGetClassObject(const GUID& classId, const GUID& iid, void** factory) {
  return tv::getClassObject(tv::classTable(), classId, iid, factory);
}

TVQE_EXPORT HRESULT DllCanUnloadNow() { return tv::ModuleUse::count() == 0 ? S_OK : S_FALSE; }

TVQE_EXPORT HRESULT DllRegisterServer() try {
  const std::u16string path = tv::modulePath(&insideThisModule);
  return path.empty() ? E_UNEXPECTED : tv::registerClasses(tv::classTable(), path);
} catch (...) {
  return tv::resultOfException();
}

TVQE_EXPORT HRESULT DllUnregisterServer() try { return tv::unregisterClasses(tv::classTable()); } catch (...) {
  return tv::resultOfException();
}
