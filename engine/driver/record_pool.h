#pragma once

#include <tvplatform/thread.h>
#include <tvplatform/values.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <vector>

#include "driver/db_dll.h"
#include "driver/driver_thread.h"

namespace tv {

// Reads a rowset's records, first to last, ahead on the driver's thread while the host works on earlier ones. The
// records lie in a ring that neither side locks.
//
// Records that change threads cost more than others. So the host's thread reads each record itself as long as nothing
// is gained by reading ahead, if the driver may be called there: while the host does little between two records, or
// the driver is quick.
//
// Waking a thread costs more than reading many a record. So the driver's thread sleeps until there is room for a
// third of the ring, and a host without records lets some gather before it asks to be woken.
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
  using Clock = std::chrono::steady_clock;
  // Since it was last decided who reads.
  struct Work {
    std::uint64_t first = 0;  // record
    Clock::duration ofHost{};
    Clock::duration ofDriver{};  // that the host waited for
    Clock::time_point measured{};
  };

  bool readNext() noexcept override;
  void abandon() noexcept override;

  bool hasRecord();
  void giveBack();
  void getRecord();
  void chooseReader();
  void readAhead(bool reads);
  bool readHere();
  void waitForRecord();
  DbErr readValues(Record& record);
  void endReading(DbErr status, Owned<DbErrorInfo> error = {});
  void wakeConsumer();

  const std::shared_ptr<DbDll> dbDll_;
  const std::shared_ptr<DriverThread> thread_;
  const DbHandle rowset_;
  const std::vector<DbDll::BoundColumn> columns_;
  std::vector<Record> ring_;  // the record with number n is at n % size

  // Of the driver's thread alone.
  std::uint32_t direction_ = DbRead_First;
  bool isFirstRead_ = true;
  std::vector<Variant*> places_;  // of the values that are being read
  Record end_;                    // why reading has ended, for the consumer once hasEnded_ is set

  // Of the consumer alone.
  std::uint64_t taken_ = 0;                                   // records, the one that the host still uses included
  std::uint64_t ready_ = 0;                                   // as many as were written when last asked
  const std::unique_ptr<DbDllModule::ThreadUse> hostThread_;  // where the driver may be called, too
  bool readsAhead_ = !hostThread_;
  Work work_;

  // Of both, who count on from here; each pair is written by one side.
  alignas(64) std::atomic<std::uint64_t> written_ = 0;
  std::atomic<bool> hasEnded_ = false;
  std::atomic<bool> isFull_ = false;  // the driver's thread waits for room
  alignas(64) std::atomic<std::uint64_t> givenBack_ = 0;
  std::atomic<bool> isAwaited_ = false;  // the consumer waits for a record
  Event recordIsValid_;
};

}  // namespace tv
