/*
 * Times calls to a scripted database driver, straight to its exported functions and through DbDll,
 * on the caller's thread and on another. A Connected sets up the driver, logs on and opens a
 * rowset, and the benchmarks then work on that rowset or ask for a piece of information. The later
 * ones read a million records one by one or through a record pool. Calls by way of another thread
 * are measured in real time, as the caller's processor time leaves out what the other thread does.
 */
#include <benchmark/benchmark.h>
#include <tvplatform/module.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "driver/db_dll.h"
#include "driver/record_pool.h"
#include "scripted_driver/scripted_driver.h"

namespace {

using namespace tv;

// Members are destroyed in reverse order, so the driver outlives the DbDll that was loaded from
// it.
struct Connected {
  explicit Connected(bool isThreadSafe, std::uint32_t recordPoolSize = 0, std::int32_t rows = 0) {
    driver->isThreadSafe = isThreadSafe;
    driver->recordsCalls = false;
    driver->tables = {{u"Numbers", {{u"Number", QEInt32sValue}}}};
    for (std::int32_t i = 0; i < rows; ++i) driver->tables[0].rows.push_back({Variant(i)});

    // The pool is there before the DbDll is made and goes after it, as the destructor shows.
    InitDbThreadPool();
    DbDllSettings settings;
    settings.dllName = driver.name();
    settings.searchPath = driver.searchPath();
    settings.recordPoolSize = recordPoolSize;
    dbDll = std::make_shared<DbDll>(settings);
    std::optional<Owned<DbLogonInfo>> returned;
    DbHandle connection = 0;
    dbDll->DbLogonServer({}, returned, false, u"", connection);
    dbDll->DbExecuteQuery(connection, 0, nullptr, nullptr, u"Numbers", {}, rowset, nullptr);
  }
  ~Connected() {
    // Lets go of the DbDll while the thread pool still exists; left to the member's own
    // destruction, it would go after the pool.
    dbDll = nullptr;
    TermDbThreadPool();
  }

  // Gives the raw export, past DbDll. Nothing checks the cast, so Function has to be the export's
  // true signature.
  template <class Function>
  Function* find(const char* name) const {
    const std::u16string file = driver.searchPath() + u"/" + driver.name();
    return reinterpret_cast<Function*>(findExport(loadModule(file), name));
  }

