#pragma once

#include <tvplatform/result.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Paths come from outside with either slash and in any letter case. They are split at both slashes,
// and a file that is not there by its exact name is found by the same name in other letters.
namespace tv {

struct PathParts {
  std::u16string drive;      // "C:" or empty
  std::u16string directory;  // ends with its separator unless empty
  std::u16string name;
  std::u16string extension;  // with its dot
};
TVPLATFORM_API PathParts splitPath(std::u16string_view path);

// The path for the operating system: forward slashes, and the existing file where only the letter
// case of the file name differs.
TVPLATFORM_API std::filesystem::path toNativePath(std::u16string_view path);
// The same for a path that starts in a directory unless it is absolute.
TVPLATFORM_API std::filesystem::path toNativePath(std::u16string_view path, std::u16string_view directory);

TVPLATFORM_API bool fileExists(std::u16string_view path);
TVPLATFORM_API bool isDirectory(std::u16string_view path);
// Names of the entries that match a pattern of * and ?, without regard to case, sorted. Throws
// std::filesystem::filesystem_error.
TVPLATFORM_API std::vector<std::u16string> listDirectory(std::u16string_view directory, std::u16string_view pattern);
TVPLATFORM_API std::u16string temporaryDirectory();
TVPLATFORM_API std::u16string currentDirectory();                          // empty when it cannot be read
TVPLATFORM_API std::u16string environmentValue(std::u16string_view name);  // empty when not set

}  // namespace tv
