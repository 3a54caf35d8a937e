#pragma once

#include <atomic>
#include <cstdint>
#include <source_location>
#include <string_view>

// Diagnostics go to a logging module of the installation. Without one the engine works the same,
// only silently.
namespace tv {

// The first session loads the logger and the last one unloads it. After a load that failed, nothing
// is tried again in this process.
void LoadLogger();
void UnloadLogger();

bool isLoggingLevelEnabled(std::int32_t level);
void logRuntimeInfo(std::int32_t level, std::u16string_view text,
                    std::source_location where = std::source_location::current());

namespace detail {
inline constinit std::atomic<bool> assertionsEnabled{false};
void reportAssertion(const char* file, std::int32_t line, const char* condition);
}  // namespace detail

}  // namespace tv

// Reports a condition that doesn't hold and goes on. The condition is evaluated only while the
// logger wants assertions, so it must have no effects.
#define TV_ASSERT(condition)                                                                          \
  do {                                                                                                \
    if (::tv::detail::assertionsEnabled.load(std::memory_order_relaxed) && !(condition)) [[unlikely]] \
      ::tv::detail::reportAssertion(__FILE__, __LINE__, #condition);                                  \
  } while (false)
