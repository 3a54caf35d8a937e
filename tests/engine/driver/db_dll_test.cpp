/*
 * Exercises DbDll, which loads a database driver and passes calls on to it, against a scripted
 * driver that records the entry point and thread of its calls and can be told to fail or block. A
 * test sets up the script, makes a DbDll through the fixture, calls it, and compares statuses,
 * call counts and threads with what it expects. Calls to a driver that isn't thread-safe go to a
 * driver thread and are served there one by one. A host thread that waits for such a call runs the
 * functions posted to it, which several tests use to learn that it waits. Handlers such as onCall
 * run inside the driver's calls, so the latches and semaphores in them fix the order of events.
 */
#include "driver/db_dll.h"

#include <tvplatform/files.h>
#include <tvplatform/module.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <future>
#include <latch>
#include <semaphore>
#include <set>
#include <thread>

#include "driver/driver_thread_pool.h"
#include "driver_test.h"

namespace tv {
namespace {

using Exports = ScriptedDriver::Exports;
using namespace std::chrono_literals;

DbErr getInfo(DbDll& dbDll, std::uint32_t code = 1) {
  std::uint32_t answer = 0;
  return dbDll.DbGetInfo(0, code, answer);
}

// Gives a set, so a size of 1 means that all recorded calls of the entry point came from one
// thread. It is empty if the entry point wasn't called, which is also unequal to thisThread.
std::set<std::thread::id> threadsOf(const ScriptedDriver& driver, std::string_view entryPoint) {
  std::set<std::thread::id> threads;
  for (const auto& call : driver->calls()) {
    if (call.entryPoint == entryPoint) threads.insert(call.thread);
  }
  return threads;
}

// Keeps the driver in a call until that may go on.
struct HeldCall {
  std::latch isRunning{1};
  std::latch mayGoOn{1};

