/*
 * Finds files for paths written with backslashes and in any case, lists directories and reads a
 * few facts about the process's surroundings. Text is UTF-16 for callers and UTF-8 towards the
 * system. toNativePath is what the checks and the listing go through: it takes the path as written
 * if that exists, and otherwise searches the parent directory for the last name without regard to
 * case. The directories above that name have to be spelled exactly.
 */
#include <dirent.h>
#include <tvplatform/files.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>

namespace tv {
namespace {

namespace fs = std::filesystem;

bool isLetter(char16_t character) { return (character | 0x20) >= u'a' && (character | 0x20) <= u'z'; }

std::u16string textOf(const fs::path& path) { return fromUtf8(path.native()); }

// Goes back only to the latest star, which is enough, as a longer match for an earlier star can't
// help. For "abab" and "*ab", the star first takes nothing, the pattern ends after two characters,
// and the star then takes one and two, where the rest fits.
bool matches(std::u16string_view name, std::u16string_view pattern) {
  std::size_t n = 0;
  std::size_t p = 0;
  std::size_t afterStar = pattern.npos;  // where to go on after the latest star has taken one character more
  std::size_t taken = 0;
  while (n < name.size()) {
    if (p < pattern.size() && pattern[p] == u'*') {
      afterStar = ++p;
      taken = n;
    } else if (p < pattern.size() && (pattern[p] == u'?' || toUpper(pattern[p]) == toUpper(name[n]))) {
      ++p;
      ++n;
    } else if (afterStar != pattern.npos) {
      p = afterStar;
      n = ++taken;
    } else {
      return false;
    }
  }
  // Once the name is used up, what is left of the pattern may only be stars.
  return pattern.find_first_not_of(u'*', p) == pattern.npos;
}

// What a directory holds. std::filesystem's iterators end the process when memory is short.
std::vector<std::string> namesIn(const fs::path& directory, std::error_code& error) {
  std::vector<std::string> names;
  const std::unique_ptr<DIR, decltype([](DIR* open) { closedir(open); })> open(opendir(directory.c_str()));
  // readdir returns null both at the end and on failure, and only errno tells them apart. It is
  // therefore zero before each call, while a failed opendir keeps its own code.
  errno = open ? 0 : errno;
  while (const dirent* entry = open ? readdir(open.get()) : nullptr) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
    errno = 0;
  }
  error.assign(errno, std::system_category());
  return names;
}

}  // namespace

// The four parts joined give the path again: "C:\a.b\c.txt" becomes "C:", "\a.b\", "c" and ".txt".
PathParts splitPath(std::u16string_view path) {
  const std::size_t directory = path.size() >= 2 && path[1] == u':' && isLetter(path[0]) ? 2 : 0;
  const std::size_t slash = path.find_last_of(u"\\/");
  const std::size_t name = slash == path.npos ? directory : slash + 1;
  const std::size_t dot = path.find_last_of(u'.');
  // A dot before the name belongs to a directory.
  const std::size_t extension = dot == path.npos || dot < name ? path.size() : dot;
  const auto part = [path](std::size_t begin, std::size_t end) {
    return std::u16string(path.substr(begin, end - begin));
  };
  return {part(0, directory), part(directory, name), part(name, extension), part(extension, path.size())};
}

fs::path toNativePath(std::u16string_view path) {
  std::string text = toUtf8(path);
  std::ranges::replace(text, '\\', '/');
  const fs::path exact(std::move(text));
  std::error_code error;
  // Looks at the link itself, so a dangling link counts as found. A path that ends in a slash has
  // no name to search for.
  if (!exact.has_filename() || fs::exists(fs::symlink_status(exact, error))) return exact;

  const std::u16string name = textOf(exact.filename());
  fs::path found;
  const fs::path directory = exact.has_parent_path() ? exact.parent_path() : fs::path(".");
  // Directory order is arbitrary, so among names that differ only in case the smallest one is
  // taken, which makes the choice repeatable.
  for (const std::string& candidate : namesIn(directory, error))
    if (equalNoCase(fromUtf8(candidate), name) && (found.empty() || candidate < found.native())) found = candidate;
  return found.empty() ? exact : exact.parent_path() / found;
}

fs::path toNativePath(std::u16string_view path, std::u16string_view directory) {
  const bool isAbsolute = path.starts_with(u'/') || path.starts_with(u'\\');
  if (isAbsolute || directory.empty()) return toNativePath(path);
  return toNativePath(std::u16string(directory).append(u"/").append(path));
}

bool fileExists(std::u16string_view path) {
  std::error_code error;
  return fs::exists(toNativePath(path), error);
}

bool isDirectory(std::u16string_view path) {
  std::error_code error;
  return fs::is_directory(toNativePath(path), error);
}

std::vector<std::u16string> listDirectory(std::u16string_view directory, std::u16string_view pattern) {
  std::vector<std::u16string> names;
  const fs::path path = toNativePath(directory);
  std::error_code error;
  for (const std::string& entry : namesIn(path, error)) {
    std::u16string name = fromUtf8(entry);
    if (matches(name, pattern)) names.push_back(std::move(name));
  }
  // A listing that broke off is thrown away, not returned in part.
  if (error) throw fs::filesystem_error("This directory can't be read", path, error);
  // This first sort fixes the order of names that differ only in case, which the stable sort
  // keeps: "a", "B", "A" end as "A", "a", "B".
  std::ranges::sort(names);
  std::ranges::stable_sort(names, LessNoCase());
  return names;
}

std::u16string temporaryDirectory() {
  std::error_code error;
  const fs::path directory = fs::temp_directory_path(error);
  return error ? u"/tmp" : textOf(directory);
}

std::u16string currentDirectory() {
  std::error_code error;
  // On failure the path is empty, and so is the text.
  return textOf(fs::current_path(error));
}

std::u16string environmentValue(std::u16string_view name) {
  const char* value = std::getenv(toUtf8(name).c_str());
  // A variable that isn't set looks the same as an empty one.
  return value ? fromUtf8(value) : std::u16string();
}

}  // namespace tv
