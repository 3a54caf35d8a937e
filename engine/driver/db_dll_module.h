#pragma once

#include <tvplatform/thread.h>

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "driver/call_gate.h"
#include "driver/driver_exports.h"
#include "driverkit/records.h"

namespace tv {

// A driver's file, loaded once in the process and never unloaded.
class DbDllModule {
 public:
  // Null when the file can't be loaded.
  static std::shared_ptr<DbDllModule> load(std::u16string_view dllName, std::u16string_view searchPath);

  // While a thread has one, the driver may be called on it. The driver's hooks run for the first and the last one of
  // each thread, and never two at a time. Gone on another thread, it undoes nothing.
  class ThreadUse {
   public:
    explicit ThreadUse(DbDllModule& module);
    ~ThreadUse();
    ThreadUse(const ThreadUse&) = delete;

   private:
    DbDllModule& module_;
    const std::uint32_t thread_ = currentThreadId();
  };

  DriverExports exports;
  bool isThreadSafe = false;  // what the driver says of itself
  CallGate gate;

 private:
  void callHook(std::int32_t (*hook)());

  std::mutex hooksMutex_;
};

// Gives the module of that name in any letter case, which is loaded if need be. A file that could not
// be loaded is not tried again before RefreshDbDllModules.
DbErr GetDbDllModule(std::u16string_view dllName, std::u16string_view searchPath, std::u16string_view language,
                     std::shared_ptr<DbDllModule>& module, Owned<DbErrorInfo>* error);
DbErr RefreshDbDllModules();

// Answer DbErr_DllNotLoaded, DbErr_Busy and DbErr_Unexpected, with the text that the user is to see.
DbErr reportDllNotLoaded(std::u16string_view dllName, std::u16string_view language, Owned<DbErrorInfo>* error);
DbErr reportDllBusy(std::u16string_view language, Owned<DbErrorInfo>* error);
DbErr reportMissingRowset(std::u16string_view dllName, std::u16string_view language, Owned<DbErrorInfo>* error);

}  // namespace tv
