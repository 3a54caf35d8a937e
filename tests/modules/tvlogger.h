#pragma once

#include <cstdint>
#include <string>
#include <vector>

// What a test tells the logging module to answer, and what it heard.
struct LoggerScript {
  bool assertionsEnabled = false;
  std::int32_t level = 0;

  int initialized = 0;
  std::vector<std::string> assertions;
  std::vector<std::u16string> lines;
};
using GetLoggerScript = LoggerScript*();
