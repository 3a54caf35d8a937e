/*
 * Finds the factory for a class id and makes objects with it. A lookup asks the process-wide table
 * of registered factories first; failing that, it reads the module's path from the registry, loads
 * the module and calls its DllGetClassObject. CoCreateInstance goes through CoGetClassObject, and
 * CLSIDFromProgID gets the id for a program name from the registry. toText and parseGuid share the
 * braced form in which ids appear there.
 */
#include <tvplatform/classes.h>
#include <tvplatform/module.h>
#include <tvplatform/process_wide.h>
#include <tvplatform/registry.h>

#include <cstdio>
#include <map>
#include <mutex>
#include <optional>

#include "result_of.h"

using tv::ComPtr;
using tv::RegistryRoot;

namespace {

class RegisteredFactories {
 public:
  std::uint32_t add(const GUID& classId, IUnknown* factory) {
    const std::lock_guard lock(mutex_);
    // The counter is raised before use, so the first cookie is 1.
    factories_.emplace(++lastCookie_, Entry{classId, ComPtr(factory)});
    return lastCookie_;
  }

  ComPtr<IUnknown> find(const GUID& classId) {
    const std::lock_guard lock(mutex_);
    // The map is ordered by cookie, so of two factories for one class the earlier one is found
    // until it is removed.
    for (const auto& [cookie, entry] : factories_)
      if (entry.classId == classId) return entry.factory;
    return nullptr;
  }

  // Gives the factory back, so that it is released outside the lock.
  ComPtr<IUnknown> remove(std::uint32_t cookie) {
    const std::lock_guard lock(mutex_);
    // An unknown cookie gives an empty node and so a null result, which CoRevokeClassObject
    // reports as E_INVALIDARG.
    const auto entry = factories_.extract(cookie);
    return entry ? std::move(entry.mapped().factory) : nullptr;
  }

 private:
  struct Entry {
    GUID classId;
    ComPtr<IUnknown> factory;
  };
  std::mutex mutex_;
  std::map<std::uint32_t, Entry> factories_;
  std::uint32_t lastCookie_ = 0;
};

RegisteredFactories& registeredFactories() { return tv::processWide<RegisteredFactories>(); }

// Holds eight digits at most; further ones would push the first out at the top.
std::optional<std::uint32_t> parseHex(std::u16string_view digits) {
  std::uint32_t number = 0;
  for (const char16_t digit : digits) {
    // Bit 0x20 turns A-F into a-f: 0x42 becomes 0x62. Decimal digits are tested without it, or
    // 0x10 would pass as 0.
    const char16_t letter = digit | 0x20;
    if (digit >= u'0' && digit <= u'9') number = number << 4 | (digit - u'0');
    else if (letter >= u'a' && letter <= u'f') number = number << 4 | (letter - u'a' + 10);
    else return std::nullopt;
  }
  return number;
}

HRESULT getClassObject(const GUID& classId, const GUID& iid, void** factory) {
  // A registered factory has the last word: if it lacks the interface, the registry is not tried.
  if (const auto registered = registeredFactories().find(classId)) return registered->QueryInterface(iid, factory);

  const std::u16string path =
      tv::readRegistryValue(RegistryRoot::classes, u"CLSID\\" + tv::toText(classId) + u"\\InprocServer32", u"");
  if (path.empty()) return REGDB_E_CLASSNOTREG;
  // A module that serves objects stays loaded; loading it again is cheap.
  const tv::ModuleHandle module = tv::loadModule(path);
  const auto ofModule =
      reinterpret_cast<HRESULT (*)(const GUID&, const GUID&, void**)>(tv::findExport(module, "DllGetClassObject"));
  if (ofModule) return ofModule(classId, iid, factory);
  // Without the export nothing of the module is in use here.
  tv::unloadModule(module);
  return CO_E_DLLNOTFOUND;
}

}  // namespace

HRESULT CoGetClassObject(const GUID& classId, const GUID& iid, void** factory) {
  if (!factory) return E_POINTER;
  *factory = nullptr;
  return tv::resultOf([&] { tv::check(getClassObject(classId, iid, factory)); });
}

HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, const GUID& iid, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  ComPtr<IClassFactory> factory;
  const HRESULT result = CoGetClassObject(classId, IClassFactory::iid, factory.putVoid());
  return FAILED(result) ? result : factory->CreateInstance(outer, iid, object);
}

HRESULT CLSIDFromProgID(const char16_t* programId, GUID* classId) {
  if (!programId || !classId) return E_INVALIDARG;
  *classId = {};
  return tv::resultOf([&] {
    const std::u16string key = std::u16string(programId) + u"\\CLSID";
    // An empty registry value fails parseGuid's length test. The id then stays zero, since
    // parseGuid writes it only on success.
    tv::check(tv::parseGuid(tv::readRegistryValue(RegistryRoot::classes, key, u""), classId));
  });
}

HRESULT CoRegisterClassObject(const GUID& classId, IUnknown* factory, std::uint32_t* cookie) {
  if (!factory || !cookie) return E_INVALIDARG;
  return tv::resultOf([&] { *cookie = registeredFactories().add(classId, factory); });
}

HRESULT CoRevokeClassObject(std::uint32_t cookie) { return registeredFactories().remove(cookie) ? S_OK : E_INVALIDARG; }

namespace tv {

std::u16string toText(const GUID& guid) {
  // 32 digits, 4 hyphens, 2 braces and the closing zero, which the returned text leaves out.
  char text[39];
  const auto& end = guid.Data4;
  std::snprintf(text, sizeof text, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", guid.Data1, guid.Data2,
                guid.Data3, end[0], end[1], end[2], end[3], end[4], end[5], end[6], end[7]);
  return {text, text + 38};
}

HRESULT parseGuid(std::u16string_view text, GUID* guid) {
  constexpr std::u16string_view form = u"{00000000-0000-0000-0000-000000000000}";
  if (text.size() != form.size()) return CO_E_CLASSSTRING;
  // A 0 in the form marks a place for a hex digit, checked later by parseHex; braces and hyphens
  // must match.
  for (std::size_t i = 0; i < form.size(); ++i)
    if (form[i] != u'0' && text[i] != form[i]) return CO_E_CLASSSTRING;

  const auto data1 = parseHex(text.substr(1, 8));
  const auto data2 = parseHex(text.substr(10, 4));
  const auto data3 = parseHex(text.substr(15, 4));
  if (!data1 || !data2 || !data3) return CO_E_CLASSSTRING;
  GUID result{*data1, static_cast<std::uint16_t>(*data2), static_cast<std::uint16_t>(*data3)};
  for (std::size_t i = 0; i < 8; ++i) {
    // The hyphen at 24 splits these bytes: the first two start at 20 and 22, the other six at 25
    // to 35.
    const auto byte = parseHex(text.substr(i < 2 ? 20 + 2 * i : 21 + 2 * i, 2));
    if (!byte) return CO_E_CLASSSTRING;
    result.Data4[i] = static_cast<std::uint8_t>(*byte);
  }
  *guid = result;
  return S_OK;
}

}  // namespace tv
