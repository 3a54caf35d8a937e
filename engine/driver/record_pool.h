#pragma once

#include <tvplatform/thread.h>
#include <tvplatform/values.h>

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "driver/db_dll.h"
#include "driver/driver_thread.h"

namespace tv {

// Reads a rowset's records ahead, first to last, on the driver's thread, while the host works on
// earlier ones. A record is free, being filled, valid or in the hands of the consumer; there are never
// more than the pool's size.
class DbRecordPool final : private DriverThread::Reader {
 public:
  struct Record {
    std::vector<Variant> values;
    DbErr status = DbErr_NoError;
    Owned<DbErrorInfo> error;  // the driver's texts
  };

  DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
               DbDll::ReadValues readValues);
  ~DbRecordPool() override;

  // Waits for the next record, which stays valid until the next call; its values may be moved out. The
  // status is DbErr_NoMoreRecords after the last one. When the driver failed to read on, that failure
  // comes after the records before it, and again at every later call. When only the values of a record
  // can't be read, the next call goes on with the record behind it.
  Record& getReadRecord();

  // Both run on the driver's thread.
  void stop();
  void restart();

 private:
  bool readNext() noexcept override;
  void abandon() noexcept override;

  // Leaves the list empty when there is none, or nothing more to read.
  DbErr takeFree(std::list<Record>& record);
  void endReading(DbErr status);

  const std::shared_ptr<DbDll> dbDll_;
  const std::shared_ptr<DriverThread> thread_;
  const DbHandle rowset_;
  const DbDll::ReadValues readValues_;
  const std::uint32_t size_;

  // Of the driver's thread alone.
  std::uint32_t direction_ = DbRead_First;
  bool isFirstRead_ = true;

  std::mutex mutex_;  // guards what follows
  std::list<Record> free_;
  std::list<Record> valid_;
  std::list<Record> taken_;  // the consumer's, one at most
  std::uint32_t count_ = 0;  // of all records
  Record end_;               // why reading has ended; no error while it goes on
  bool isFull_ = false;      // the thread waits for free records
  Event changed_;            // there is a record, or the end
};

}  // namespace tv
