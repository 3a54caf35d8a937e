/*
 * Fills a queue of record batches on the driver's thread and empties it on the host's. The
 * constructor registers the pool as a reader; from then on the thread calls readNext until the
 * pool is full or a read ends with a status other than success. next() takes the oldest batch, and
 * wakes the reader when the stock is low or gone. The queue, the counts and the end flags are
 * shared under the mutex, while the read direction and batch size belong to the driver's thread.
 */
#include "driver/record_pool.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "core/running_call.h"
#include "core/scoped_value.h"
#include "driver/status_of.h"

namespace tv {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t largestPool = 1 << 16;

// Long enough not to count what each batch costs, and short enough to wait for. A driver that suddenly becomes slow
// ends its batch at the last limit.
constexpr auto shortBatch = 100us, longBatch = 400us, longestBatch = 2000us;

}  // namespace

DbRecordPool::DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
                           std::vector<DbDll::BoundColumn> columns)
    : dbDll_(std::move(dbDll)),
      thread_(std::move(thread)),
      rowset_(rowset),
      columns_(std::move(columns)),
      mostRecords_(std::min<std::size_t>(dbDll_->settings().recordPoolSize, largestPool)) {
  // The thread may call readNext as soon as it is woken, so this comes when all members are set.
  // If the thread has stopped already, next() must not wait for it.
  if (thread_->add(*this, dbDll_.get())) thread_->wake(*this);
  else abandon();
}

DbRecordPool::~DbRecordPool() { thread_->remove(*this); }

// ---- The host's thread ----

DbRecordPool::Batch DbRecordPool::next() {
  const RunningCall call(dbDll_.get());
  std::unique_lock lock(mutex_);
  recordCount_ -= std::exchange(handedOutCount_, 0);
  // Waking at half full spares a wake for each batch: with room for 100 records, reading resumes
  // when 50 or fewer are left.
  const bool isToRefill = !batches_.empty() && recordCount_ <= mostRecords_ / 2;
  while (batches_.empty()) {
    if (isAbandoned_) return {.status = DbErr_Unexpected};
    // In the middle of a driver's call, which calls the host back, nobody else can read.
    const bool isWithinCall = thread_->isCurrent();
    if (isWithinCall && isReading_) return {.status = DbErr_Busy};
    hasEnded_ = false;
    // Reset under the lock and before the wake, or the signal of a quick read could be lost and
    // the wait never end.
    isReady_.reset();
    lock.unlock();
    thread_->wake(*this);
    if (isWithinCall) readNext();
    else isReady_.wait();
    lock.lock();
  }
  Batch batch = std::move(batches_.front());
  batches_.pop_front();
  // With 3 columns, 12 values are 4 records. They keep their place in the pool until the next
  // call, as the host still works on them.
  handedOutCount_ = batch.values.size() / columns_.size();
  lock.unlock();
  if (isToRefill) thread_->wake(*this);
  return batch;
}

// ---- The driver's thread ----

bool DbRecordPool::readNext() noexcept {
  std::size_t count = 0;
  {
    const std::lock_guard lock(mutex_);
    if (hasEnded_ || recordCount_ == mostRecords_) return false;
    count = std::min(batchSize_, mostRecords_ - recordCount_);
  }
  const ScopedValue reading(isReading_, true);
  const auto start = std::chrono::steady_clock::now();
  std::list<Batch> read;
  const DbErr status = statusOf([&] {
    Batch& batch = read.emplace_back();
    batch.values.reserve(count * columns_.size());
    return dbDll_->readRecords(rowset_, direction_, direction_ == DbRead_First, columns_, count, batch.values,
                               &batch.error, start + longestBatch);
  });
  // Only when not even the batch could be made is there nothing to carry the status to the host.
  if (read.empty()) {
    abandon();
    return false;
  }
  direction_ = DbRead_Next;
  Batch& batch = read.back();
  batch.status = status;
  const auto time = std::chrono::steady_clock::now() - start;
  // With room for 100 records, quick batches grow from 1 to 2, 4, 8, 16 and then 25, a quarter of
  // the pool. Slow ones shrink from 25 to 13, 7, 4, 2 and 1; rounding up keeps the size from
  // reaching 0.
  if (time < shortBatch) batchSize_ = std::min(2 * batchSize_, (mostRecords_ + 3) / 4);
  if (time > longBatch) batchSize_ = (batchSize_ + 1) / 2;

  const std::lock_guard lock(mutex_);
  hasEnded_ = status != DbErr_NoError;
  recordCount_ += batch.values.size() / columns_.size();
  // Splicing moves the list node without allocating, so it can't fail in this noexcept function.
  batches_.splice(batches_.end(), read);
  isReady_.set();
  return status == DbErr_NoError;
}

void DbRecordPool::abandon() noexcept {
  const std::lock_guard lock(mutex_);
  isAbandoned_ = true;
  isReady_.set();
}

}  // namespace tv
