#include "driver/record_pool.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "core/running_call.h"
#include "driver/status_of.h"

namespace tv {
namespace {

// Fewer records than are read while a thread awakes don't help. Where they are small, there are always enough.
constexpr std::size_t fewestValues = 4096;
constexpr std::size_t mostRecords = 1 << 16;
constexpr std::chrono::microseconds gatheringTime{20};

// What reading ahead costs the driver's thread; the host pays half as much.
constexpr std::chrono::nanoseconds handingOverRecord{300}, handingOverValue{150};
constexpr std::chrono::microseconds leastGain{300};
constexpr std::uint64_t recordsPerChoice = 1000;
constexpr std::chrono::microseconds longestWork{100};  // of a host on one record; the rest was a pause

std::size_t ringSize(std::size_t poolSize, const std::vector<DbDll::BoundColumn>& columns) {
  const bool mayBeLong = std::ranges::any_of(
      columns, [](const auto& column) { return column.type == QEMemoValue || column.type == QEBlobValue; });
  const std::size_t fewest = mayBeLong ? 1 : fewestValues / std::max<std::size_t>(columns.size(), 1);
  return std::clamp(poolSize, std::max<std::size_t>(fewest, 1), mostRecords);
}

}  // namespace

DbRecordPool::DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
                           std::vector<DbDll::BoundColumn> columns)
    : dbDll_(std::move(dbDll)),
      thread_(std::move(thread)),
      rowset_(rowset),
      columns_(std::move(columns)),
      ring_(ringSize(dbDll_->settings().recordPoolSize, columns_)),
      hostThread_(dbDll_->useOnThisThread()) {
  if (!thread_->add(*this, dbDll_.get())) abandon();
  if (readsAhead_) thread_->wake(*this);
}

DbRecordPool::~DbRecordPool() { thread_->remove(*this); }

// ---- The consumer's side ----

DbRecordPool::Record& DbRecordPool::getReadRecord() {
  if (taken_ - givenBack_.load(std::memory_order_relaxed) >= (ring_.size() + 2) / 3) giveBack();
  if (taken_ == ready_ && !hasRecord()) {
    giveBack();
    getRecord();
    if (taken_ == ready_) return end_;
  }
  return ring_[taken_++ % ring_.size()];
}

bool DbRecordPool::hasRecord() {
  ready_ = written_;
  return taken_ != ready_;
}

void DbRecordPool::giveBack() {
  givenBack_ = taken_;
  if (isFull_ && isFull_.exchange(false)) thread_->wake(*this);
}

void DbRecordPool::getRecord() {
  const RunningCall call(dbDll_.get());
  const bool isMeasured = hostThread_ && taken_ != 0;  // before the first record the driver may run the whole query
  const auto start = Clock::now();
  if (isMeasured) {
    const Clock::duration work = start - work_.measured;
    work_.ofHost += readsAhead_ ? work : std::min<Clock::duration>(work, longestWork);
    chooseReader();
  }
  if (readsAhead_ || !readHere()) waitForRecord();
  work_.measured = Clock::now();
  if (isMeasured) work_.ofDriver += work_.measured - start;
}

// Reading ahead hides the lesser of both works. While it does so, the host's decides alone: it waits only for what is
// left of the driver's.
void DbRecordPool::chooseReader() {
  const std::uint64_t count = taken_ - work_.first;
  const auto cost = static_cast<std::int64_t>(count) *
                    (handingOverRecord + static_cast<std::int64_t>(columns_.size()) * handingOverValue);
  if (!readsAhead_ && std::min(work_.ofHost, 2 * work_.ofDriver) > cost + leastGain) return readAhead(true);
  if (count < recordsPerChoice) return;
  if (readsAhead_ && work_.ofHost < cost * 2 / 3) return readAhead(false);
  work_ = {.first = taken_};
}

void DbRecordPool::readAhead(bool reads) {
  work_ = {.first = taken_};
  readsAhead_ = reads;
  if (reads) return thread_->wake(*this);
  thread_->run(dbDll_.get(), [this] {
    thread_->rest(*this);
    isFull_ = false;
  });
}

// Not while the driver's thread reads for another rowset of the connection: then it can do so for this one, too.
bool DbRecordPool::readHere() {
  if (hasRecord() || hasEnded_) return true;
  if (hostThread_->isCurrent()) {
    if (const DriverThread::Visit visit(*thread_, dbDll_.get()); visit) {
      readNext();
      hasRecord();
      return true;
    }
  }
  readAhead(true);
  return false;
}

void DbRecordPool::waitForRecord() {
  // The first record is wanted at once.
  if (taken_ != 0 && !hasEnded_) std::this_thread::sleep_for(gatheringTime);
  while (true) {
    recordIsValid_.reset();
    isAwaited_ = true;
    const bool hasEnded = hasEnded_;  // first, since the last records come before the end
    if (hasRecord() || hasEnded) break;
    recordIsValid_.wait();
  }
  isAwaited_ = false;
}

// ---- The driver's thread, or the host's in its place ----

void DbRecordPool::stop() {
  taken_ = ready_ = written_ = givenBack_ = 0;
  work_ = {};
  end_ = {.values = {}, .status = DbErr_NoMoreRecords, .error = {}};
  hasEnded_ = true;
}

void DbRecordPool::restart() {
  stop();
  direction_ = DbRead_First;
  isFirstRead_ = false;
  end_ = {};
  hasEnded_ = isFull_ = false;
  if (readsAhead_) thread_->wake(*this);
}

bool DbRecordPool::readNext() noexcept {
  if (hasEnded_) return false;
  const std::uint64_t number = written_.load(std::memory_order_relaxed);
  if (number - givenBack_ == ring_.size()) {
    isFull_ = true;
    // The consumer may have made room before it could see this.
    return number - givenBack_ != ring_.size();
  }

  Record& record = ring_[number % ring_.size()];
  if (record.status != DbErr_NoError) record.error = {};
  const DbErr status = dbDll_->DbReadRecord(rowset_, direction_, 0, isFirstRead_, &record.error);
  if (status != DbErr_NoError) {
    endReading(status, std::move(record.error));
    return false;
  }
  direction_ = DbRead_Next;
  isFirstRead_ = false;
  record.status = statusOf([&] { return readValues(record); });
  // Only the rowset has an end; a value that claims it must not cut the rowset short.
  if (record.status == DbErr_NoMoreRecords) record.status = DbErr_Unexpected;
  written_ = number + 1;
  wakeConsumer();
  return true;
}

DbErr DbRecordPool::readValues(Record& record) {
  record.values.resize(columns_.size());
  places_.clear();
  for (Variant& value : record.values) {
    value.clear();
    places_.push_back(&value);
  }
  std::size_t count = 0;
  return dbDll_->readValues(rowset_, columns_, places_, count, &record.error);
}

void DbRecordPool::abandon() noexcept {
  if (!hasEnded_) endReading(DbErr_Unexpected);
}

void DbRecordPool::endReading(DbErr status, Owned<DbErrorInfo> error) {
  end_ = {.values = {}, .status = status, .error = std::move(error)};
  hasEnded_ = true;
  wakeConsumer();
}

void DbRecordPool::wakeConsumer() {
  if (isAwaited_ && isAwaited_.exchange(false)) recordIsValid_.set();
}

}  // namespace tv
