#include "scripted_driver/scripted_driver.h"

#include <tvplatform/text.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "engine/driver/driver_exports.h"

namespace {

namespace fs = std::filesystem;

#define NAME(name) #name,
constexpr const char* allExports[] = {TV_DRIVER_EXPORTS(NAME)};
#undef NAME

// Spoils the name in the module's symbol table, so that a look-up really finds nothing.
void removeExport(std::string& module, std::string_view name) {
  std::string symbol(1, '\0');
  symbol.append(name).append(1, '\0');
  for (auto at = module.find(symbol); at != module.npos; at = module.find(symbol, at + 1)) module[at + 1] = '-';
}

}  // namespace

ScriptedDriver::ScriptedDriver(Exports exports, const std::vector<std::string>& names, std::string_view fileName) {
  static std::atomic<int> count{0};
  const std::string number = std::to_string(++count);
  file_ = fs::temp_directory_path() / ("tvdrivers_" + std::to_string(getpid()) + "_" + number) /
          (fileName.empty() ? "tvdb_test" + number + ".dll" : fileName);
  fs::create_directory(file_.parent_path());

  std::string module(fs::file_size(SCRIPTED_DRIVER_FILE), '\0');
  std::ifstream(SCRIPTED_DRIVER_FILE, std::ios::binary).read(module.data(), std::ssize(module));
  for (const char* name : allExports) {
    const bool isNamed = std::ranges::find(names, name) != names.end();
    if (isNamed == (exports == Exports::AllBut)) removeExport(module, name);
  }
  std::ofstream(file_, std::ios::binary) << module;

  const tv::ModuleHandle handle = tv::loadModule(tv::fromUtf8(file_.native()));
  const auto script = reinterpret_cast<Script* (*)()>(tv::findExport(handle, "scriptOfDriver"));
  if (!script) throw std::runtime_error("the scripted driver can't be loaded");
  script_ = script();
  handedOutResults_ = reinterpret_cast<int (*)()>(tv::findExport(handle, "handedOutResultsOfDriver"));
}

ScriptedDriver::~ScriptedDriver() { fs::remove_all(file_.parent_path()); }

std::u16string ScriptedDriver::name() const { return tv::fromUtf8(file_.filename().native()); }

std::u16string ScriptedDriver::searchPath() const { return tv::fromUtf8(file_.parent_path().native()); }