  // The handler compares its own copy of the name first and touches this object only for the held
  // entry point, so other calls may still come when the HeldCall is gone. The held entry point may
  // be entered just once, because a latch must not be counted down below zero. The name isn't
  // copied as text, so pass a literal.
  HeldCall(const ScriptedDriver& driver, std::string_view held) {
    driver->onCall = [this, held](std::string_view entryPoint) {
      if (entryPoint != held) return;
      isRunning.count_down();
      mayGoOn.wait();
    };
  }
};

// Makes a call on a thread of its own, and returns when that waits for the driver's thread.
std::jthread callThatWaits(std::function<void()> call) {
  // The thread posts a function to itself that can only run once the call begins to wait, and that
  // function sets the event. The call must therefore really have to wait for the driver's thread;
  // if it returned at once, this function would block forever.
  Event waits;
  std::jthread host([&waits, call = std::move(call)] {
    runPosted();  // from now on the thread can be posted to
    postToThread(currentThreadId(), [&] { waits.set(); });
    call();
  });
  waits.wait();
  return host;
}

// Holds the thread that initialises the static variables, which is also the one that runs the test
// bodies. As a set it can be compared directly with what threadsOf() returns.
const std::set thisThread{std::this_thread::get_id()};

// ---- Loading ----

TEST_F(DriverTest, LoadsADriverOnceWhateverTheLetterCaseOfItsName) {
  const ScriptedDriver driver;
  for (const auto& name : {driver.name(), u"TVDB" + driver.name().substr(4), driver.name()}) {
    DbDllSettings settings = this->settings(driver);
    settings.dllName = name;
    // The DbDll is gone at the end of this statement, so each round starts without a user of the
    // driver. IsThreadSafe is still asked just once in three rounds, which shows that the module
    // stays loaded, while DbInitialize comes once for each DbDll.
    EXPECT_EQ(getInfo(*std::make_shared<DbDll>(settings)), DbErr_NoError);
  }
  EXPECT_EQ(driver->countCalls("IsThreadSafe"), 1);
  EXPECT_EQ(driver->countCalls("DbInitialize"), 3);
}

// The failure is remembered in two places, and both have to be cleared in this order. Once the
// file is there, invalidate() alone finds the failure still known for the module, and
// RefreshDbDllModules() alone leaves the DbDll with its own memory of it. Only the invalidate()
// after the refresh leads to a new attempt.
TEST_F(DriverTest, TriesAMissingDriverAgainOnlyWhenTold) {
  const ScriptedDriver driver;
  DbDllSettings settings = this->settings(driver);
  settings.dllName = u"tvdb_late.dll";
  const auto dbDll = std::make_shared<DbDll>(settings);
  const auto expectMissing = [&] {
    std::uint32_t answer = 0;
    Owned<DbErrorInfo> error;
    EXPECT_EQ(dbDll->DbGetInfo(0, 1, answer, &error), DbErr_DllNotLoaded);
    EXPECT_EQ(error->status, DbErr_DllNotLoaded);
    EXPECT_EQ(textOf(error->message), u"The database DLL 'tvdb_late.dll' could not be loaded.");
    // A driver that can't be loaded counts as able to match logon infos, unlike one that is loaded
    // but lacks the entry point, as DoesWithoutWhatADriverLacks shows.
    EXPECT_TRUE(dbDll->canMatchLogonInfo());
  };
  expectMissing();
  const std::filesystem::path directory(driver.searchPath());
  std::filesystem::copy_file(directory / driver.name(), directory / settings.dllName);
  dbDll->invalidate();
  expectMissing();
  RefreshDbDllModules();
  expectMissing();
  dbDll->invalidate();
  EXPECT_EQ(getInfo(*dbDll), DbErr_NoError);
}

TEST_F(DriverTest, StartsADriverWithTheSettingsOfItsSession) {
  const ScriptedDriver driver;
  DbDllSettings settings = this->settings(driver);
  settings.tempPath = u"/tmp/";
  settings.runtimeLocation = 7;
  // The expectations in here count only if the handler runs, which is why the number of
  // DbInitialize calls is checked at the end.
  driver->onInitialize = [&](const DbDriverInfo& info) {
    EXPECT_EQ(info.structSize, 56);
    EXPECT_EQ(info.searchPath, settings.searchPath);
    EXPECT_EQ(info.tempPath, settings.tempPath);
    EXPECT_EQ(info.runtimeLocation, 7);
    EXPECT_EQ(info.threadSafeMode, 1);
    EXPECT_EQ(info.secondPassThroughValue, 0xFFFFFFFF);
  };
  EXPECT_EQ(getInfo(*std::make_shared<DbDll>(settings)), DbErr_NoError);
  EXPECT_EQ(driver->countCalls("DbInitialize"), 1);
}

// The first attempt hands on the driver's own status, 1234, with its chain of messages. After that
// the DbDll answers DbErr_DllNotLoaded by itself until invalidate() allows another attempt.
TEST_F(DriverTest, GivesUpADriverThatDoesNotStart) {
  const ScriptedDriver driver;
  driver->failures.insert({"DbInitialize", DriverError(1234, u"No licence.", {u"Ask the vendor."})});
  const auto dbDll = use(driver);
  Owned<DbErrorInfo> error;
  EXPECT_EQ(dbDll->ensureInitialized(&error), 1234);
  EXPECT_EQ(textOf(error->message), u"No licence.");
  ASSERT_TRUE(error->next);
  EXPECT_EQ(textOf(error->next->message), u"Ask the vendor.");
  EXPECT_EQ(dbDll->ensureInitialized(), DbErr_DllNotLoaded);
  EXPECT_EQ(dbDll->DbLogoffServer(1), DbErr_DllNotLoaded);
  // The driver's thread had been initialised before DbInitialize failed, so giving up the driver
  // has to undo that.
  EXPECT_EQ(driver->countCalls("UninitPerThread"), 1);

  driver->failures.clear();
  dbDll->invalidate();
  EXPECT_EQ(dbDll->ensureInitialized(), DbErr_NoError);
  // Also the error of the failed start, with the second message chained to it, has to be given
  // back to the driver.
  EXPECT_EQ(driver.handedOutResults(), 0);
}

// The driver exports two functions and nothing else, not even IsThreadSafe or DbInitialize.
// Logging on must work without them, and calls that can't be made are answered with
// DbErr_NotImplemented.
TEST_F(DriverTest, DoesWithoutWhatADriverLacks) {
  const ScriptedDriver driver(Exports::Only, {"DbLogonServer", "DbLogoffServer"});
  const auto dbDll = use(driver);
  const DbHandle connection = logon(*dbDll);
  std::u16string text;
  std::vector<Owned<DbTableInfo>> tables;
  DbHandle rowset = 0;
  EXPECT_FALSE(dbDll->canMatchLogonInfo());
  EXPECT_EQ(getInfo(*dbDll), DbErr_NotImplemented);
  EXPECT_EQ(dbDll->DbFetchServerName(connection, text), DbErr_NotImplemented);
  EXPECT_EQ(dbDll->DbFetchTableList(connection, nullptr, nullptr, false, tables), DbErr_NotImplemented);
  EXPECT_EQ(dbDll->DbExecuteQuery(connection, 0, nullptr, nullptr, u"", {}, rowset, nullptr), DbErr_NotImplemented);
  EXPECT_EQ(dbDll->DbLogoffServer(connection), DbErr_NoError);
  // Just the logon and the logoff reached the driver.
  EXPECT_EQ(driver->calls().size(), 2);
}

// For this driver one more DbInitialize is made than there are sessions, and it is undone only
// when the thread pool ends. Two sessions thus give 3 DbInitialize but 2 DbTerminate calls, and
// the third DbTerminate comes with TermDbThreadPool(). The name is spelled in another letter case
// to show that the driver is recognised all the same.
TEST_F(DriverTest, KeepsACostlyDriverInUseUntilTheLastSessionEnds) {
  const ScriptedDriver driver(Exports::AllBut, {}, "tvdb_xml.dll");
  DbDllSettings settings = this->settings(driver);
  settings.dllName = u"TVDB_XML.dll";
  for (int i = 0; i < 2; ++i) EXPECT_EQ(getInfo(*std::make_shared<DbDll>(settings)), DbErr_NoError);
  EXPECT_EQ(driver->countCalls("DbInitialize"), 3);
  EXPECT_EQ(driver->countCalls("DbTerminate"), 2);
  // The additional use keeps the driver's thread initialised between and after the sessions.
  EXPECT_EQ(driver->countCalls("UninitPerThread"), 0);
  TermDbThreadPool();
  EXPECT_EQ(driver->countCalls("DbTerminate"), 3);
  EXPECT_EQ(threadsOf(driver, "DbTerminate").size(), 1);
  EXPECT_EQ(driver->countCalls("UninitPerThread"), 1);
}

// ---- Threads ----

TEST_F(DriverTest, CallsAnUnsafeDriverOnOneThreadOneCallAtATime) {
  // This one is there to be called on other threads, too.
  const ScriptedDriver driver(Exports::AllBut, {"DbForceInitialize"});
  std::atomic<int> running{0};
  // An overlapping call would find the counter at 1 instead of 0. Yielding while the counter is up
  // gives other threads a chance to get in, so that a missing lock shows.
  driver->onCall = [&](std::string_view) {
    EXPECT_EQ(running++, 0);
    std::this_thread::yield();
    --running;
  };
  const auto shared = use(driver);
  {
    std::vector<std::jthread> hosts;
    for (int i = 0; i < 4; ++i) {
      hosts.emplace_back([&] {
        for (int round = 0; round < 20; ++round) {
          // Each round makes and ends a DbDll of its own, so starting and ending the driver is
          // mixed with the calls of the other hosts, and all of them share one DbDll as well.
          const auto own = use(driver);
          const DbHandle connection = logon(*own);
          std::u16string name;
          EXPECT_EQ(own->DbFetchServerName(connection, name), DbErr_NoError);
          EXPECT_EQ(getInfo(*shared), DbErr_NoError);
          EXPECT_EQ(own->DbConvertValueToString(connection, {}, QENumberValue, 0, false, name), DbErr_NoError);
          EXPECT_EQ(own->DbLogoffServer(connection), DbErr_NoError);
        }
      });
    }
  }
  std::set<std::thread::id> threads;
  for (const auto& call : driver->calls()) {
    // The answer to IsThreadSafe decides whether the driver needs a thread of its own, so that
    // call isn't held to the rule.
    if (call.entryPoint != "IsThreadSafe") threads.insert(call.thread);
  }
  EXPECT_EQ(threads.size(), 1);
  EXPECT_NE(threads, thisThread);
  // The shared DbDll is still alive, so exactly one initialisation hasn't been undone yet, however
  // often the thread was initialised in between.
  EXPECT_EQ(driver->countCalls("InitPerThread"), 1 + driver->countCalls("UninitPerThread"));
}

TEST_F(DriverTest, ServesCallersInTheirOrder) {
  const ScriptedDriver driver;
  const auto dbDll = use(driver);
  const DbHandle connection = logon(*dbDll);
  HeldCall held(driver, "DbGetInfo");
  // Drops the calls made for loading and logging on, so that the list begins with the held
  // DbGetInfo.
  driver->forgetCalls();
  std::vector<std::jthread> hosts;
  hosts.emplace_back([&] { getInfo(*dbDll); });
  held.isRunning.wait();
  // Each host is started only when the one before it waits, which fixes the order in which they
  // queue. The handles are made up and the statuses ignored, since only the order of arrival
  // matters.
  hosts.push_back(callThatWaits([&] { dbDll->DbFreeBookmark(1); }));
  hosts.push_back(callThatWaits([&] { dbDll->DbCloseRowset(1); }));
  hosts.push_back(callThatWaits([&] { dbDll->DbLogoffServer(connection); }));
  held.mayGoOn.count_down();
  // Joins the hosts, so that all four calls are recorded before the order is read.
  hosts.clear();
  std::vector<std::string> order;
  for (const auto& call : driver->calls()) order.push_back(call.entryPoint);
  EXPECT_EQ(order, (std::vector<std::string>{"DbGetInfo", "DbFreeBookmark", "DbCloseRowset", "DbLogoffServer"}));
}

// With threadSafeMode off, the logon is made directly on the caller's thread although the script
// doesn't declare the driver thread-safe, and the driver isn't even asked about its connections.
TEST_F(DriverTest, TakesEveryDriverForThreadSafeWhenTheSessionSaysSo) {
  const ScriptedDriver driver;
  DbDllSettings settings = this->settings(driver);
  settings.threadSafeMode = false;
  const auto dbDll = std::make_shared<DbDll>(settings);
  logon(*dbDll);
  EXPECT_TRUE(dbDll->getIsThreadSafe());
  EXPECT_EQ(threadsOf(driver, "DbLogonServer"), thisThread);
  EXPECT_EQ(driver->countCalls("DbCanMakeThreadSafeConnection"), 0);
}

// With a record pool size above 0, even a thread-safe driver isn't called on the host's thread.
// Each DbDll gets a separate thread, so the six calls of two DbDlls come from 2 threads, neither
// of them this one.
TEST_F(DriverTest, ReadsAheadOnAThreadOfItsOwn) {
  const ScriptedDriver driver;
  driver->isThreadSafe = true;
  driver->onCall = [](std::string_view) {};
  const auto first = use(driver, 10);
  const auto second = use(driver, 10);
  for (DbDll* dbDll : {first.get(), second.get()}) {
    for (int i = 0; i < 3; ++i) EXPECT_EQ(getInfo(*dbDll), DbErr_NoError);
  }
  EXPECT_EQ(threadsOf(driver, "DbGetInfo").size(), 2);
  EXPECT_FALSE(threadsOf(driver, "DbGetInfo").contains(std::this_thread::get_id()));
}

// What the scripted driver answers about itself and about its connections. The two are
// independent, so a DbDll may have to change threads between DbInitialize and the first logon.
struct ThreadSafety {
  bool ofDriver;
  bool ofConnection;

