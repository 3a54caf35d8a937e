#pragma once

#include <tvplatform/thread.h>
#include <tvplatform/values.h>

#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "driver/db_dll.h"
#include "driver/driver_thread.h"

namespace tv {

// Reads a rowset's records ahead, first to last, on the driver's thread, while the host works on
// earlier ones. There are never more records than the pool's size.
//
// Waking a thread costs more than reading many a record, so that records change hands in blocks: the
// consumer takes all that are ready and gives back a third of the pool at once.
class DbRecordPool final : private DriverThread::Reader {
 public:
  struct Record {
    std::vector<Variant> values;  // in the order of the columns
    DbErr status = DbErr_NoError;
    Owned<DbErrorInfo> error;  // the driver's texts
  };

  DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
               std::vector<DbDll::BoundColumn> columns);
  ~DbRecordPool() override;

  // Waits for the next record, which stays valid until the next call; its values may be moved out. The
  // status is DbErr_NoMoreRecords after the last one. When the driver failed to read on, that failure
  // comes after the records before it, and again at every later call. When only the values of a record
  // can't be read, the next call goes on with the record behind it.
  Record& getReadRecord();

  // Both run on the driver's thread, while the consumer waits.
  void stop();
  void restart();

 private:
  bool readNext() noexcept override;
  void abandon() noexcept override;

  // Gives back what the host has seen, and takes what is ready, or waits for it.
  void exchangeRecords();
  void waitForRecords(std::unique_lock<std::mutex>& lock);
  // Leaves the list empty when there is none, or nothing more to read.
  void takeFree(std::list<Record>& record);
  DbErr readValues(Record& record);
  void endReading(DbErr status);
  void wakeConsumer();

  const std::shared_ptr<DbDll> dbDll_;
  const std::shared_ptr<DriverThread> thread_;
  const DbHandle rowset_;
  const std::vector<DbDll::BoundColumn> columns_;
  const std::uint32_t size_;
  const std::uint32_t blockSize_;

  // Of the consumer alone.
  std::list<Record> ready_;
  std::list<Record> given_;  // to the host, who may still use the last one

  // Of the driver's thread alone.
  std::uint32_t direction_ = DbRead_First;
  bool isFirstRead_ = true;

  std::mutex mutex_;  // guards what follows
  std::list<Record> free_;
  std::list<Record> valid_;
  std::uint32_t count_ = 0;  // of all records
  Record end_;               // why reading has ended; no error while it goes on
  bool isFull_ = false;      // the thread waits for free records
  std::size_t awaited_ = 0;  // the consumer waits for as many valid records
  std::condition_variable blockIsValid_;
  Event recordIsValid_;
};

}  // namespace tv
