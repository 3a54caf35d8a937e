#pragma once

#include <tvplatform/thread.h>
#include <tvplatform/values.h>

#include <chrono>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "driver/db_dll.h"
#include "driver/driver_thread.h"

namespace tv {

// Reads a rowset's records, first to last, ahead on the driver's thread while the host works on earlier ones. They come
// in batches, each of which is read in a moment: only these are handed over, timed and waited for.
//
// Values that change threads cost more than others. So the host's thread reads the batches itself, if the driver may be
// called there, until reading ahead is seen to gain more than that: when both the host and the driver take their time.
class DbRecordPool final : private DriverThread::Reader {
 public:
  struct Batch {
    std::vector<Variant> values = {};               // of one record after the other, in the order of the columns
    DbErr status = DbErr_NoError;                   // of the read behind these records
    Owned<DbErrorInfo> error = {};                  // the driver's texts
    std::chrono::steady_clock::duration time = {};  // that the driver took
  };

  DbRecordPool(std::shared_ptr<DbDll> dbDll, std::shared_ptr<DriverThread> thread, DbHandle rowset,
               std::vector<DbDll::BoundColumn> columns);
  ~DbRecordPool() override;

  // Waits for the next records. After a failure the next call goes on behind it.
  Batch next();

 private:
  using Clock = std::chrono::steady_clock;
  // Since it was last decided who reads.
  struct Work {
    Clock::duration ofHost{};
    Clock::duration ofDriver{};
    Clock::duration ofHandingOver{};  // if all is read ahead
  };

  bool readNext() noexcept override;
  void abandon() noexcept override;

  void chooseReader();
  bool readHere();
  Batch take();

  const std::shared_ptr<DbDll> dbDll_;
  const std::shared_ptr<DriverThread> thread_;
  const DbHandle rowset_;
  const std::vector<DbDll::BoundColumn> columns_;
  const std::size_t mostRecords_;

  // Of whoever reads.
  DbReadDirection direction_ = DbRead_First;
  std::size_t batchSize_ = 1;  // the first record doesn't wait for others
  bool isReading_ = false;

  // Of the host's thread.
  const std::unique_ptr<DbDllModule::ThreadUse> hostThread_;  // where the driver may be called, too
  Work work_;
  Clock::time_point handedOut_ = Clock::now();

  std::mutex mutex_;  // guards what follows
  std::list<Batch> batches_;
  std::size_t recordCount_ = 0;  // in these
  bool hasEnded_ = false;        // by a failure or the last record; only who wants more has the driver go on
  bool readsAhead_ = !hostThread_;
  bool isAbandoned_ = false;
  Event isReady_;  // a batch, or the end of the thread
};

}  // namespace tv
