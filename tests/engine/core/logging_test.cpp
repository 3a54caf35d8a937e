#include "core/logging.h"

#include <gtest/gtest.h>
#include <tvplatform/registry.h>

#include <iostream>
#include <thread>

#include "core/errors.h"
#include "core/messages.h"
#include "driver/search_path.h"
#include "modules/tvlogger.h"
#include "temporary_directory.h"

namespace tv {
namespace {

constexpr std::u16string_view loggerKey = u"Software\\Orvella\\10.0\\Tavrin Reports";

// A process loads its logger once or never, so each test has a process of its own.
class Logging : public testing::Test {
 protected:
  Logging() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

  template <class Test>
  void inFreshProcess(Test test) {
    EXPECT_EXIT(std::exit(runWithOwnStore(test)), testing::ExitedWithCode(0), "");
  }

  template <class Test>
  static int runWithOwnStore(Test test) {
    const TemporaryDirectory store;
    useRegistryStore(store.path() / "user", store.path() / "machine");
    test();
    // Failures of this process aren't printed otherwise.
    const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i).message();
    return result.Failed();
  }

  static void installLoggerFor(RegistryRoot root) {
    writeRegistryValue(root, loggerKey, u"CommonFiles", GetModuleDirectory(nullptr) + u"test_modules/");
  }

  // The script stays the same when the engine unloads the logger and loads it again.
  static LoggerScript& installLogger() {
    installLoggerFor(RegistryRoot::localMachine);
    const ModuleHandle module = loadModule(GetModuleDirectory(nullptr) + u"test_modules/tvlogger.dll");
    return *reinterpret_cast<GetLoggerScript*>(findExport(module, "getLoggerScript"))();
  }
};

TEST_F(Logging, StaysSilentWithoutLoggerAndDoesNotLookAgain) {
  inFreshProcess([] {
    // The user's own settings have no say.
    installLoggerFor(RegistryRoot::currentUser);
    LoadLogger();
    LoggerScript& script = installLogger();
    script.assertionsEnabled = true;
    script.level = 20;
    LoadLogger();

    bool evaluated = false;
    TV_ASSERT((evaluated = true, false));
    logRuntimeInfo(1, u"lost");
    EXPECT_FALSE(evaluated);
    EXPECT_FALSE(isLoggingLevelEnabled(0));
    EXPECT_EQ(script.initialized, 0);
    EXPECT_TRUE(script.lines.empty());
  });
}

TEST_F(Logging, LogsUpToLevelTwenty) {
  inFreshProcess([] {
    LoggerScript& script = installLogger();
    script.level = 50;
    LoadLogger();
    logRuntimeInfo(20, u"twenty");
    logRuntimeInfo(21, u"twenty-one");
    script.level = 5;
    logRuntimeInfo(6, u"six");
    EXPECT_EQ(script.lines, std::vector<std::u16string>{u"twenty"});
    EXPECT_TRUE(isLoggingLevelEnabled(5));
  });
}

TEST_F(Logging, ReportsAssertionsWhileTheLoggerWantsThem) {
  inFreshProcess([] {
    LoggerScript& script = installLogger();
    int evaluations = 0;
    int line = 0;
    const auto fails = [&] { return ++evaluations < 0; };
    const auto assertAndLog = [&] {
      line = __LINE__ + 1;
      TV_ASSERT(fails() && "kept as written");
      logRuntimeInfo(0, u"line");
    };

    LoadLogger();
    assertAndLog();
    EXPECT_EQ(evaluations, 0);
    UnloadLogger();

    script.assertionsEnabled = true;
    LoadLogger();
    assertAndLog();
    TV_ASSERT(evaluations == 1);
    EXPECT_EQ(script.assertions,
              std::vector{"logging_test.cpp:" + std::to_string(line) + " fails() && \"kept as written\""});
    UnloadLogger();

    assertAndLog();
    EXPECT_EQ(evaluations, 1);
    EXPECT_EQ(script.initialized, 2);
    EXPECT_EQ(script.lines.size(), 2u);
  });
}

TEST_F(Logging, MessagesWithoutArgumentsAreNoMistake) {
  inFreshProcess([] {
    LoggerScript& script = installLogger();
    script.assertionsEnabled = true;
    LoadLogger();
    ReportQEException({}, QEException(QE_E_READ_ONLY, message::readOnlyProperty));
    EXPECT_TRUE(script.assertions.empty());
  });
}

TEST_F(Logging, UnloadsWhileOtherThreadsLog) {
  inFreshProcess([] {
    installLoggerFor(RegistryRoot::localMachine);
    std::jthread other([](std::stop_token stop) {
      while (!stop.stop_requested()) logRuntimeInfo(0, u"line");
    });
    for (int i = 0; i < 100; ++i) {
      LoadLogger();
      EXPECT_TRUE(isLoggingLevelEnabled(0));
      UnloadLogger();
    }
  });
}

}  // namespace
}  // namespace tv