  // GoogleTest finds this function by the argument's type and uses it to show the parameter when a
  // test fails.
  friend void PrintTo(const ThreadSafety& isSafe, std::ostream* out) {
    *out << "driver " << isSafe.ofDriver << ", connection " << isSafe.ofConnection;
  }
};
class ThreadSafetyTest : public DriverTest, public testing::WithParamInterface<ThreadSafety> {};

// DbInitialize goes by the driver's own answer and the logon by the connection's. For {true,
// false} the DbDll starts on this thread and then moves to the driver's thread for good; for
// {false, true} it moves the other way.
TEST_P(ThreadSafetyTest, IsDecidedBeforeTheFirstLogon) {
  const ScriptedDriver driver;
  driver->isThreadSafe = GetParam().ofDriver;
  driver->isThreadSafeConnection = GetParam().ofConnection;
  {
    const auto dbDll = use(driver);
    ASSERT_EQ(dbDll->ensureInitialized(), DbErr_NoError);
    EXPECT_EQ(threadsOf(driver, "DbInitialize") == thisThread, GetParam().ofDriver);
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    // The second logon shows that the connection's answer is kept: the driver is asked once for
    // two logons.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(dbDll->DbLogonServer({}, returned, false, u"", connection), DbErr_NoError);
    }
    EXPECT_EQ(driver->countCalls("DbCanMakeThreadSafeConnection"), 1);
    EXPECT_EQ(threadsOf(driver, "DbLogonServer") == thisThread, GetParam().ofConnection);
    EXPECT_EQ(dbDll->getIsThreadSafe(), GetParam().ofConnection);
  }
  EXPECT_EQ(threadsOf(driver, "DbTerminate") == thisThread, GetParam().ofConnection);
  // Each thread that was initialised is uninitialised.
  EXPECT_EQ(threadsOf(driver, "InitPerThread"), threadsOf(driver, "UninitPerThread"));
  // If both answers agree, one thread is used and initialised. If they differ, DbInitialize and
  // the logon run on different threads, and both need it.
  EXPECT_EQ(driver->countCalls("InitPerThread"), GetParam().ofDriver == GetParam().ofConnection ? 1 : 2);
  EXPECT_EQ(driver->countCalls("UninitPerThread"), driver->countCalls("InitPerThread"));
}

INSTANTIATE_TEST_SUITE_P(AllWays, ThreadSafetyTest,
                         testing::Values(ThreadSafety{false, false}, ThreadSafety{false, true},
                                         ThreadSafety{true, false}, ThreadSafety{true, true}));

TEST_F(DriverTest, InitialisesAThreadOnceForAllItsUsers) {
  const ScriptedDriver driver;
  driver->isThreadSafe = true;
  auto first = use(driver);
  auto second = use(driver);
  getInfo(*first);
  getInfo(*second);
  // The second DbDll still uses the driver on this thread, so the end of the first must not
  // uninitialise it.
  first.reset();
  EXPECT_EQ(driver->countCalls("InitPerThread"), 1);
  EXPECT_EQ(driver->countCalls("UninitPerThread"), 0);
  // The end on another thread undoes nothing there.
  std::jthread([&] { second.reset(); }).join();
  EXPECT_EQ(driver->countCalls("DbTerminate"), 2);
  EXPECT_EQ(driver->countCalls("UninitPerThread"), 0);
}

// As hosts' static variables do when the process ends.
TEST_F(DriverTest, MayBeKeptUntilItsThreadHasAlmostEnded) {
  const ScriptedDriver driver;
  driver->isThreadSafe = true;
  std::jthread([&] {
    // It is destroyed when the thread ends, after the lambda has returned. Thread-local objects
    // that the calls below create on this thread are destroyed before it, so the end of the DbDll
    // can't count on them. DbTerminate must still be called, while UninitPerThread is left out.
    thread_local std::shared_ptr<DbDll> kept;
    kept = use(driver);
    getInfo(*kept);
  }).join();
  EXPECT_EQ(driver->countCalls("DbTerminate"), 1);
  EXPECT_EQ(driver->countCalls("UninitPerThread"), 0);
}

TEST_F(DriverTest, LetsTwentyCallsInAtATime) {
  const ScriptedDriver driver;
  driver->isThreadSafe = true;
  driver->tables = {numbers(1)};
  const auto dbDll = use(driver);
  const DbHandle connection = logon(*dbDll);
  const DbHandle rowset = execute(*dbDll, connection, u"Numbers");

  std::counting_semaphore<> entered{0};
  std::counting_semaphore<> mayLeave{0};
  std::atomic<int> inside{0};
  // Counts entries and not calls in progress, since nothing takes the counter down again. Each
  // DbGetInfo stays inside until the test releases a permit.
  driver->onCall = [&](std::string_view entryPoint) {
    if (entryPoint != "DbGetInfo") return;
    ++inside;
    entered.release();
    mayLeave.acquire();
  };
  std::vector<std::jthread> hosts;
  for (int i = 0; i < 21; ++i) hosts.emplace_back([&] { EXPECT_EQ(getInfo(*dbDll), DbErr_NoError); });
  for (int i = 0; i < 20; ++i) entered.acquire();
  // Gives the 21st call time to get in, which it must not do while 20 are inside.
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(inside, 20);
  // Canceling and closing a rowset succeed while all 20 places are taken. If they had to wait for
  // a place, this thread would block here, because it is also the one that lets the others leave.
  EXPECT_EQ(dbDll->DbCancelQuery(connection, rowset), DbErr_NoError);
  EXPECT_EQ(dbDll->DbCloseRowset(rowset), DbErr_NoError);
  mayLeave.release();
  entered.acquire();
  EXPECT_EQ(inside, 21);

  // A query that waits for its turn can be canceled.
  driver->forgetCalls();
  auto query = std::async(std::launch::async, [&] {
    DbHandle canceled = 0;
    return dbDll->DbExecuteQuery(connection, 0, nullptr, nullptr, u"Numbers", {}, canceled, nullptr);
  });
  // Time for the query to begin waiting. One of the 21 calls has left, so 20 are inside and there
  // is no place for it.
  std::this_thread::sleep_for(200ms);
  EXPECT_EQ(dbDll->DbCancelQuery(connection, 0), DbErr_NoError);
  mayLeave.release(20);
  EXPECT_EQ(query.get(), DbErr_Canceled);
  EXPECT_EQ(driver->countCalls("DbExecuteQueryEx"), 0);
  // The cancellation ended with the query it was meant for, so a new one on the same connection
  // isn't affected.
  EXPECT_NE(execute(*dbDll, connection, u"Numbers"), 0);
}

// The driver's thread is inside the query and comes back only when DbCancelQuery has reached the
// driver. The cancellation therefore has to be made on the caller's thread; queued behind the
// query, it would wait forever.
TEST_F(DriverTest, CancelsAQueryThatIsRunningOnTheDriversThread) {
  const ScriptedDriver driver;
  driver->tables = {numbers(1)};
  const auto dbDll = use(driver);
  const DbHandle connection = logon(*dbDll);
  std::latch isRunning{1};
  std::latch isCanceled{1};
  driver->onCall = [&](std::string_view entryPoint) {
    if (entryPoint == "DbCancelQuery") isCanceled.count_down();
    if (entryPoint != "DbExecuteQueryEx") return;
    isRunning.count_down();
    isCanceled.wait();
    throw DriverError(1, u"Canceled.");
  };
  auto query = std::async(std::launch::async, [&] {
    DbHandle rowset = 0;
    return dbDll->DbExecuteQuery(connection, 0, nullptr, nullptr, u"Numbers", {}, rowset, nullptr);
  });
  isRunning.wait();
  EXPECT_EQ(dbDll->DbCancelQuery(connection, 0), DbErr_NoError);
  // The driver noticed the cancellation itself, so the caller gets the driver's status 1 and not
  // DbErr_Canceled.
  EXPECT_EQ(query.get(), 1);
  EXPECT_EQ(threadsOf(driver, "DbCancelQuery"), thisThread);

  // With nothing to cancel it is a call like any other.
  driver->onCall = nullptr;
  driver->forgetCalls();
  EXPECT_EQ(dbDll->DbCancelQuery(connection, 0), DbErr_NoError);
  EXPECT_NE(threadsOf(driver, "DbCancelQuery"), thisThread);
}

// One DbCancelQuery has to reach both the query in the driver and the two in the queue. The
// running one is told through the driver, while the waiting ones are answered with DbErr_Canceled
// and never get there.
TEST_F(DriverTest, CancelsTheRunningQueryAndThoseThatWaitBehindIt) {
  const ScriptedDriver driver;
  driver->tables = {numbers(1)};
  const auto dbDll = use(driver);
  const DbHandle connection = logon(*dbDll);
  std::latch isRunning{1};
  std::binary_semaphore isCanceled{0};
  bool wasCanceled = false;
  driver->onCall = [&](std::string_view entryPoint) {
    if (entryPoint == "DbCancelQuery") isCanceled.release();
    if (entryPoint != "DbExecuteQueryEx") return;
    isRunning.count_down();
    // The time limit lets the test fail instead of hanging if the cancellation doesn't arrive. The
    // flag may be a plain bool, because it is read only after the query's future is ready.
    wasCanceled = isCanceled.try_acquire_for(5s);
  };
  const auto query = [&] {
    DbHandle rowset = 0;
    return dbDll->DbExecuteQuery(connection, 0, nullptr, nullptr, u"Numbers", {}, rowset, nullptr);
  };
  auto running = std::async(std::launch::async, query);
  isRunning.wait();
  // Has its final size from the start, since the waiting threads write through references to its
  // elements.
  std::vector<DbErr> answers(2);
  std::vector<std::jthread> waiting;
  for (DbErr& answer : answers) waiting.push_back(callThatWaits([&] { answer = query(); }));
  EXPECT_EQ(dbDll->DbCancelQuery(connection, 0), DbErr_NoError);
  waiting.clear();
  running.wait();
  EXPECT_TRUE(wasCanceled);
  EXPECT_EQ(answers, std::vector(2, DbErr_Canceled));
  EXPECT_EQ(driver->countCalls("DbExecuteQueryEx"), 1);
}

// The driver's thread is held by a call of another DbDll, and the cancellation runs on the very
// thread that waits for the query. The query must return while the driver is still held, because
// mayGoOn is counted down only afterwards.
TEST_F(DriverTest, CancelsAQueryThatWaitsBehindAnother) {
  const ScriptedDriver driver;
  driver->tables = {numbers(1)};
  const auto first = use(driver);
  const auto second = use(driver);
  const DbHandle connection = logon(*second);
  HeldCall held(driver, "DbGetInfo");
  std::jthread other([&] { getInfo(*first); });
  held.isRunning.wait();
  // Asserted, since without this function nothing would cancel the query below, and it would wait
  // forever.
  ASSERT_TRUE(postToThread(currentThreadId(), [&] {  // runs when this thread waits
    EXPECT_EQ(second->DbCancelQuery(connection, 0), DbErr_NoError);
  }));
  DbHandle rowset = 0;
  EXPECT_EQ(second->DbExecuteQuery(connection, 0, nullptr, nullptr, u"Numbers", {}, rowset, nullptr), DbErr_Canceled);
  held.mayGoOn.count_down();
  other.join();
  EXPECT_EQ(driver->countCalls("DbExecuteQueryEx"), 0);
}

// An exception that comes out of the driver is turned into DbErr_Unexpected, and the output
// arguments stay as they were. The driver remains usable: code 0 makes DbGetInfo fail, and code 1
// right after it succeeds.
TEST_F(DriverTest, OutlivesADriverThatThrows) {
  const std::filesystem::path program(modulePath(nullptr));
  for (const bool threadSafeMode : {true, false}) {
    DbDllSettings settings;
    settings.dllName = u"tvdb_throwing.dll";
    settings.searchPath = (program.parent_path() / "test_modules").u16string();
    settings.threadSafeMode = threadSafeMode;
    const auto dbDll = std::make_shared<DbDll>(settings);
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    EXPECT_EQ(dbDll->DbLogonServer({}, returned, false, u"", connection), DbErr_Unexpected);
    EXPECT_EQ(connection, 0);
    EXPECT_FALSE(returned);
    EXPECT_EQ(getInfo(*dbDll, 0), DbErr_Unexpected);
    EXPECT_EQ(getInfo(*dbDll, 1), DbErr_NoError);
  }
}

// The scripted failure carries DbErr_NoError as its status. Passed on as it is, it would look like
// a successful logon with connection 0, so the caller has to get DbErr_Unexpected.
TEST_F(DriverTest, TakesNothingForAFailure) {
  for (const std::string_view forgotten : {"driver", "connection", "reason"}) {
    SCOPED_TRACE(forgotten);
    const ScriptedDriver driver;
    driver->forgets = forgotten;
    driver->failures.insert({"logon", DriverError(DbErr_NoError, u"Nobody is there.")});
    const auto dbDll = use(driver);
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    EXPECT_EQ(dbDll->DbLogonServer({}, returned, false, u"", connection), DbErr_Unexpected);
    EXPECT_EQ(connection, 0);
  }
}

TEST_F(DriverTest, MarshalsAFunctionToTheDriversThread) {
  const ScriptedDriver driver;
  const auto dbDll = use(driver);
  // Loads the driver, so that it is known whether it needs a thread.
  getInfo(*dbDll);
  EXPECT_TRUE(dbDll->needsDriverThread());
  HRESULT result = S_OK;
  // Runs on the driver's thread, so the nested getInfo() must be made directly. If it were queued,
  // it would wait for the function that is making it.
  const auto callback = [&] {
    EXPECT_FALSE(dbDll->needsDriverThread());
    EXPECT_EQ(getInfo(*dbDll), DbErr_NoError);
    return E_ABORT;
  };
  EXPECT_EQ(dbDll->MarshalCallback(callback, result), DbErr_NoError);
  // The function's own result comes back separately: the call as such succeeded, although the
  // function returned E_ABORT.
  EXPECT_EQ(result, E_ABORT);
  // An exception of the function itself crosses from the driver's thread to the caller unchanged,
  // unlike one thrown by a driver.
  EXPECT_THROW(dbDll->MarshalCallback([]() -> HRESULT { throw ResultError(E_FAIL); }, result), ResultError);
  EXPECT_EQ(dbDll->MarshalCallback(nullptr, result), DbErr_InvalidArgument);
}

TEST_F(DriverTest, RunsFunctionsPostedToACallerThatWaits) {
  const ScriptedDriver driver;
  const auto dbDll = use(driver);
  getInfo(*dbDll);  // loads the driver
  std::atomic<bool> hasRun = false;
  // The driver's call can't finish until the posted function has run on the host, and the host is
  // waiting for that call. This works only because a waiting host runs what is posted to it.
  driver->onCall = [&, host = currentThreadId()](std::string_view) {
    Event done;
    const auto post = [&] {
      return postToThread(host, [&] {
        hasRun = true;
        done.set();
      });
    };
    while (!post()) std::this_thread::yield();  // the host hasn't begun to wait
    done.wait();
  };
  EXPECT_EQ(getInfo(*dbDll), DbErr_NoError);
  EXPECT_TRUE(hasRun);
  // The handler refers to hasRun, which is destroyed before the DbDll is, so calls that the end of
  // the DbDll makes must not go through it.
  driver->onCall = nullptr;
}

// ---- The end of the last session ----

TEST_F(DriverTest, AnswersCallsThatWaitWhenTheThreadsStop) {
  const ScriptedDriver driver;
  const auto dbDll = use(driver);
  getInfo(*dbDll);
  HeldCall held(driver, "DbFetchDatabaseType");
  auto running = std::async(std::launch::async, [&] {
    std::u16string type;
    return dbDll->DbFetchDatabaseType(type);
  });
  held.isRunning.wait();
  DbErr answer = DbErr_NoError;
  std::jthread waiting = callThatWaits([&] { answer = getInfo(*dbDll); });
  const auto thread = DriverThreadPool::instance().getThread(driver.name());
  // Runs on another thread, because this one still has to let the held call go on. By stopping the
  // thread directly as well, the test makes sure that the stop comes before that.
  auto end = std::async(std::launch::async, TermDbThreadPool);
  thread->stop();  // the end may come to it only after the call
  held.mayGoOn.count_down();
  EXPECT_EQ(running.get(), DbErr_NoError);
  waiting.join();
  EXPECT_EQ(answer, DbErr_Unexpected);
  end.get();
  EXPECT_EQ(getInfo(*dbDll), DbErr_Unexpected);

  // Also makes up for the TermDbThreadPool() above, so that the fixture's destructor has a pool to
  // end.
  InitDbThreadPool();
  EXPECT_EQ(getInfo(*use(driver)), DbErr_NoError);
}

// Cancels a caller's query at the very end of the thread.
struct LateCancel : DriverThread::Reader {
  // Registers under the caller whose query it is to cancel. The pointer serves only as an identity
  // here.
  LateCancel(DriverThread& thread, const void* caller) : thread(thread), caller(caller) { thread.add(*this, caller); }
  bool readNext() noexcept override { return false; }
  // Tries to withdraw the caller's work at the moment when the thread gives up its readers, and
  // remembers whether that was still possible.
  void abandon() noexcept override { wasInTime = thread.withdraw(caller); }

