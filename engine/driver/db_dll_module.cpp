/*
 * Loads driver files and keeps the result of each load in one process-wide map, so that callers
 * who name the same file share a module. GetDbDllModule looks a name up and has DbDllModule::load
 * make the entry if there is none; RefreshDbDllModules drops the failed ones. ThreadUse counts the
 * uses of a module on each thread and runs the driver's hooks around them. The report functions
 * turn a failure into a status and a text in the requested language.
 */
#include "driver/db_dll_module.h"

#include <tvplatform/module.h>
#include <tvplatform/process_wide.h>
#include <tvplatform/text.h>

#include <array>
#include <map>
#include <unordered_map>

#include "core/logging.h"
#include "core/messages.h"
#include "core/texts.h"
#include "driver/search_path.h"
#include "driver/status_of.h"

namespace tv {
namespace {

struct Modules {
  std::mutex mutex;  // held while a module is loaded, so that no file is loaded twice
  std::map<std::u16string, std::shared_ptr<DbDllModule>, LessNoCase> byName;  // null for a failed load
};

// Whether this thread's counts are gone. What hosts keep in static variables is destroyed after them.
thread_local bool threadEnds = false;

// How often each module is in use on this thread, which takes the counts along when it ends.
struct ThreadUses {
  std::unordered_map<const DbDllModule*, int> counts;
  ~ThreadUses() { threadEnds = true; }
};
thread_local ThreadUses threadUses;

DbErr answer(DbErr status, std::u16string_view text, Owned<DbErrorInfo>* error) {
  if (!error) return status;
  *error = {};
  (*error)->status = status;
  setText((*error)->message, text);
  return status;
}

}  // namespace

std::shared_ptr<DbDllModule> DbDllModule::load(std::u16string_view dllName, std::u16string_view searchPath) {
  const ModuleHandle handle = LoadLibraryOnSearchPath(dllName, searchPath);
  if (!handle) return nullptr;
  auto module = std::make_shared<DbDllModule>();
  DriverExports& exports = module->exports;
// For DbLogonServer this looks up the export of exactly that name and casts it to the type of the
// member DbLogonServer.
#define TV_FIND(name) exports.name = reinterpret_cast<decltype(exports.name)>(findExport(handle, #name));
  // Must come before the next question to the driver, which goes through a pointer filled here. A
  // driver without IsThreadSafe counts as not thread-safe.
  TV_DRIVER_EXPORTS(TV_FIND)
#undef TV_FIND
  module->isThreadSafe = exports.IsThreadSafe && exports.IsThreadSafe();
  return module;
}

DbDllModule::ThreadUse::ThreadUse(DbDllModule& module) : module_(module) {
  // threadEnds is tested first, as the map can't be touched once it is destroyed. A first use
  // takes the count from 0 to 1 and runs the hook; a nested one takes it to 2 and doesn't.
  if (threadEnds || threadUses.counts[&module_]++ > 0) return;
  module_.callHook(module_.exports.InitPerThread);
}

DbDllModule::ThreadUse::~ThreadUse() {
  // The count belongs to the thread that made the object, so another thread must not lower its
  // own. From 2 to 1 nothing happens; from 1 to 0 the entry goes and the hook runs.
  if (thread_ != currentThreadId() || threadEnds || --threadUses.counts[&module_] > 0) return;
  threadUses.counts.erase(&module_);
  module_.callHook(module_.exports.UninitPerThread);
}

// Without it, or when it fails, the driver is called all the same.
void DbDllModule::callHook(std::int32_t (*hook)()) {
  if (!hook) return;
  const std::lock_guard lock(hooksMutex_);
  statusOf([&] {
    [[maybe_unused]] const bool isDone = hook();
    TV_ASSERT(isDone);
    return DbErr_NoError;
  });
}

DbErr GetDbDllModule(std::u16string_view dllName, std::u16string_view searchPath, std::u16string_view language,
                     std::shared_ptr<DbDllModule>& module, Owned<DbErrorInfo>* error) {
  auto& modules = processWide<Modules>();
  const std::lock_guard lock(modules.mutex);
  auto found = modules.byName.find(dllName);
  if (found == modules.byName.end()) {
    // A null result is stored as well. Once there is an entry, the search path of later calls has
    // no effect.
    found = modules.byName.emplace(dllName, DbDllModule::load(dllName, searchPath)).first;
  }
  module = found->second;
  return module ? DbErr_NoError : reportDllNotLoaded(dllName, language, error);
}

DbErr RefreshDbDllModules() {
  auto& modules = processWide<Modules>();
  const std::lock_guard lock(modules.mutex);
  // Loaded modules stay, so pointers already given out and later lookups keep meaning the same
  // module.
  std::erase_if(modules.byName, [](const auto& module) { return !module.second; });
  return DbErr_NoError;
}

DbErr reportDllNotLoaded(std::u16string_view dllName, std::u16string_view language, Owned<DbErrorInfo>* error) {
  std::u16string text = loadMessage(message::databaseDllNotLoaded, language);
  SubstituteMessageArguments(text, std::array{std::u16string(dllName)});
  return answer(DbErr_DllNotLoaded, text, error);
}

DbErr reportDllBusy(std::u16string_view language, Owned<DbErrorInfo>* error) {
  return answer(DbErr_Busy, loadMessage(message::objectIsBusy, language), error);
}

DbErr reportMissingRowset(std::u16string_view dllName, std::u16string_view language, Owned<DbErrorInfo>* error) {
  std::u16string text = loadMessage(message::driverGaveNoRowset, language);
  SubstituteMessageArguments(text, std::array{std::u16string(dllName)});
  return answer(DbErr_Unexpected, text, error);
}

}  // namespace tv
