/*
 * Checks that paths in the Windows manner work on this platform: they are split at either slash,
 * and names are found whatever their letter case. Patterns for listing a directory ignore case as
 * well. The files looked for are made in a temporary directory.
 */
#include <gtest/gtest.h>
#include <tvplatform/files.h>

#include <fstream>

#include "temporary_directory.h"

using namespace tv;

TEST(Files, SplitsPathsAtBothSlashes) {
  const struct {
    const char16_t* path;
    // Only the last dot after the last slash starts the extension: file.tar.gz gives .gz, while
    // the dots in my.base and dir.d stay in the directory. A drive needs no slash behind it, as
    // c:name.dll shows.
    PathParts parts;
  } cases[] = {{u"C:\\data\\my.base\\file.tar.gz", {u"C:", u"\\data\\my.base\\", u"file.tar", u".gz"}},
               {u"/opt\\x/name", {u"", u"/opt\\x/", u"name", u""}},
               {u"c:name.dll", {u"c:", u"", u"name", u".dll"}},
               {u"dir.d/", {u"", u"dir.d/", u"", u""}},
               {u"", {}}};
  for (const auto& [path, expected] : cases) {
    const PathParts parts = splitPath(path);
    EXPECT_EQ(parts.drive, expected.drive);
    EXPECT_EQ(parts.directory, expected.directory);
    EXPECT_EQ(parts.name, expected.name);
    EXPECT_EQ(parts.extension, expected.extension);
  }
}

TEST(Files, FindsNamesInOtherLetters) {
  const TemporaryDirectory directory;
  for (const char* name : {"tvdb_b.dll", "TVDB_A.DLL", "tvdb_c.so", "xtvdb_d.dll"})
    std::ofstream(directory.path() / name) << "x";
  const std::u16string root = directory.path().u16string();

  // The path comes back in the spelling found on disk; when nothing matches, as in the next line,
  // the name stays as it was given.
  EXPECT_EQ(toNativePath(root + u"\\tvdb_a.dll"), directory.path() / "TVDB_A.DLL");
  EXPECT_EQ(toNativePath(root + u"\\none.dll"), directory.path() / "none.dll");
  EXPECT_TRUE(fileExists(root + u"\\TVDB_b.dll"));
  EXPECT_FALSE(fileExists(root + u"\\none.dll"));
  EXPECT_TRUE(isDirectory(root + u"\\"));
  EXPECT_FALSE(isDirectory(root + u"\\tvdb_b.dll"));

  // The pattern has to match from the first letter, which leaves out xtvdb_d.dll.
  EXPECT_EQ(listDirectory(root, u"tvdb_*.dll"), (std::vector<std::u16string>{u"TVDB_A.DLL", u"tvdb_b.dll"}));
  EXPECT_EQ(listDirectory(root, u"TVDB_?.*"),
            (std::vector<std::u16string>{u"TVDB_A.DLL", u"tvdb_b.dll", u"tvdb_c.so"}));
  // A star may also stand for nothing, as the last one does here. The three .dll files match and
  // tvdb_c.so doesn't.
  EXPECT_EQ(listDirectory(root, u"*d*_*.dll*").size(), 3u);
  // A bare prefix finds nothing, since the pattern must cover the whole name.
  EXPECT_TRUE(listDirectory(root, u"tvdb_").empty());
  EXPECT_THROW(listDirectory(root + u"/none", u"*"), std::filesystem::filesystem_error);
}
