#pragma once

#include <tvplatform/unknown.h>
#include <tvplatform/variant.h>

#include <string>
#include <string_view>

struct IClassFactory : IUnknown {
  static constexpr GUID iid = tv::guid("00000001-0000-0000-C000-000000000046");
  virtual HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** object) = 0;
  virtual HRESULT LockServer(std::int32_t lock) = 0;
};

// A class is looked up among the factories that the process registered, then in the registry,
// which names the module to load.
TVPLATFORM_API HRESULT CoGetClassObject(const GUID& classId, const GUID& iid, void** factory);
TVPLATFORM_API HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, const GUID& iid, void** object);
TVPLATFORM_API HRESULT CLSIDFromProgID(const char16_t* programId, GUID* classId);

// Registers a factory for this process, in front of the registry. CoRevokeClassObject takes the cookie.
TVPLATFORM_API HRESULT CoRegisterClassObject(const GUID& classId, IUnknown* factory, std::uint32_t* cookie);
TVPLATFORM_API HRESULT CoRevokeClassObject(std::uint32_t cookie);

namespace tv {
TVPLATFORM_API std::u16string toText(const GUID& guid);
TVPLATFORM_API HRESULT parseGuid(std::u16string_view text, GUID* guid);

// Makes an object of a registered class: createObject<IQESession>(u"QueryEngine.QESession").
// Null when the class isn't registered, can't be loaded or lacks the interface.
template <class Interface>
ComPtr<Interface> createObject(const char16_t* programId) {
  GUID classId;
  ComPtr<Interface> object;
  if (SUCCEEDED(CLSIDFromProgID(programId, &classId)))
    CoCreateInstance(classId, nullptr, Interface::iid, object.putVoid());
  return object;
}
}  // namespace tv
