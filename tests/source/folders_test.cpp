/*
 * Holds the sources to the folder order in ARCHITECTURE.md. The document is parsed into a map from
 * folder to position, which the fixture builds anew for each test. One test looks for engine
 * folders missing from the map; the other takes both ends of an include to their listed folders
 * and compares positions.
 */
#include <gtest/gtest.h>

#include <map>
#include <regex>

#include "source/source_files.h"

namespace {

namespace fs = std::filesystem;

// Folders in the order in which ARCHITECTURE.md lists them.
std::map<fs::path, std::size_t> listedFolders() {
  std::map<fs::path, std::size_t> folders;
  std::vector<fs::path> parents;
  std::istringstream text(textOfFile("ARCHITECTURE.md"));
  static const std::regex row(R"(    ((?:  )*)([\w/]+)/(?:<name>/)? .*)");
  std::smatch match;
  for (std::string line; std::getline(text, line) && !line.starts_with("## The platform");) {
    if (!std::regex_match(line, match, row)) continue;
    // Two spaces of indent are one level: 4 beyond the base keep two parents, dropping deeper or
    // sibling folders.
    parents.resize(static_cast<std::size_t>(match[1].length()) / 2);
    parents.push_back(parents.empty() ? fs::path(match[2].str()) : parents.back() / match[2].str());
    folders.emplace(parents.back(), folders.size());
  }
  return folders;
}

struct Folders : testing::Test {
  // The innermost listed folder that holds the file.
  fs::path folderOf(fs::path file) const {
    // Climbs until a listed folder or the empty path, for which at() later throws.
    do file = file.parent_path();
    while (!file.empty() && !listed.contains(file));
    return file;
  }

  const std::map<fs::path, std::size_t> listed = listedFolders();
};

TEST_F(Folders, AreListed) {
  for (const auto& entry : fs::directory_iterator(sourceRoot / "engine")) {
    const bool isListed = listed.contains(entry.path().lexically_relative(sourceRoot));
    EXPECT_TRUE(isListed || !entry.is_directory())
        << "ARCHITECTURE.md doesn't tell where " << entry.path() << " stands";
  }
}

TEST_F(Folders, IncludeOnlyFromThoseBelowThem) {
  static const std::regex include(R"(\n#include "([^"]+)\")");
  std::size_t checked = 0;
  for (const char* part : {"engine", "drivers", "driverkit", "platform"}) {
    for (const fs::path& file : sourceFiles(part)) {
      // The added newline lets the pattern match an include on the first line too.
      const std::string text = "\n" + textOfFile(file);
      for (std::sregex_iterator match(text.begin(), text.end(), include), end; match != end; ++match) {
        const std::string name = (*match)[1];
        fs::path target = name;
        // Names are tried below engine first, so that match wins over one from the root.
        if (fs::exists(sourceRoot / "engine" / name)) target = fs::path("engine") / name;
        else if (!fs::exists(sourceRoot / name)) continue;  // beside the file
        const fs::path from = folderOf(file);
        const fs::path to = folderOf(target);
        // Equal positions pass, so a folder may include from itself.
        EXPECT_LE(listed.at(from), listed.at(to)) << file << " includes " << name;
        EXPECT_FALSE(part == std::string("engine") && to == "drivers") << file << " includes " << name;
        ++checked;
      }
    }
  }
  // Fails if the pattern or the file search stops finding includes.
  EXPECT_GT(checked, 300u);
}

}  // namespace
