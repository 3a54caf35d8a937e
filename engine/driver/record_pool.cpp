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
      ring_(ringSize(dbDll_->settings().recordPoolSize, columns_)) {
  if (!thread_->add(*this, dbDll_.get())) abandon();
}

DbRecordPool::~DbRecordPool() { thread_->remove(*this); }

// ---- The consumer's side ----

DbRecordPool::Record& DbRecordPool::getReadRecord() {
  if (taken_ - givenBack_.load(std::memory_order_relaxed) >= (ring_.size() + 2) / 3) giveBack();
  if (taken_ == ready_ && !hasRecord()) {
    giveBack();
    waitForRecord();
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

void DbRecordPool::waitForRecord() {
  // The first record is wanted at once.
  if (taken_ != 0 && !hasEnded_) std::this_thread::sleep_for(gatheringTime);
  const RunningCall call(dbDll_.get());
  while (true) {
    recordIsValid_.reset();
    isAwaited_ = true;
    const bool hasEnded = hasEnded_;  // first, since the last records come before the end
    if (hasRecord() || hasEnded) break;
    recordIsValid_.wait();
  }
  isAwaited_ = false;
}

// ---- The driver's thread ----

void DbRecordPool::stop() {
  taken_ = ready_ = written_ = givenBack_ = 0;
  end_ = {.values = {}, .status = DbErr_NoMoreRecords, .error = {}};
  hasEnded_ = true;
}

void DbRecordPool::restart() {
  stop();
  direction_ = DbRead_First;
  isFirstRead_ = false;
  end_ = {};
  hasEnded_ = isFull_ = false;
  thread_->wake(*this);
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
  record.error = {};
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
