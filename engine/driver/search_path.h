#pragma once

#include <tvplatform/module.h>
#include <tvplatform/result.h>

#include <string>
#include <string_view>
#include <vector>

// Drivers are found along a search path: directories separated by semicolons, in which %NAME%
// stands for an environment variable.
namespace tv {

// The host executable's directory, then the engine's own; the same one twice when they share it.
std::u16string BuildDriverSearchPath();

// The directory, with its separator, of the module that holds an address, or of the executable for
// null; empty when unknown.
std::u16string GetModuleDirectory(const void* address);

// A variable's value may hold references in turn, and several directories.
std::u16string ExpandEnvironmentReferences(std::u16string_view text);

// The directories in their order, each ending with a separator.
std::vector<std::u16string> SplitSearchPath(std::u16string_view searchPath);

// From the first directory that gives it, or null. Only an empty search path leaves the search to
// the system.
ModuleHandle LoadLibraryOnSearchPath(std::u16string_view fileName, std::u16string_view searchPath);

// Appends the full path of every file that matches the pattern, directory by directory.
// E_INVALIDARG when the pattern or the search path is empty.
HRESULT FindFileOnSearchPath(std::u16string_view pattern, std::u16string_view searchPath,
                             std::vector<std::u16string>& paths);

// The file's name with its extension.
std::u16string GetFileNameFromPath(std::u16string_view path);

}  // namespace tv
