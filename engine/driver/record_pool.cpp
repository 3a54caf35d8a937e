#include "driver/record_pool.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "core/running_call.h"
#include "driver/status_of.h"

namespace tv {
namespace {

// How long a consumer without records waits for a whole block.
constexpr std::chrono::milliseconds blockTime{1};

}  // namespace

DbRecordPool::DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
                           std::vector<DbDll::BoundColumn> columns)
    : dbDll_(std::move(dbDll)),
      thread_(std::move(thread)),
      rowset_(rowset),
      columns_(std::move(columns)),
      size_(dbDll_->settings().recordPoolSize),
      blockSize_(std::max(size_ / 3, 1U)) {
  if (!thread_->add(*this, dbDll_.get())) abandon();
}

DbRecordPool::~DbRecordPool() { thread_->remove(*this); }

// ---- The consumer's side ----

DbRecordPool::Record& DbRecordPool::getReadRecord() {
  if (ready_.empty() || given_.size() >= blockSize_) exchangeRecords();
  if (ready_.empty()) return end_;
  given_.splice(given_.end(), ready_, ready_.begin());
  return given_.back();
}

void DbRecordPool::exchangeRecords() {
  std::unique_lock lock(mutex_);
  free_.splice(free_.end(), given_);
  if (isFull_ && free_.size() >= blockSize_) {
    isFull_ = false;
    thread_->wake(*this);
  }
  if (ready_.empty()) waitForRecords(lock);
  ready_.splice(ready_.end(), valid_);
}

void DbRecordPool::waitForRecords(std::unique_lock<std::mutex>& lock) {
  const auto mayGoOn = [this] { return valid_.size() >= awaited_ || end_.status != DbErr_NoError; };
  awaited_ = valid_.empty() ? blockSize_ : 1;
  blockIsValid_.wait_for(lock, blockTime, mayGoOn);
  const RunningCall call(dbDll_.get());
  awaited_ = 1;
  while (!mayGoOn()) {
    recordIsValid_.reset();
    lock.unlock();
    recordIsValid_.wait();
    lock.lock();
  }
  awaited_ = 0;
}

// ---- The driver's thread ----

void DbRecordPool::stop() {
  const std::lock_guard lock(mutex_);
  for (auto* records : {&given_, &ready_, &valid_}) free_.splice(free_.end(), *records);
  end_ = {.values = {}, .status = DbErr_NoMoreRecords, .error = {}};
}

void DbRecordPool::restart() {
  stop();
  direction_ = DbRead_First;
  isFirstRead_ = false;
  {
    const std::lock_guard lock(mutex_);
    end_ = {};
    isFull_ = false;
  }
  thread_->wake(*this);
}

bool DbRecordPool::readNext() noexcept {
  std::list<Record> filled;
  const DbErr taken = statusOf([&] {
    takeFree(filled);
    return DbErr_NoError;
  });
  if (taken != DbErr_NoError) endReading(taken);
  if (filled.empty()) return false;

  Record& record = filled.front();
  record.error = {};
  const DbErr status = dbDll_->DbReadRecord(rowset_, direction_, 0, isFirstRead_, &record.error);
  if (status == DbErr_NoError) {
    direction_ = DbRead_Next;
    isFirstRead_ = false;
    record.status = statusOf([&] { return readValues(record); });
    // Only the rowset has an end; a value that claims it must not cut the rowset short.
    if (record.status == DbErr_NoMoreRecords) record.status = DbErr_Unexpected;
  }
  bool isAwaited;
  {
    // In one step, so that the end is never seen without the record or failure that belongs to it.
    const std::lock_guard lock(mutex_);
    if (status == DbErr_NoError) {
      valid_.splice(valid_.end(), filled);
    } else {
      end_ = {.values = {}, .status = status, .error = std::move(record.error)};
      free_.splice(free_.end(), filled);
    }
    isAwaited = awaited_ != 0 && (status != DbErr_NoError || valid_.size() >= awaited_);
  }
  if (isAwaited) wakeConsumer();
  return status == DbErr_NoError;
}

DbErr DbRecordPool::readValues(Record& record) {
  record.values.resize(columns_.size());
  for (Variant& value : record.values) value.clear();
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    const DbErr status = dbDll_->readColumn(rowset_, columns_[i], record.values[i], &record.error);
    if (status != DbErr_NoError) return status;
  }
  return DbErr_NoError;
}

void DbRecordPool::takeFree(std::list<Record>& record) {
  const std::lock_guard lock(mutex_);
  if (end_.status != DbErr_NoError) return;
  if (free_.empty() && count_ < size_) {
    free_.emplace_back();
    ++count_;
  }
  isFull_ = free_.empty();
  if (!isFull_) record.splice(record.end(), free_, free_.begin());
}

void DbRecordPool::abandon() noexcept { endReading(DbErr_Unexpected); }

void DbRecordPool::endReading(DbErr status) {
  {
    const std::lock_guard lock(mutex_);
    if (end_.status == DbErr_NoError) end_.status = status;
  }
  wakeConsumer();
}

void DbRecordPool::wakeConsumer() {
  blockIsValid_.notify_one();
  recordIsValid_.set();
}

}  // namespace tv
