/*
 * Tests the process-wide logger: when it is found, which lines and assertions it gets, and that it
 * can be unloaded at any moment. Each test runs in a fresh process, because the outcome of a
 * lookup stays with the process.
 */
#include "core/logging.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/errors.h"
#include "core/messages.h"
#include "engine/core/test_logger.h"

namespace tv {
namespace {

TEST(Logging, StaysSilentWithoutLoggerAndDoesNotLookAgain) {
  inFreshProcess([] {
    // The user's own settings have no say.
    installLoggerFor(RegistryRoot::currentUser);
    LoadLogger();
    // Installed too late: the first LoadLogger found nothing, and the second doesn't look again,
    // so this logger is never initialized.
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

TEST(Logging, LogsUpToLevelTwenty) {
  inFreshProcess([] {
    LoggerScript& script = installLogger();
    script.level = 50;
    LoadLogger();
    logRuntimeInfo(20, u"twenty");
    logRuntimeInfo(21, u"twenty-one");
    // The level counts at each call, not just at loading, so 6 is dropped at once. Above 20
    // nothing is logged, even though the logger allows 50.
    script.level = 5;
    logRuntimeInfo(6, u"six");
    EXPECT_EQ(script.lines, std::vector<std::u16string>{u"twenty"});
    EXPECT_TRUE(isLoggingLevelEnabled(5));
  });
}

TEST(Logging, ReportsAssertionsWhileTheLoggerWantsThem) {
  inFreshProcess([] {
    LoggerScript& script = installLogger();
    int evaluations = 0;
    int line = 0;
    const auto fails = [&] { return ++evaluations < 0; };
    const auto assertAndLog = [&] {
      // The assertion has to stay on the very next line, or the expected line number is wrong.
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
    // An assertion that holds leaves no record, so the list below still has one entry.
    TV_ASSERT(evaluations == 1);
    EXPECT_EQ(script.assertions,
              std::vector{"logging_test.cpp:" + std::to_string(line) + " fails() && \"kept as written\""});
    UnloadLogger();

    assertAndLog();
    EXPECT_EQ(evaluations, 1);
    // Two loads and two lines: the third call came after unloading and reached no logger.
    EXPECT_EQ(script.initialized, 2);
    EXPECT_EQ(script.lines.size(), 2u);
  });
}

TEST(Logging, MessagesWithoutArgumentsAreNoMistake) {
  inFreshProcess([] {
    LoggerScript& script = installLogger();
    script.assertionsEnabled = true;
    LoadLogger();
    ReportQEException({}, QEException(QE_E_READ_ONLY, message::readOnlyProperty));
    EXPECT_TRUE(script.assertions.empty());
  });
}

TEST(Logging, UnloadsWhileOtherThreadsLog) {
  inFreshProcess([] {
    installLoggerFor(RegistryRoot::localMachine);
    // The jthread asks its loop to stop and joins it on leaving the scope, after all hundred
    // rounds.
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
