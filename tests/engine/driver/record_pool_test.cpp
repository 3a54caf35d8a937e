/*
 * Checks how DbRecordPool reads a rowset ahead on another thread: order and number of records,
 * failures, sharing the thread with other calls, waiting and stopping. NumbersReader opens a pool
 * on a rowset whose row i holds the number i and takes the pool's batches apart, so that tests see
 * one record or status at a time. The scripted driver's handlers slow down, block or fail single
 * reads. They run on the thread that reads, so a blocked read has to be released before the reader
 * ends.
 */
#include "driver/record_pool.h"

#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <set>
#include <thread>

#include "driver_test.h"

namespace tv {
namespace {

using namespace std::chrono_literals;

// A rowset of numbers that is read ahead.
class NumbersReader {
 public:
  NumbersReader(const std::shared_ptr<DbDll>& dbDll, DbHandle rowset) : dbDll_(dbDll), rowset_(rowset) {
    EXPECT_EQ(dbDll_->createRecordPool(rowset_, {{.binding = 1, .type = QEInt32sValue}}, pool_), DbErr_NoError);
  }
  // The pool goes first, because it may still be reading from the rowset that is closed next.
  ~NumbersReader() {
    pool_.reset();
    dbDll_->DbCloseRowset(rowset_);
  }

  // The status of the next record. Its number is there if it is good.
  DbErr read() {
    // A batch can hold records and a status. The records are given first, then the status once; it
    // is reset so that the following call asks the pool again, which lets a test read on behind a
    // failure. The loop also passes over a batch that is empty but good.
    while (next_ == batch_.values.size()) {
      if (batch_.status != DbErr_NoError) return std::exchange(batch_.status, DbErr_NoError);
      batch_ = pool_->next();
      next_ = 0;
    }
    number_ = batch_.values[next_++].lVal;
    return DbErr_NoError;
  }
  std::int32_t number() const { return number_; }
  // Valid after read() has returned a failure and until the next read(), which may replace the
  // batch.
  std::u16string_view error() const { return textOf(batch_.error->message); }

  // Expects the numbers from first to last, and gives the status of what comes then.
  DbErr expect(std::int32_t first, std::int32_t last) {
    // If last is below first, as in expect(0, -1) for an empty table, nothing is expected but the
    // status. Otherwise the first failure ends the loop and is returned early.
    for (std::int32_t number = first; number <= last; ++number) {
      const DbErr status = read();
      EXPECT_EQ(status, DbErr_NoError);
      if (status != DbErr_NoError) return status;
      EXPECT_EQ(number_, number);
    }
    return read();
  }

 private:
  const std::shared_ptr<DbDll> dbDll_;
  const DbHandle rowset_;
  std::unique_ptr<DbRecordPool> pool_;
  DbRecordPool::Batch batch_;
  std::size_t next_ = 0;
  std::int32_t number_ = -1;
};

class RecordPoolTest : public DriverTest {
 protected:
  // Each call logs on again, so rowsets opened this way have separate connections.
  DbHandle openRowset(const std::shared_ptr<DbDll>& dbDll) { return execute(*dbDll, logon(*dbDll), u"Numbers"); }

  ScriptedDriver driver_;
};

struct PoolKind {
  bool isThreadSafe;
  std::uint32_t size;

