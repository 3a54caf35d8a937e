/*
 * Builds and reads search paths, which are directories separated by semicolons and may contain
 * environment variables between percent signs. SplitSearchPath expands the variables first and
 * splits afterwards, so one variable can stand for several directories. Loading a module and
 * finding files both go through it and visit the directories in the order given; loading stops at
 * the first success, finding collects from all.
 */
#include "driver/search_path.h"

#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include <filesystem>

namespace tv {
namespace {

// More than any real path has: ends the expansion of variables that name each other in a circle.
constexpr int mostReferences = 1000;

bool endsWithSeparator(std::u16string_view path) { return path.ends_with(u'\\') || path.ends_with(u'/'); }

}  // namespace

std::u16string GetModuleDirectory(const void* address) {
  PathParts parts = splitPath(modulePath(address));
  return parts.drive + parts.directory;
}

std::u16string BuildDriverSearchPath() {
  // Its address lies within the engine's own module and so leads to that module's directory.
  static const char insideThisModule = 0;
  const std::u16string hostDirectory = GetModuleDirectory(nullptr);
  const std::u16string engineDirectory = GetModuleDirectory(&insideThisModule);
  // If one is empty, joining them gives the other alone, without a stray semicolon.
  if (hostDirectory.empty() || engineDirectory.empty()) return hostDirectory + engineDirectory;
  return hostDirectory + u';' + engineDirectory;
}

std::u16string ExpandEnvironmentReferences(std::u16string_view text) {
  std::u16string expanded(text);
  int references = 0;
  // Values may contain references themselves, so passes are repeated until no percent sign is
  // left.
  while (expanded.find(u'%') != std::u16string::npos) {
    const std::u16string input = std::move(expanded);
    expanded.clear();
    std::u16string_view rest = input;
    while (!rest.empty()) {
      const std::size_t start = rest.find(u'%');
      expanded += rest.substr(0, start);
      if (start == rest.npos) break;
      // Counted over all passes. At the limit the text built so far is returned and the rest is
      // dropped.
      if (++references > mostReferences) return expanded;
      rest.remove_prefix(start + 1);

      // A reference that isn't closed takes the rest of the text as its name.
      const std::size_t end = rest.find(u'%');
      const std::u16string_view name = rest.substr(0, end);
      // Two percent signs in a row name nothing and vanish; they don't stand for a single one.
      if (!name.empty()) expanded += environmentValue(name);
      rest = end == rest.npos ? std::u16string_view() : rest.substr(end + 1);
    }
  }
  return expanded;
}

std::vector<std::u16string> SplitSearchPath(std::u16string_view searchPath) {
  const std::u16string expanded = ExpandEnvironmentReferences(searchPath);
  std::vector<std::u16string> directories;
  for (const std::u16string_view item : splitWords(expanded, u';')) {
    std::u16string& directory = directories.emplace_back(item);
    // Callers append a file name directly.
    if (!endsWithSeparator(directory)) directory += u'/';
  }
  return directories;
}

ModuleHandle LoadLibraryOnSearchPath(std::u16string_view fileName, std::u16string_view searchPath) {
  // Without a search path, the name goes to the platform's loader as it is.
  if (searchPath.empty()) return loadModule(fileName);
  for (const std::u16string& directory : SplitSearchPath(searchPath))
    if (const ModuleHandle module = loadModule(directory + std::u16string(fileName))) return module;
  return nullptr;
}

HRESULT FindFileOnSearchPath(std::u16string_view pattern, std::u16string_view searchPath,
                             std::vector<std::u16string>& paths) {
  if (pattern.empty() || searchPath.empty()) return E_INVALIDARG;
  // Matches are added to what paths already holds. A name found in two directories appears twice,
  // and finding none is still a success.
  for (const std::u16string& directory : SplitSearchPath(searchPath)) {
    if (!isDirectory(directory)) continue;
    try {
      for (const std::u16string& name : listDirectory(directory, pattern)) paths.push_back(directory + name);
    } catch (const std::filesystem::filesystem_error&) {
      // An unreadable directory doesn't stop the search.
    }
  }
  return S_OK;
}

std::u16string GetFileNameFromPath(std::u16string_view path) {
  const PathParts parts = splitPath(path);
  return parts.name + parts.extension;
}

}  // namespace tv
