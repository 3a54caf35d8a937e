#include "driver/db_dll.h"

#include <tvplatform/files.h>
#include <tvplatform/process_wide.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <map>
#include <utility>

#include "core/logging.h"
#include "core/running_call.h"
#include "driver/driver_thread_pool.h"
#include "driver/status_of.h"

namespace tv {
namespace {

// Drivers that are costly to start stay in use from their first start to the end of the last session.
constexpr std::u16string_view keptDrivers[] = {u"tvdb_javabeans.dll", u"tvdb_jdbc.dll", u"tvdb_xml.dll"};

struct KeptDrivers {
  std::mutex mutex;
  std::map<std::u16string, std::shared_ptr<DbDll>, LessNoCase> byName;
};

}  // namespace

DbDll::~DbDll() {
  if (!isReady_) return;
  DbTerminate();
  UninitPerThread();
}

bool DbDll::needsDriverThread() const {
  if (isThreadSafe_ && !useRecordPooling()) return false;
  return thread_ && !thread_->isCurrent();
}

DbErr DbDll::ensureInitialized(Owned<DbErrorInfo>* error) {
  if (isReady_) return DbErr_NoError;
  const std::lock_guard lock(setupMutex_);
  if (isReady_) return DbErr_NoError;
  if (RunningCall::isWithin(this)) return reportDllBusy(settings_.language, error);
  if (std::exchange(wasInitialized_, true)) return reportDllNotLoaded(settings_.dllName, settings_.language, error);

  const RunningCall start(this);
  const DbErr status = statusOf([&] { return initialize(error); });
  if (status != DbErr_NoError) {
    module_ = nullptr;
    thread_ = nullptr;
    return status;
  }
  isReady_ = true;
  return statusOf([&] { return keepDriverInUse(); });
}

void DbDll::invalidate() {
  const std::lock_guard lock(setupMutex_);
  wasInitialized_ = isReady_;
}

DbErr DbDll::initialize(Owned<DbErrorInfo>* error) {
  const DbErr loaded = GetDbDllModule(settings_.dllName, settings_.searchPath, settings_.language, module_, error);
  if (loaded != DbErr_NoError) return loaded;

  auto& threads = DriverThreadPool::instance();
  isThreadSafe_ = !settings_.threadSafeMode || module_->isThreadSafe;
  if (!isThreadSafe_) {
    thread_ = threads.getThread(settings_.dllName);
  } else if (useRecordPooling()) {
    thread_ = threads.makeOwnThread();
  }

  InitPerThread();
  const DbErr started = DbInitialize(error);
  if (started == DbErr_NoError || started == DbErr_NotImplemented) return DbErr_NoError;
  UninitPerThread();
  return started == DbErr_StillExecuting ? DbErr_Unexpected : started;  // a start can't go on later
}

DbErr DbDll::keepDriverInUse() const {
  const auto isThis = [this](std::u16string_view name) { return equalNoCase(name, settings_.dllName); };
  if (std::ranges::none_of(keptDrivers, isThis)) return DbErr_NoError;
  const auto keeper = std::make_shared<DbDll>(settings_);
  {
    auto& kept = processWide<KeptDrivers>();
    const std::lock_guard lock(kept.mutex);
    if (!kept.byName.emplace(settings_.dllName, keeper).second) return DbErr_NoError;
  }
  keeper->ensureInitialized();
  return DbErr_NoError;
}

void DbDll::decideThreadSafety(const DbLogonInfo& logon, const std::u16string& currentDirectory) {
  if (!settings_.threadSafeMode || useRecordPooling()) return;
  const std::lock_guard lock(setupMutex_);
  if (thread_ && thread_->isCurrent()) return;
  const bool isThreadSafe = DbCanMakeThreadSafeConnection(logon, currentDirectory).value_or(isThreadSafe_);
  if (isThreadSafe == isThreadSafe_) return;
  // First, since it can fail.
  if (!isThreadSafe && !thread_) thread_ = DriverThreadPool::instance().getThread(settings_.dllName);
  UninitPerThread();
  isThreadSafe_ = isThreadSafe;
  InitPerThread();
}

DbErr InitDbThreadPool() {
  DriverThreadPool::instance().start();
  return DbErr_NoError;
}

bool StopKeptDrivers() {
  auto& kept = processWide<KeptDrivers>();
  std::map<std::u16string, std::shared_ptr<DbDll>, LessNoCase> drivers;  // they stop after the lock's release
  const std::lock_guard lock(kept.mutex);
  drivers.swap(kept.byName);
  return !drivers.empty();
}

DbErr TermDbThreadPool() {
  StopKeptDrivers();  // before their threads
  DriverThreadPool::instance().stop();
  return DbErr_NoError;
}

bool IsSameDllFile(const DbDll& dbDll, std::u16string_view path) {
  return equalNoCase(splitPath(dbDll.settings().dllName).name, splitPath(path).name);
}

}  // namespace tv