  ScriptedDriver driver;
  std::shared_ptr<DbDll> dbDll;
  DbHandle rowset = 0;
};

// ---- A call on the caller's thread ----

void callEntryPoint(benchmark::State& state) {
  const Connected host(true);
  const auto getInfo = host.find<decltype(DbGetInfo)>("DbGetInfo");
  std::uint32_t answer = 0;
  for (auto _ : state) {
    DbErrorInfo* error = nullptr;
    benchmark::DoNotOptimize(getInfo(0, 1, &answer, &error));
  }
}
BENCHMARK(callEntryPoint);

void callInline(benchmark::State& state) {
  const Connected host(true);
  std::uint32_t answer = 0;
  for (auto _ : state) benchmark::DoNotOptimize(host.dbDll->DbGetInfo(0, 1, answer));
}
BENCHMARK(callInline);

// ---- A call on the driver's thread ----

// The least that brings a call to another thread and back.
void handOver(benchmark::State& state) {
  const Connected host(true);
  const auto getInfo = host.find<decltype(DbGetInfo)>("DbGetInfo");
  std::mutex mutex;
  std::condition_variable called;
  std::condition_variable answered;
  // Guarded by the mutex. A round goes from Called to Answered and, with the next one, back to
  // Called; Stopped ends the thread.
  enum { Idle, Called, Answered, Stopped } step = Idle;
  std::jthread driver([&] {
    std::unique_lock lock(mutex);
    for (;;) {
      // The predicate covers a notification that came before the wait, and wakeups without one.
      called.wait(lock, [&] { return step == Called || step == Stopped; });
      if (step == Stopped) return;
      std::uint32_t answer = 0;
      DbErrorInfo* error = nullptr;
      // Runs with the mutex locked, which holds up nobody: the caller is waiting for the answer.
      getInfo(0, 1, &answer, &error);
      step = Answered;
      answered.notify_one();
    }
  });
  // Held throughout except inside wait, so step is written under the lock.
  std::unique_lock lock(mutex);
  for (auto _ : state) {
    step = Called;
    called.notify_one();
    answered.wait(lock, [&] { return step == Answered; });
  }
  // The lock is declared after the thread and so is released first. The thread can then see
  // Stopped and return, and the jthread's destructor joins it.
  step = Stopped;
  called.notify_one();
}
BENCHMARK(handOver)->UseRealTime();

void callRouted(benchmark::State& state) {
  const Connected host(false);
  std::uint32_t answer = 0;
  for (auto _ : state) benchmark::DoNotOptimize(host.dbDll->DbGetInfo(0, 1, answer));
}
BENCHMARK(callRouted)->UseRealTime();

// ---- A million records with their value ----

constexpr std::int32_t recordCount = 1'000'000;

void readEntryPoints(benchmark::State& state) {
  const Connected host(true, 0, recordCount);
  const auto readRecord = host.find<decltype(DbReadRecord)>("DbReadRecord");
  const auto readValue = host.find<decltype(DbReadVariantColumnValue)>("DbReadVariantColumnValue");
  for (auto _ : state) {
    const DbBoolArgument isFirst{.flag = 0};
    DbErrorInfo* error = nullptr;
    // The values 0 to 999,999 add up to 499,999,500,000, too much for 32 bits.
    std::int64_t sum = 0;
    // DbRead_First goes back to the start for each pass, and a status other than DbErr_NoError
    // ends the loop.
    for (auto direction = DbRead_First; readRecord(host.rowset, direction, 0, &isFirst, &error) == DbErr_NoError;
         direction = DbRead_Next) {
      Variant value;
      readValue(host.rowset, 1, QEInt32sValue, 0, &value, &error);
      sum += value.lVal;
    }
    benchmark::DoNotOptimize(sum);
  }
  state.SetItemsProcessed(state.iterations() * recordCount);
}
BENCHMARK(readEntryPoints)->UseRealTime()->Unit(benchmark::kMillisecond);

// Spins instead of sleeping, as a sleep can't be trusted to last just a microsecond.
void work(std::chrono::nanoseconds time) {
  for (const auto end = std::chrono::steady_clock::now() + time; std::chrono::steady_clock::now() < end;) {
  }
}

// Arguments: the pool's size, and how long driver and host each work on a record. Reading ahead pays
// when both have work to do.
void readRecords(benchmark::State& state) {
  const auto poolSize = static_cast<std::uint32_t>(state.range(0));
  const std::chrono::nanoseconds workTime(state.range(1));
  const Connected host(true, poolSize, recordCount);
  // Without work to do no handler is set, so that its call doesn't count either.
  if (workTime.count() > 0) host.driver->onRead = [=](auto, auto) { work(workTime); };
  const DbDll::BoundColumn column{.binding = 1, .type = QEInt32sValue};
  for (auto _ : state) {
    std::int64_t sum = 0;
    if (poolSize == 0) {
      for (auto direction = DbRead_First; host.dbDll->DbReadRecord(host.rowset, direction, 0, false) == DbErr_NoError;
           direction = DbRead_Next) {
        Variant value;
        host.dbDll->readColumn(host.rowset, column, value);
        sum += value.lVal;
        if (workTime.count() > 0) work(workTime);
      }
    } else {
      std::unique_ptr<DbRecordPool> pool;
      // Made anew for each pass, so starting and ending the pool are part of the time.
      host.dbDll->createRecordPool(host.rowset, {column}, pool);
      for (DbRecordPool::Batch batch; batch.status == DbErr_NoError;) {
        batch = pool->next();
        // The values are added before the loop looks at the status again, so those that come along
        // with a final status count too. With one column bound, a value is a record.
        for (const Variant& value : batch.values) {
          sum += value.lVal;
          if (workTime.count() > 0) work(workTime);
        }
      }
    }
    benchmark::DoNotOptimize(sum);
  }
  state.SetItemsProcessed(state.iterations() * recordCount);
}
// Nine runs. With 1,000 ns of work on each side a million records take at least 2 s one after the
// other, but could take about 1 s where the two sides overlap.
BENCHMARK(readRecords)->ArgsProduct({{0, 30, 300}, {0, 1000, 3000}})->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