  DriverThread& thread;
  const void* const caller;
  bool wasInTime = false;
};

// Work that the end of the thread answers with Stopped must not be reported as withdrawn, too, or
// one query would have two outcomes. The first function keeps the thread busy so that the second
// one is still queued when stop() comes.
TEST_F(DriverTest, CancelsNothingThatTheEndOfItsThreadAnswers) {
  DriverThread thread;
  const int caller = 0;
  LateCancel cancel(thread, &caller);
  std::latch isRunning{1};
  std::latch mayGoOn{1};
  std::jthread running([&] {
    thread.run(nullptr, [&] {
      isRunning.count_down();
      mayGoOn.wait();
    });
  });
  isRunning.wait();
  // Starts with a value other than the expected one, so that the answer is seen to have been
  // written.
  auto outcome = DriverThread::Outcome::HasRun;
  std::jthread waiting = callThatWaits([&] {
    outcome = thread.run(
        &caller, [] {}, true);
  });
  thread.stop();
  mayGoOn.count_down();
  waiting.join();
  EXPECT_EQ(outcome, DriverThread::Outcome::Stopped);
  EXPECT_FALSE(cancel.wasInTime);
}

TEST_F(DriverTest, StartsAndStopsWithSessions) {
  const ScriptedDriver driver;
  // Keeps the list of calls from growing over the 1000 rounds.
  driver->recordsCalls = false;
  for (int i = 0; i < 1000; ++i) {
    // The fixture has already started a pool, so each round ends one before it starts the next,
    // and the destructor finds the last. The record pool size alternates between 0 and 1, which
    // covers rounds with and without reading ahead.
    TermDbThreadPool();
    InitDbThreadPool();
    ASSERT_EQ(getInfo(*use(driver, i % 2)), DbErr_NoError);
  }
}

}  // namespace
}  // namespace tv
