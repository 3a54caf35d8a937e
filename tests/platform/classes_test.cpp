/*
 * Checks how a class identifier becomes an object, either through a registered factory or through
 * the module path in the registry. The fixture points the registry at a temporary directory, so a
 * test sees only the keys it writes itself. The text form of GUIDs is checked too, since registry
 * keys contain it.
 */
#include <gtest/gtest.h>
#include <tvplatform/classes.h>
#include <tvplatform/module.h>
#include <tvplatform/object.h>
#include <tvplatform/registry.h>
#include <tvplatform/text.h>

#include "platform/sample_module.h"
#include "temporary_directory.h"

using namespace tv;

namespace {

constexpr GUID sampleClass = guid("5D1C4B0E-7A53-4C7E-9D0B-2E6F1A3B4C5D");
constexpr std::u16string_view sampleKey = u"CLSID\\{5D1C4B0E-7A53-4C7E-9D0B-2E6F1A3B4C5D}";

// Hands out itself instead of a new object, so created counts the calls that reached this factory.
class CountingFactory final : public ComObject<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown*, const GUID& iid, void** object) override {
    ++created;
    return QueryInterface(iid, object);
  }
  HRESULT LockServer(std::int32_t) override { return S_OK; }
  int created = 0;
};

}  // namespace

class Classes : public testing::Test {
 protected:
  // directory_ is built before this body runs and removed after the destructor's body, so the
  // store never points at a directory that is gone.
  Classes() { useRegistryStore(directory_.path() / "user", directory_.path() / "machine"); }
  ~Classes() override { useRegistryStore({}, {}); }

 private:
  TemporaryDirectory directory_;
};

TEST_F(Classes, ComeFromTheModuleThatTheRegistryNames) {
  ComPtr<IUnknown> object;
  EXPECT_EQ(CoCreateInstance(sampleClass, nullptr, IUnknown::iid, object.putVoid()), REGDB_E_CLASSNOTREG);

  const std::u16string server = std::u16string(sampleKey) + u"\\InprocServer32";
  writeRegistryValue(RegistryRoot::classes, server, u"", sampleModule());
  writeRegistryValue(RegistryRoot::classes, u"Sample.Class\\CLSID", u"", toText(sampleClass));
  // The key was written as Sample.Class, so the lookup has to ignore letter case.
  EXPECT_TRUE(createObject<IClassFactory>(u"sample.class"));
  EXPECT_FALSE(createObject<IClassFactory>(u"Sample.None"));
  // Here the module loads and its factory runs, but the object lacks the interface, and the
  // pointer must stay empty.
  EXPECT_EQ(CoCreateInstance(sampleClass, nullptr, guid("00000000-0000-0000-0000-000000000001"), object.putVoid()),
            E_NOINTERFACE);
  EXPECT_FALSE(object);

  // The path is read afresh on each call: the module that loaded above doesn't hide the new,
  // missing one.
  writeRegistryValue(RegistryRoot::classes, server, u"", u"/none.dll");
  EXPECT_EQ(CoCreateInstance(sampleClass, nullptr, IUnknown::iid, object.putVoid()), CO_E_DLLNOTFOUND);
  EXPECT_EQ(CoCreateInstance(sampleClass, nullptr, IUnknown::iid, nullptr), E_POINTER);
}

TEST_F(Classes, ComeFromRegisteredFactoriesFirst) {
  const auto factory = make<CountingFactory>();
  std::uint32_t cookie = 0;
  ASSERT_EQ(CoRegisterClassObject(sampleClass, factory.get(), &cookie), S_OK);
  ComPtr<IUnknown> object;
  EXPECT_EQ(CoCreateInstance(sampleClass, nullptr, IUnknown::iid, object.putVoid()), S_OK);
  EXPECT_EQ(factory->created, 1);
  EXPECT_EQ(CoRevokeClassObject(cookie), S_OK);
  // A cookie works once. With the factory gone, creation falls back to the registry, which has no
  // such class here.
  EXPECT_TRUE(FAILED(CoRevokeClassObject(cookie)));
  EXPECT_EQ(CoCreateInstance(sampleClass, nullptr, IUnknown::iid, object.putVoid()), REGDB_E_CLASSNOTREG);
}

TEST(Guid, ReadsWhatItWrites) {
  EXPECT_EQ(toText(sampleClass), u"{5D1C4B0E-7A53-4C7E-9D0B-2E6F1A3B4C5D}");
  GUID parsed;
  EXPECT_EQ(parseGuid(u"{5d1c4b0e-7A53-4C7E-9D0B-2E6F1A3B4C5D}", &parsed), S_OK);
  EXPECT_EQ(parsed, sampleClass);
  // Refused in turn are empty text, missing braces, the non-hex digit G, a plus in place of a
  // dash, and a trailing space.
  for (const auto text : {u"", u"5D1C4B0E-7A53-4C7E-9D0B-2E6F1A3B4C5D", u"{5D1C4B0E-7A53-4C7E-9D0B-2E6F1A3B4C5G}",
                          u"{5D1C4B0E+7A53-4C7E-9D0B-2E6F1A3B4C5D}", u"{5D1C4B0E-7A53-4C7E-9D0B-2E6F1A3B4C5D} "})
    EXPECT_EQ(parseGuid(text, &parsed), CO_E_CLASSSTRING) << toUtf8(text);
}
