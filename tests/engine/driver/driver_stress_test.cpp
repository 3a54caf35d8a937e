/*
 * Runs four host threads against three scripted drivers that differ in thread safety, to find
 * races between logging on, querying, canceling, reading and ending. In each round a host holds a
 * Session, so that there are driver threads, and a Host, which logs on, reads some rowsets
 * directly or ahead, and logs off. Meanwhile a second thread cancels queries and lists tables on
 * the same connection. Choices come from a generator seeded with the round's number. When the
 * hosts have ended, each driver must have got back all results it handed out.
 */
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <random>
#include <thread>

#include "driver/record_pool.h"
#include "driver_test.h"

namespace tv {
namespace {

constexpr std::int32_t rows = 200;

// What one host does with one connection, in an order of its own.
class Host {
 public:
  Host(DbDllSettings settings, std::uint32_t seed) : random_(seed) {
    // Half of the hosts read directly. For the others the size is 0 to 39, so small pools that
    // fill up quickly come up, too.
    settings.recordPoolSize = pick(2) ? pick(40) : 0;
    dbDll_ = std::make_shared<DbDll>(std::move(settings));
  }

  void run() {
    std::optional<Owned<DbLogonInfo>> returned;
    ASSERT_EQ(dbDll_->DbLogonServer({}, returned, false, u"", connection_), DbErr_NoError);
    // The count, 0 to 4, is picked in the capture and thus on this thread before the other one
    // starts, because the generator must not be used by two threads.
    std::jthread other([this, count = pick(5)] {
      for (std::uint32_t i = 0; i < count; ++i) {
        dbDll_->DbCancelQuery(connection_, 0);
        std::vector<Owned<DbTableInfo>> tables;
        EXPECT_EQ(dbDll_->DbFetchTableList(connection_, nullptr, nullptr, false, tables), DbErr_NoError);
        EXPECT_EQ(tables.size(), 1);
      }
    });
    for (std::uint32_t count = pick(4); count > 0; --count) dbDll_->useRecordPooling() ? readAhead() : read();
    // The other thread uses the connection, so it has to be done before the logoff.
    other.join();
    EXPECT_EQ(dbDll_->DbLogoffServer(connection_), DbErr_NoError);
  }

 private:
  std::uint32_t pick(std::uint32_t count) {
    return std::uniform_int_distribution<std::uint32_t>(0, count - 1)(random_);
  }

  // The other thread cancels whatever query of the connection is under way, so a canceled query is
  // simply repeated. It cancels at most four times, so the loop comes to an end.
  DbHandle openRowset() {
    DbHandle rowset = 0;
    DbErr status = DbErr_Canceled;  // by the other thread, as long as it hasn't begun
    while (status == DbErr_Canceled)
      status = dbDll_->DbExecuteQuery(connection_, 0, nullptr, nullptr, u"Numbers", {}, rowset, nullptr);
    EXPECT_EQ(status, DbErr_NoError);
    return rowset;
  }

  void read() {
    const DbHandle rowset = openRowset();
    std::int32_t count = 0;
    // Any status but DbErr_NoError ends the loop. The count shows afterwards whether it was the
    // end of the rowset: it must be 200 by then.
    while (dbDll_->DbReadRecord(rowset, count == 0 ? DbRead_First : DbRead_Next, 0, count == 0) == DbErr_NoError) {
      Variant value;
      EXPECT_EQ(dbDll_->DbReadVariantColumnValue(rowset, 1, QEInt32sValue, 0, value), DbErr_NoError);
      EXPECT_EQ(value.lVal, count++);
    }
    EXPECT_EQ(count, rows);
    EXPECT_EQ(dbDll_->DbCloseRowset(rowset), DbErr_NoError);
  }

  void readAhead() {
    const DbHandle rowset = openRowset();
    std::unique_ptr<DbRecordPool> pool;
    ASSERT_EQ(dbDll_->createRecordPool(rowset, {{.binding = 1, .type = QEInt32sValue}}, pool), DbErr_NoError);
    // Two of three readers go on to the end. The others stop after 0 to 199 records and drop the
    // pool while it may still be reading; with 0 they never ask it for a batch.
    const bool readsAll = pick(3) > 0;
    const std::int32_t wanted = readsAll ? rows : static_cast<std::int32_t>(pick(rows));
    std::int32_t count = 0;
    DbRecordPool::Batch batch;
    while (batch.status == DbErr_NoError && (readsAll || count < wanted)) {
      batch = pool->next();
      for (const Variant& value : batch.values) ASSERT_EQ(value.lVal, count++);
    }
    // Batches are taken as a whole, so the count may go beyond what was wanted.
    EXPECT_GE(count, wanted);
    if (readsAll) {
      EXPECT_EQ(batch.status, DbErr_NoMoreRecords);
    }
    // The pool reads from the rowset, so it has to end before the rowset is closed.
    pool.reset();
    EXPECT_EQ(dbDll_->DbCloseRowset(rowset), DbErr_NoError);
  }

  std::mt19937 random_;
  std::shared_ptr<DbDll> dbDll_;
  DbHandle connection_ = 0;
};

// The driver threads live as long as there is a session, as in a host.
class Session {
 public:
  // The lock is held while the pool starts, and likewise while it ends, so no host can go on with
  // a session before the change is complete.
  Session() {
    const std::lock_guard lock(mutex_);
    if (count_++ == 0) InitDbThreadPool();
  }
  ~Session() {
    const std::lock_guard lock(mutex_);
    if (--count_ == 0) TermDbThreadPool();
  }

 private:
  static inline std::mutex mutex_;
  static inline int count_ = 0;
};

// Takes a second, or as many as TVQE_STRESS_SECONDS says.
TEST(DriverStressTest, FourHostsAtTheSameTime) {
  const char* seconds = std::getenv("TVQE_STRESS_SECONDS");
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 1);

  ScriptedDriver drivers[3];
  for (auto& driver : drivers) {
    driver->tables = {numbers(rows)};
    driver->recordsCalls = false;
  }
  drivers[1]->isThreadSafe = true;
  drivers[2]->isThreadSafeConnection = true;
  std::atomic<int> running{0};
  // For the driver that is safe in neither way, calls must not overlap. The two entry points left
  // out may be called while another call is running.
  drivers[0]->onCall = [&](std::string_view entryPoint) {
    if (entryPoint == "DbCancelQuery" || entryPoint == "DbForceInitialize") return;
    EXPECT_EQ(running++, 0);
    --running;
  };

  std::atomic<std::uint32_t> rounds{0};
  std::vector<std::jthread> hosts;
  for (int i = 0; i < 4; ++i) {
    hosts.emplace_back([&] {
      while (std::chrono::steady_clock::now() < end && !testing::Test::HasFailure()) {
        // The number picks the driver and seeds the host: round 1 uses drivers[1], round 3 uses
        // drivers[0]. A failure anywhere keeps all hosts from starting another round.
        const std::uint32_t round = ++rounds;
        const ScriptedDriver& driver = drivers[round % 3];
        // Declared before the Host, so that the DbDll has ended when the last session ends the
        // pool.
        const Session session;
        DbDllSettings settings;
        settings.dllName = driver.name();
        settings.searchPath = driver.searchPath();
        Host(settings, round).run();
      }
    });
  }
  hosts.clear();
  for (const auto& driver : drivers) EXPECT_EQ(driver.handedOutResults(), 0);
  RecordProperty("rounds", static_cast<int>(rounds));
}

}  // namespace
}  // namespace tv
