#include "driver/record_pool.h"

#include <algorithm>
#include <utility>

#include "core/running_call.h"
#include "core/scoped_value.h"
#include "driver/status_of.h"

namespace tv {
namespace {

using namespace std::chrono_literals;

// Fewer records than are read while a thread awakes don't help. Where they are small, there are always enough.
constexpr std::size_t fewestValues = 4096;
constexpr std::size_t mostRecords = 1 << 16;

// Long enough not to count what each batch costs, and short enough to wait for.
constexpr auto shortBatch = 100us, longBatch = 400us;

// What reading ahead costs the driver's thread; the host pays half as much.
constexpr auto handingOverBatch = 10us;
constexpr auto handingOverValue = 150ns;
constexpr auto timeForChoice = 2ms;

std::size_t poolSize(std::size_t wanted, const std::vector<DbDll::BoundColumn>& columns) {
  const bool mayBeLong = std::ranges::any_of(
      columns, [](const auto& column) { return column.type == QEMemoValue || column.type == QEBlobValue; });
  const std::size_t fewest = mayBeLong ? 1 : fewestValues / columns.size();
  return std::clamp(wanted, std::max<std::size_t>(fewest, 1), mostRecords);
}

}  // namespace

DbRecordPool::DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
                           std::vector<DbDll::BoundColumn> columns)
    : dbDll_(std::move(dbDll)),
      thread_(std::move(thread)),
      rowset_(rowset),
      columns_(std::move(columns)),
      mostRecords_(poolSize(dbDll_->settings().recordPoolSize, columns_)),
      hostThread_(dbDll_->useOnThisThread()) {
  if (!thread_->add(*this, dbDll_.get())) abandon();
  if (readsAhead_) thread_->wake(*this);
}

DbRecordPool::~DbRecordPool() { thread_->remove(*this); }

// ---- The host's thread ----

DbRecordPool::Batch DbRecordPool::next() {
  const RunningCall call(dbDll_.get());
  work_.ofHost += Clock::now() - handedOut_;
  chooseReader();
  Batch batch = take();
  work_.ofDriver += batch.time;
  work_.ofHandingOver += handingOverBatch + batch.values.size() * handingOverValue;
  handedOut_ = Clock::now();
  return batch;
}

// Reading ahead hides the lesser of both works.
void DbRecordPool::chooseReader() {
  if (!hostThread_ || work_.ofHost + work_.ofDriver < timeForChoice) return;
  const std::lock_guard lock(mutex_);
  readsAhead_ = std::min(work_.ofHost, 2 * work_.ofDriver) > work_.ofHandingOver;
  work_ = {};
}

DbRecordPool::Batch DbRecordPool::take() {
  std::unique_lock lock(mutex_);
  while (batches_.empty()) {
    if (isAbandoned_) return {.status = DbErr_Unexpected};
    hasEnded_ = false;
    isReady_.reset();
    // In the middle of a driver's call, which calls the host back, nobody else can read.
    const bool isWithinCall = thread_->isCurrent();
    if (isWithinCall && isReading_) return {.status = DbErr_Busy};
    const bool triesHere = !readsAhead_ || isWithinCall;
    lock.unlock();
    if (!triesHere || !readHere()) {
      thread_->wake(*this);
      isReady_.wait();
    }
    lock.lock();
  }
  Batch batch = std::move(batches_.front());
  batches_.pop_front();
  recordCount_ -= batch.values.size() / columns_.size();
  const bool isToGoOn = readsAhead_ && batch.status == DbErr_NoError && recordCount_ <= mostRecords_ / 2;
  lock.unlock();
  if (isToGoOn) thread_->wake(*this);
  return batch;
}

// Not while the driver's thread works for others on the connection: then it can do so for this rowset, too.
bool DbRecordPool::readHere() {
  if (thread_->isCurrent()) {
    readNext();
    return true;
  }
  if (!hostThread_->isCurrent()) return false;
  const DriverThread::Visit visit(*thread_, dbDll_.get());
  if (visit) readNext();
  return static_cast<bool>(visit);
}

// ---- The driver's thread, or the host's in its place ----

bool DbRecordPool::readNext() noexcept {
  std::size_t count = 0;
  {
    const std::lock_guard lock(mutex_);
    if (hasEnded_ || recordCount_ == mostRecords_) return false;
    count = std::min(batchSize_, mostRecords_ - recordCount_);
  }
  const ScopedValue reading(isReading_, true);
  const auto start = Clock::now();
  std::list<Batch> read;
  const DbErr status = statusOf([&] {
    Batch& batch = read.emplace_back();
    batch.values.reserve(count * columns_.size());
    return dbDll_->readRecords(rowset_, direction_, direction_ == DbRead_First, columns_, count, batch.values,
                               &batch.error);
  });
  if (read.empty()) {
    abandon();
    return false;
  }
  direction_ = DbRead_Next;
  Batch& batch = read.back();
  batch.status = status;
  batch.time = Clock::now() - start;
  if (batch.time < shortBatch) batchSize_ = std::min(2 * batchSize_, (mostRecords_ + 3) / 4);
  if (batch.time > longBatch) batchSize_ = (batchSize_ + 1) / 2;

  const std::lock_guard lock(mutex_);
  hasEnded_ = status != DbErr_NoError;
  recordCount_ += batch.values.size() / columns_.size();
  batches_.splice(batches_.end(), read);
  isReady_.set();
  return readsAhead_ && status == DbErr_NoError;
}

void DbRecordPool::abandon() noexcept {
  const std::lock_guard lock(mutex_);
  isAbandoned_ = true;
  isReady_.set();
}

}  // namespace tv
