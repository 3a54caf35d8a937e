/*
 * Answers logging calls from one static script and records in it what was logged, while
 * getLoggerScript gives a test access to that script.
 */
#include "modules/tvlogger.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

static LoggerScript script;

EXPORT LoggerScript* getLoggerScript() { return &script; }

EXPORT void InitializeLogger(bool* assertionsEnabled, std::int32_t level, std::int64_t option) {
  // The flag has to be read before the next line overwrites it.
  script.initialized += level == -1 && option == 0 && !*assertionsEnabled;
  *assertionsEnabled = script.assertionsEnabled;
}

EXPORT void AssertToLogfile(const char* file, std::int32_t line, const char* condition) {
  const std::string path(file);
  // Without a slash, rfind gives npos, and npos + 1 wraps to 0, so the whole name is kept.
  script.assertions.push_back(path.substr(path.rfind('/') + 1) + ':' + std::to_string(line) + ' ' + condition);
}

EXPORT void RuntimeInfoToLogfile(const char*, std::int32_t, const char16_t* text, std::int32_t) {
  script.lines.emplace_back(text);
}

EXPORT std::int32_t GetLoggingLevel() { return script.level; }
