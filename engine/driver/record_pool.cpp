#include "driver/record_pool.h"

#include <utility>

#include "driver/status_of.h"

namespace tv {

DbRecordPool::DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
                           DbDll::ReadValues readValues)
    : dbDll_(std::move(dbDll)),
      thread_(std::move(thread)),
      rowset_(rowset),
      readValues_(std::move(readValues)),
      size_(dbDll_->settings().recordPoolSize) {
  if (!thread_->add(*this, dbDll_.get())) abandon();
}

DbRecordPool::~DbRecordPool() { thread_->remove(*this); }

DbRecordPool::Record& DbRecordPool::getReadRecord() {
  std::unique_lock lock(mutex_);
  free_.splice(free_.end(), taken_);
  if (isFull_ && free_.size() >= size_ / 3) {
    isFull_ = false;
    thread_->wake(*this);
  }
  while (valid_.empty() && end_.status == DbErr_NoError) {
    changed_.reset();
    lock.unlock();
    changed_.wait();
    lock.lock();
  }
  if (valid_.empty()) return end_;
  taken_.splice(taken_.end(), valid_, valid_.begin());
  return taken_.front();
}

void DbRecordPool::stop() {
  const std::lock_guard lock(mutex_);
  free_.splice(free_.end(), taken_);
  free_.splice(free_.end(), valid_);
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
  const DbErr taken = statusOf([&] { return takeFree(filled); });
  if (taken != DbErr_NoError) endReading(taken);
  if (filled.empty()) return false;

  Record& record = filled.front();
  record.error = {};
  const DbErr status = dbDll_->DbReadRecord(rowset_, direction_, 0, isFirstRead_, &record.error);
  if (status == DbErr_NoError) {
    direction_ = DbRead_Next;
    isFirstRead_ = false;
    for (Variant& value : record.values) value.clear();
    record.status = statusOf([&] { return readValues_(record.values, &record.error); });
    // Only the rowset has an end; a value that claims it must not cut the rowset short.
    if (record.status == DbErr_NoMoreRecords) record.status = DbErr_Unexpected;
  }
  {
    // In one step, so that the end is never seen without the record or failure that belongs to it.
    const std::lock_guard lock(mutex_);
    if (status == DbErr_NoError) {
      valid_.splice(valid_.end(), filled);
    } else {
      end_ = {.values = {}, .status = status, .error = std::move(record.error)};
      free_.splice(free_.end(), filled);
    }
  }
  changed_.set();
  return status == DbErr_NoError;
}

DbErr DbRecordPool::takeFree(std::list<Record>& record) {
  const std::lock_guard lock(mutex_);
  if (end_.status != DbErr_NoError) return DbErr_NoError;
  if (free_.empty() && count_ < size_) {
    free_.emplace_back();
    ++count_;
  }
  isFull_ = free_.empty();
  if (!isFull_) record.splice(record.end(), free_, free_.begin());
  return DbErr_NoError;
}

void DbRecordPool::abandon() noexcept { endReading(DbErr_Unexpected); }

void DbRecordPool::endReading(DbErr status) {
  {
    const std::lock_guard lock(mutex_);
    if (end_.status == DbErr_NoError) end_.status = status;
  }
  changed_.set();
}

}  // namespace tv
