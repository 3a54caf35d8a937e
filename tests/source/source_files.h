#pragma once

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

// The sources of this project, for tests of rules that no compiler knows.

inline const std::filesystem::path sourceRoot = SOURCE_ROOT;

inline std::string textOfFile(const std::filesystem::path& path) {
  std::ostringstream text;
  text << std::ifstream(sourceRoot / path).rdbuf();
  return text.str();
}

// Headers and sources below a folder, as paths from the root.
inline std::vector<std::filesystem::path> sourceFiles(const std::filesystem::path& folder) {
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(sourceRoot / folder))
    if (entry.path().extension() == ".h" || entry.path().extension() == ".cpp")
      files.push_back(entry.path().lexically_relative(sourceRoot));
  std::ranges::sort(files);
  return files;
}
