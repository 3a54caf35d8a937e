/*
 * Loads a library built beside the test program and checks lookup by path, by bare name and by
 * address. Addresses found through a handle are used before unloadModule gives it back.
 */
#include <gtest/gtest.h>
#include <tvplatform/files.h>
#include <tvplatform/module.h>
#include <tvplatform/text.h>

#include "platform/sample_module.h"

using namespace tv;

TEST(Module, LoadsByPathInAnyLettersAndSlashes) {
  std::u16string path = sampleModule();
  // Swaps the last slash for a backslash and changes the letter case; modulePath must still answer
  // with the real spelling.
  path.replace(path.rfind(u'/'), path.npos, u"\\SAMPLE_module.dll");
  const ModuleHandle module = loadModule(path);
  ASSERT_TRUE(module);
  void* const address = findExport(module, "DllGetClassObject");
  ASSERT_TRUE(address);
  EXPECT_EQ(modulePath(address), sampleModule());
  unloadModule(module);
}

TEST(Module, GivesOnlyItsOwnExports) {
  const ModuleHandle module = loadModule(sampleModule());
  ASSERT_TRUE(module);
  EXPECT_FALSE(findExport(module, "GlobalAlloc"));  // of the platform library, which the module uses
  EXPECT_FALSE(findExport(module, "none"));
  unloadModule(module);
}

TEST(Module, TakesBareNamesFromTheSystem) {
  const ModuleHandle module = loadModule(u"libc.so.6");
  EXPECT_TRUE(findExport(module, "malloc"));
  unloadModule(module);
  for (const auto name : {u"", u"sample_module.dll", u"./none.dll"}) EXPECT_FALSE(loadModule(name));
}

TEST(Module, NamesTheExecutable) {
  EXPECT_EQ(splitPath(modulePath(nullptr)).name, u"test_platform");
  static int own;
  EXPECT_EQ(modulePath(&own), modulePath(nullptr));
  // Address 16 lies in no loaded module, so the answer is empty text, unlike null, which means the
  // executable.
  EXPECT_EQ(modulePath(reinterpret_cast<void*>(16)), u"");
}
