#include <gtest/gtest.h>
#include <tvplatform/classes.h>
#include <tvplatform/text.h>

#include <cstdio>
#include <memory>

#include "driver/search_path.h"

namespace tv {
namespace {

const std::u16string modulePath = GetModuleDirectory(nullptr) + u"tvqe.dll";

TEST(Exports, AreTheFourOfTheModule) {
  const std::string command = "nm -D --defined-only --format=just-symbols '" + toUtf8(modulePath) + "'";
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> output(popen(command.c_str(), "r"), pclose);
  std::string names;
  for (int character; (character = std::fgetc(output.get())) != EOF;) names += static_cast<char>(character);
  EXPECT_EQ(names, "DllCanUnloadNow\nDllGetClassObject\nDllRegisterServer\nDllUnregisterServer\n");
}

}  // namespace
}  // namespace tv
