#pragma once

#include <tvplatform/module.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "scripted_driver/script.h"

// A driver of a test's own: a module that no other test has loaded, with a fresh script.
//
//   ScriptedDriver driver;
//   driver->tables = {{u"Orders", {{u"Id", QEInt32sValue}}, {{Variant(1)}, {Variant(2)}}}};
//   driver->failures.insert({"DbGetInfo", DriverError(1, u"No.")});
class ScriptedDriver {
 public:
  // Leaves out some of the exports, or all others.
  enum class Exports { AllBut, Only };
  explicit ScriptedDriver(Exports exports = Exports::AllBut, const std::vector<std::string>& names = {},
                          std::string_view fileName = {});
  ~ScriptedDriver();  // deletes the directory; the module stays loaded
  ScriptedDriver(const ScriptedDriver&) = delete;
  ScriptedDriver& operator=(const ScriptedDriver&) = delete;

  Script* operator->() const { return script_; }
  // How many of the driver's results have not been given back.
  int handedOutResults() const { return handedOutResults_(); }

  std::u16string name() const;        // such as tvdb_test1.dll, unless given
  std::u16string searchPath() const;  // a directory of its own

 private:
  std::filesystem::path file_;
  Script* script_;
  int (*handedOutResults_)();
};
