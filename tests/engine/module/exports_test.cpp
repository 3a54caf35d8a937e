/*
 * Loads the built module as a host would and checks its exported functions, from registration
 * through making objects to unloading.
 */
#include <gtest/gtest.h>
#include <tvplatform/classes.h>
#include <tvplatform/module.h>
#include <tvplatform/registry.h>
#include <tvplatform/text.h>
#include <tvqe/session.h>

#include <cstdio>
#include <memory>

#include "driver/search_path.h"
#include "temporary_directory.h"

namespace tv {
namespace {

const std::u16string modulePath = GetModuleDirectory(nullptr) + u"tvqe.dll";

TEST(Exports, AreTheFourOfTheModule) {
  const std::string command = "nm -D --defined-only --format=just-symbols '" + toUtf8(modulePath) + "'";
  // The stream comes from popen, so it must be closed with pclose, not fclose.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> output(popen(command.c_str(), "r"), pclose);
  std::string names;
  // An int, because EOF has to stay distinct from every character.
  for (int character; (character = std::fgetc(output.get())) != EOF;) names += static_cast<char>(character);
  // nm sorts by name, so the order here is alphabetical.
  EXPECT_EQ(names, "DllCanUnloadNow\nDllGetClassObject\nDllRegisterServer\nDllUnregisterServer\n");
}

// A host that knows the engine only by its registration.
TEST(Exports, ServeHostsOnceRegistered) {
  const TemporaryDirectory store;
  // Has to come before DllRegisterServer, so that its entries go to the temporary store.
  useRegistryStore(store.path() / "user", store.path() / "machine");
  const ModuleHandle module = loadModule(modulePath);
  const auto call = [module](const char* name) { return reinterpret_cast<HRESULT (*)()>(findExport(module, name))(); };
  ASSERT_EQ(call("DllRegisterServer"), S_OK);
  EXPECT_EQ(call("DllCanUnloadNow"), S_OK);

  ComPtr<IQESession> session = createObject<IQESession>(u"QueryEngine.QESession");
  ASSERT_TRUE(session);
  ComPtr<IQEProperty> property;
  EXPECT_EQ(session->CreateProperty(property.put()), S_OK);
  session.reset();
  // The session pointer is gone, but the property made by it still keeps the module in use until
  // it is released too.
  EXPECT_EQ(call("DllCanUnloadNow"), S_FALSE);
  property.reset();
  EXPECT_EQ(call("DllCanUnloadNow"), S_OK);

  ASSERT_EQ(call("DllUnregisterServer"), S_OK);
  EXPECT_FALSE(createObject<IQESession>(u"QueryEngine.QESession"));
}

}  // namespace
}  // namespace tv
