#pragma once

#include <tvplatform/thread.h>
#include <tvplatform/values.h>

#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "driver/db_dll.h"
#include "driver/driver_thread.h"

namespace tv {

// Reads a rowset's records, first to last, ahead on the driver's thread while the host works on earlier ones. They come
// in batches, each of which is read in a moment: only these are handed over and waited for.
//
// There are never more records than "Record Pool Size" says, including the batch that the host is working on.
class DbRecordPool final : private DriverThread::Reader {
 public:
  struct Batch {
    std::vector<Variant> values = {};  // of one record after the other, in the order of the columns
    DbErr status = DbErr_NoError;      // of the read behind these records
    Owned<DbErrorInfo> error = {};     // the driver's texts
  };

  DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
               std::vector<DbDll::BoundColumn> columns);
  ~DbRecordPool() override;

  // Waits for the next records, which take the place of those given before. After a failure the next call goes on
  // behind it.
  Batch next();

 private:
  bool readNext() noexcept override;
  void abandon() noexcept override;

  const std::shared_ptr<DbDll> dbDll_;
  const std::shared_ptr<DriverThread> thread_;
  const DbHandle rowset_;
  const std::vector<DbDll::BoundColumn> columns_;
  const std::size_t mostRecords_;

  // Of the driver's thread.
  DbReadDirection direction_ = DbRead_First;
  std::size_t batchSize_ = 1;  // the first record doesn't wait for others
  bool isReading_ = false;

  std::mutex mutex_;  // guards what follows
  std::list<Batch> batches_;
  std::size_t handedOutCount_ = 0;  // of the records that next() gave last
  std::size_t recordCount_ = 0;     // of those, and of the ones in batches_
  bool hasEnded_ = false;           // by a failure or the last record; only who wants more has the driver go on
  bool isAbandoned_ = false;
  Event isReady_;  // a batch, or the end of the thread
};

}  // namespace tv
