#include "module/registration.h"

#include <tvplatform/registry.h>

namespace tv {
namespace {

constexpr std::u16string_view version = u"2.7";
constexpr GUID typeLibraryId = guid("B95A75CD-88CF-46D6-949D-60EFEFA9D33C");

std::u16string versionedProgramId(const ClassEntry& entry) {
  return std::u16string(entry.programId) + u'.' + std::u16string(version);
}

std::u16string classKey(const ClassEntry& entry) { return u"CLSID\\" + toText(entry.id); }

HRESULT registerClass(const ClassEntry& entry, std::u16string_view modulePath) {
  const std::u16string id = toText(entry.id);
  const std::u16string key = classKey(entry);
  const std::u16string programId(entry.programId);
  const std::u16string versionedId = versionedProgramId(entry);
  const std::u16string typeLibrary = toText(typeLibraryId);

  const RegistryValue values[] = {
      {versionedId, u"", entry.description},
      {versionedId + u"\\CLSID", u"", id},
      {programId, u"", entry.description},
      {programId + u"\\CLSID", u"", id},
      {programId + u"\\CurVer", u"", versionedId},
      {key, u"", entry.description},
      {key + u"\\ProgID", u"", versionedId},
      {key + u"\\VersionIndependentProgID", u"", programId},
      {key + u"\\InprocServer32", u"", modulePath},
      {key + u"\\InprocServer32", u"ThreadingModel", entry.threadingModel},
      {key + u"\\TypeLib", u"", typeLibrary},
      {key + u"\\Version", u"", version},
  };
  return replaceRegistryKey(RegistryRoot::classes, key, values);  // hosts find the class all the while
}

}  // namespace

HRESULT registerClasses(std::span<const ClassEntry> classes, std::u16string_view modulePath) {
  for (const ClassEntry& entry : classes)
    if (const HRESULT result = registerClass(entry, modulePath); FAILED(result)) return result;
  return S_OK;
}

HRESULT unregisterClasses(std::span<const ClassEntry> classes) {
  HRESULT firstFailure = S_OK;
  for (const ClassEntry& entry : classes)
    for (const std::u16string& key : {versionedProgramId(entry), std::u16string(entry.programId), classKey(entry)})
      if (const HRESULT result = removeRegistryKey(RegistryRoot::classes, key);
          FAILED(result) && SUCCEEDED(firstFailure))
        firstFailure = result;
  return firstFailure;
}

}  // namespace tv
