#include "core/logging.h"

#include <tvplatform/module.h>
#include <tvplatform/registry.h>

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <string>

namespace tv {
namespace {

constexpr std::int32_t highestLevel = 20;
constexpr std::size_t longestPath = 259;

// What the logging module exports.
using InitializeLogger = void(bool* assertionsEnabled, std::int32_t level, std::int64_t option);
using AssertToLogfile = void(const char* file, std::int32_t line, const char* condition);
using RuntimeInfoToLogfile = void(const char* file, std::int32_t line, const char16_t* text, std::int32_t level);
using GetLoggingLevel = std::int32_t();

struct Logger {
  ModuleHandle module = nullptr;
  AssertToLogfile* assertToLogfile = nullptr;
  RuntimeInfoToLogfile* runtimeInfoToLogfile = nullptr;
  GetLoggingLevel* getLoggingLevel = nullptr;
};

// Held shared through every call into the module, so that it isn't unloaded under a caller.
std::shared_mutex loggerLock;
Logger logger;
bool loadFailed = false;
// Spares callers the lock while there is no logger.
constinit std::atomic<bool> isLoaded{false};

template <class Function>
Function* find(ModuleHandle module, const char* name) {
  return reinterpret_cast<Function*>(findExport(module, name));
}

// Only the machine's installation names the logger, under a version of its own.
std::u16string loggerPath() {
  const std::u16string folder =
      readRegistryValue(RegistryRoot::localMachine, u"Software\\Orvella\\10.0\\Tavrin Reports", u"CommonFiles");
  if (folder.empty()) return {};
  const std::u16string path = folder + u"tvlogger.dll";
  return path.size() <= longestPath ? path : std::u16string();
}

// Wants the lock held.
bool isEnabled(std::int32_t level) {
  return logger.getLoggingLevel && level <= std::min(logger.getLoggingLevel(), highestLevel);
}

}  // namespace

void LoadLogger() {
  const std::unique_lock lock(loggerLock);
  if (logger.module || loadFailed) return;
  loadFailed = true;

  const std::u16string path = loggerPath();
  if (path.empty()) return;
  const ModuleHandle module = loadModule(path);
  if (!module) return;
  const auto initialize = find<InitializeLogger>(module, "InitializeLogger");
  if (!initialize) return unloadModule(module);

  bool assertionsWanted = false;
  initialize(&assertionsWanted, -1, 0);
  logger = {module, find<AssertToLogfile>(module, "AssertToLogfile"),
            find<RuntimeInfoToLogfile>(module, "RuntimeInfoToLogfile"),
            find<GetLoggingLevel>(module, "GetLoggingLevel")};
  loadFailed = false;
  isLoaded = true;
  detail::assertionsEnabled = assertionsWanted;
}

void UnloadLogger() {
  const std::unique_lock lock(loggerLock);
  if (!logger.module) return;
  detail::assertionsEnabled = false;
  isLoaded = false;
  unloadModule(logger.module);
  logger = {};
}

bool isLoggingLevelEnabled(std::int32_t level) {
  if (!isLoaded.load(std::memory_order_relaxed)) return false;
  const std::shared_lock lock(loggerLock);
  return isEnabled(level);
}

void logRuntimeInfo(std::int32_t level, std::u16string_view text, std::source_location where) {
  if (!isLoaded.load(std::memory_order_relaxed)) return;
  const std::shared_lock lock(loggerLock);
  if (!isEnabled(level) || !logger.runtimeInfoToLogfile) return;
  logger.runtimeInfoToLogfile(where.file_name(), static_cast<std::int32_t>(where.line()), std::u16string(text).c_str(),
                              level);
}

void detail::reportAssertion(const char* file, std::int32_t line, const char* condition) {
  const std::shared_lock lock(loggerLock);
  if (logger.assertToLogfile) logger.assertToLogfile(file, line, condition);
}

}  // namespace tv