  friend void PrintTo(const PoolKind& kind, std::ostream* out) {
    *out << kind.size << (kind.isThreadSafe ? " records, own thread" : " records, shared thread");
  }
};
class RecordPoolKindTest : public RecordPoolTest, public testing::WithParamInterface<PoolKind> {};

TEST_P(RecordPoolKindTest, GivesEveryRowOnceAndInOrder) {
  driver_->isThreadSafe = GetParam().isThreadSafe;
  driver_->recordsCalls = false;
  const auto dbDll = use(driver_, GetParam().size);
  for (const std::int32_t rows : {0, 1, 10'000}) {
    driver_->tables = {numbers(rows)};
    NumbersReader reader(dbDll, openRowset(dbDll));
    EXPECT_EQ(reader.expect(0, rows - 1), DbErr_NoMoreRecords);
    // Asking again behind the end gives the end again, and not a wait for records that never come.
    EXPECT_EQ(reader.read(), DbErr_NoMoreRecords);
  }
}

// The records that the host has been given count until it asks for the next ones.
TEST_P(RecordPoolKindTest, HoldsNoMoreRecordsThanItsSize) {
  constexpr int rows = 200;
  driver_->isThreadSafe = GetParam().isThreadSafe;
  driver_->tables = {numbers(rows)};
  const auto dbDll = use(driver_, GetParam().size);
  NumbersReader reader(dbDll, openRowset(dbDll));
  for (std::ptrdiff_t done = 0; done < rows; ++done) {
    ASSERT_EQ(reader.read(), DbErr_NoError);
    if (done % 50 == 0) std::this_thread::sleep_for(20ms);  // time to read too many
    // With size 30 and the first record in hand, done is 0 and at most 30 reads are allowed; at
    // the 51st record it is 80. The record in hand still counts as held, so only those before it
    // make room.
    ASSERT_LE(driver_->countCalls("DbReadRecord"), done + GetParam().size);
  }
}

TEST_P(RecordPoolKindTest, HasAllCallsMadeOnOneThreadThatIsNotTheHosts) {
  driver_->isThreadSafe = GetParam().isThreadSafe;
  driver_->tables = {numbers(100)};
  for (const bool threadSafeMode : {true, false}) {
    DbDllSettings settings = this->settings(driver_, GetParam().size);
    settings.threadSafeMode = threadSafeMode;
    const auto dbDll = std::make_shared<DbDll>(settings);
    const DbHandle connection = logon(*dbDll);
    // Forgets what loading and logging on did. The reader below is a temporary, so its calls up to
    // closing the rowset are recorded before the threads are compared.
    driver_->forgetCalls();
    EXPECT_EQ(NumbersReader(dbDll, execute(*dbDll, connection, u"Numbers")).expect(0, 99), DbErr_NoMoreRecords);
    std::set<std::thread::id> threads;
    for (const Script::Call& call : driver_->calls()) threads.insert(call.thread);
    EXPECT_EQ(threads.size(), 1u) << threadSafeMode;
    EXPECT_FALSE(threads.contains(std::this_thread::get_id())) << threadSafeMode;
  }
}

INSTANTIATE_TEST_SUITE_P(AllKinds, RecordPoolKindTest,
                         testing::Values(PoolKind{false, 1}, PoolKind{false, 2}, PoolKind{false, 30}, PoolKind{true, 1},
                                         PoolKind{true, 2}, PoolKind{true, 30}, PoolKind{true, 100'000}));

TEST_F(RecordPoolTest, NeverTakesAFailureForTheEnd) {
  driver_->tables = {numbers(100)};
  for (const int row : {4, 5}) driver_->tables[0].failures.insert({row, DriverError(42, u"Connection lost.")});
  driver_->recordsCalls = false;
  std::vector<std::jthread> hosts;
  for (int host = 0; host < 4; ++host) {
    // The pool sizes are 1, 4, 7 and 10, so the failure at row 4 falls at different places in a
    // batch.
    hosts.emplace_back([&, size = 1 + host * 3] {
      const auto dbDll = use(driver_, size);
      const DbHandle connection = logon(*dbDll);
      for (int round = 0; round < 250; ++round) {
        NumbersReader reader(dbDll, execute(*dbDll, connection, u"Numbers"));
        // Rows 0 to 3 are good and row 4 fails. Row 5 fails as well, so the next read must report
        // a failure again and not the end of the rowset.
        ASSERT_EQ(reader.expect(0, 3), 42);
        ASSERT_EQ(reader.read(), 42);
        ASSERT_EQ(reader.error(), u"Connection lost.");
      }
    });
  }
  hosts.clear();
  EXPECT_EQ(driver_.handedOutResults(), 0);
}

TEST_F(RecordPoolTest, GoesOnBehindARowWhoseValuesCannotBeRead) {
  driver_->tables = {numbers(6)};
  int valuesBefore = 0;
  DbErr failure = DbErr_NoError;
  driver_->onCall = [&](std::string_view entryPoint) {
    // With 3 to begin with, the values of rows 0 to 2 are read, row 3 fails, and the counter is
    // negative from then on, so nothing else does. The reader gets 0 to 2, the failure, then 4 and
    // 5.
    if (entryPoint == "DbReadVariantColumnValue" && valuesBefore-- == 0) throw DriverError(failure, u"Unreadable.");
  };
  const auto dbDll = use(driver_, 2);
  // It isn't the end, whatever the driver says.
  for (const auto& [answer, expected] : {std::pair{DbErr{600}, DbErr{600}}, {DbErr_NoMoreRecords, DbErr_Unexpected}}) {
    valuesBefore = 3;
    failure = answer;
    NumbersReader reader(dbDll, openRowset(dbDll));
    EXPECT_EQ(reader.expect(0, 2), expected);
    EXPECT_EQ(reader.expect(4, 5), DbErr_NoMoreRecords);
  }
}

TEST_F(RecordPoolTest, ServesOthersBetweenTwoRecords) {
  driver_->tables = {numbers(100'000)};
  std::atomic<int> reads = 0, readsBeforeCall = 0;
  driver_->onCall = [&](std::string_view entryPoint) {
    if (entryPoint == "DbGetInfo") readsBeforeCall = reads.load();
    if (entryPoint != "DbReadRecord") return;
    ++reads;
    // At 10 ms for a record, filling the pool would take 1000 seconds, so the calls below can only
    // be answered in time if they get in between two reads.
    std::this_thread::sleep_for(10ms);
  };
  const auto dbDll = use(driver_, 100'000);
  NumbersReader reader(dbDll, openRowset(dbDll));
  reader.read();
  int readsBeforeWait = 0;
  for (int i = 0; i < 10; ++i) {
    // Notes the number of reads when the call begins to wait; the handler notes it again when the
    // call arrives. One read may have begun in between, but a second would mean that reading ahead
    // went first.
    ASSERT_TRUE(postToThread(currentThreadId(), [&] { readsBeforeWait = reads; }));  // runs while the call waits
    std::uint32_t answer = 0;
    EXPECT_EQ(dbDll->DbGetInfo(0, 1, answer), DbErr_NoError);
    // Takes the function out of the queue in this round, before the next one posts another.
    runPosted();                                      // if there was no need to wait
    EXPECT_LE(readsBeforeCall, readsBeforeWait + 1);  // one may have begun already
  }
}

TEST_F(RecordPoolTest, GivesTheFirstRecordBeforeThereAreOthers) {
  driver_->tables = {numbers(10)};
  Event released;
  int reads = 0;
  driver_->onRead = [&](auto, auto) {
    // The second read blocks until the test has the first record. A pool that waited for more
    // before giving any would never return from the first read().
    if (++reads == 2) released.wait();
  };
  const auto dbDll = use(driver_, 300);
  NumbersReader reader(dbDll, openRowset(dbDll));
  EXPECT_EQ(reader.read(), DbErr_NoError);
  EXPECT_EQ(reader.number(), 0);
  released.set();
  EXPECT_EQ(reader.expect(1, 9), DbErr_NoMoreRecords);
}

TEST_F(RecordPoolTest, GivesRecordsWithoutTheRestOfTheirBatchWhenTheDriverBecomesSlow) {
  driver_->tables = {numbers(10'000)};
  driver_->recordsCalls = false;
  Event released;
  int reads = 0;
  driver_->onRead = [&](auto, auto) {
    // From read 5001 on the driver is slow, and read 5010 blocks. The host needs only 5005
    // records, so those must be given without waiting for the rest of a batch that can't be
    // completed yet.
    if (++reads > 5000) std::this_thread::sleep_for(5ms);
    if (reads == 5010) released.wait();
  };
  const auto dbDll = use(driver_, 10'000);
  NumbersReader reader(dbDll, openRowset(dbDll));
  for (int i = 0; i < 5005; ++i) ASSERT_EQ(reader.read(), DbErr_NoError);
  // Frees the driver's thread from read 5010, so that the reader can end.
  released.set();
}

// Processor time of the whole process, in user and system mode, so it includes the driver's
// thread.
std::chrono::microseconds usedTime() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return std::chrono::seconds(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
         std::chrono::microseconds(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec);
}

TEST_F(RecordPoolTest, SleepsWhileItWaits) {
  driver_->tables = {numbers(20)};
  driver_->onCall = [](std::string_view entryPoint) {
    if (entryPoint == "DbReadRecord") std::this_thread::sleep_for(20ms);
  };
  const auto dbDll = use(driver_, 5);
  NumbersReader reader(dbDll, openRowset(dbDll));
  const auto start = std::chrono::steady_clock::now();
  const auto before = usedTime();
  // The pool is full after five reads, about 100 ms. The other 15 take at least 300 ms, in which
  // the host waits.
  std::this_thread::sleep_for(200ms);  // the driver's thread waits for room, then the host for records
  EXPECT_EQ(reader.expect(0, 19), DbErr_NoMoreRecords);
  // A thread that waited in a busy loop would use about as much processor time as passes on the
  // clock, so half of that tells the two apart.
  EXPECT_LT(usedTime() - before, (std::chrono::steady_clock::now() - start) / 2);
}

TEST_F(RecordPoolTest, ReadsAheadWhileTheHostDoesOtherWork) {
  driver_->tables = {numbers(100)};
  const auto dbDll = use(driver_, 10);
  NumbersReader reader(dbDll, openRowset(dbDll));
  // Once the host is past half of the records that filled the pool, it is filled again.
  for (const int reads : {10, 15}) {
    const auto end = std::chrono::steady_clock::now() + 10s;
    while (driver_->countCalls("DbReadRecord") < reads && std::chrono::steady_clock::now() < end)
      std::this_thread::sleep_for(1ms);
    EXPECT_GE(driver_->countCalls("DbReadRecord"), reads);
    for (int i = 0; i < 8; ++i) ASSERT_EQ(reader.read(), DbErr_NoError);
  }
}

TEST_F(RecordPoolTest, ReadsWhileTheDriverCallsBack) {
  for (const bool isThreadSafe : {false, true}) {
    SCOPED_TRACE(isThreadSafe);
    ScriptedDriver driver;
    driver->isThreadSafe = isThreadSafe;
    driver->recordsCalls = false;
    driver->tables = {numbers(10'000)};  // more than are read ahead
    std::unique_ptr<NumbersReader> inner;
    std::atomic<int> rowsetsRead = 0;
    DbErr endOfInner = DbErr_NoError;
    driver->onRead = [&](std::uint32_t direction, auto) {
      // The first rowset to be started is the inner one, so the second is the outer one. Its first
      // read goes through all the rest of the inner rowset from inside the driver. With a shared
      // thread, that thread is busy with the outer read and must read the inner records itself.
      if (direction == DbRead_First && ++rowsetsRead == 2) endOfInner = inner->expect(1, 9'999);
    };
    const auto dbDll = use(driver, 5);
    const DbHandle connection = logon(*dbDll);
    inner = std::make_unique<NumbersReader>(dbDll, execute(*dbDll, connection, u"Numbers"));
    ASSERT_EQ(inner->read(), DbErr_NoError);
    NumbersReader outer(dbDll, execute(*dbDll, connection, u"Numbers"));
    EXPECT_EQ(outer.expect(0, 9'999), DbErr_NoMoreRecords);
    EXPECT_EQ(endOfInner, DbErr_NoMoreRecords);
  }
}

// Its rows would lose their order.
TEST_F(RecordPoolTest, RefusesToReadWithinItsOwnRead) {
  driver_->isThreadSafe = true;
  driver_->tables = {numbers(100)};
  std::optional<NumbersReader> reader;
  DbErr within = DbErr_NoError;
  int reads = 0;
  driver_->onRead = [&](auto, auto) {
    // With size 1 the host has used up its only record before the second read starts, so the
    // nested read() goes to the pool. It gets DbErr_Busy at once, and the host still receives all
    // 100 numbers in order.
    if (++reads == 2) within = reader->read();  // with room for one record, the host is waiting for this one
  };
  const auto dbDll = use(driver_, 1);
  reader.emplace(dbDll, openRowset(dbDll));
  EXPECT_EQ(reader->expect(0, 99), DbErr_NoMoreRecords);
  reader.reset();
  EXPECT_EQ(within, DbErr_Busy);
}

TEST_F(RecordPoolTest, FailsWhenItsThreadStops) {
  driver_->tables = {numbers(1'000'000)};
  const auto dbDll = use(driver_, 5);
  NumbersReader reader(dbDll, openRowset(dbDll));
  reader.read();
  TermDbThreadPool();
  // Records that were read before the stop may still be given. After them the reader must report a
  // failure and not DbErr_NoMoreRecords, because most of the rowset hasn't been read.
  DbErr status = DbErr_NoError;
  while (status == DbErr_NoError) status = reader.read();
  EXPECT_EQ(status, DbErr_Unexpected);
}

}  // namespace
}  // namespace tv
