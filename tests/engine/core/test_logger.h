#pragma once

#include <gtest/gtest.h>
#include <tvplatform/module.h>
#include <tvplatform/registry.h>

#include <iostream>

#include "driver/search_path.h"
#include "modules/tvlogger.h"
#include "temporary_directory.h"

namespace tv {

template <class Test>
int runWithOwnStore(Test test) {
  const TemporaryDirectory store;
  useRegistryStore(store.path() / "user", store.path() / "machine");
  test();
  // Failures of this process aren't printed otherwise.
  const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
  for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i).message();
  return result.Failed();
}

// A process loads its logger once or never, so each test of what is logged has a process of its own.
template <class Test>
void inFreshProcess(Test test) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(std::exit(runWithOwnStore(test)), testing::ExitedWithCode(0), "");
}

inline void installLoggerFor(RegistryRoot root) {
  writeRegistryValue(root, u"Software\\Orvella\\10.0\\Tavrin Reports", u"CommonFiles",
                     GetModuleDirectory(nullptr) + u"test_modules/");
}

// The script stays the same when the engine unloads the logger and loads it again.
inline LoggerScript& installLogger() {
  installLoggerFor(RegistryRoot::localMachine);
  const ModuleHandle module = loadModule(GetModuleDirectory(nullptr) + u"test_modules/tvlogger.dll");
  return *reinterpret_cast<GetLoggerScript*>(findExport(module, "getLoggerScript"))();
}

}  // namespace tv
