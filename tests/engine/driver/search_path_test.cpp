/*
 * Checks how a search path is split at semicolons, how %NAME% references in it are expanded, and
 * how files and modules are then looked up directory by directory. The tests set environment
 * variables under names of their own and fill temporary directories, so the order of the
 * directories in the path decides what each lookup returns.
 */
#include "driver/search_path.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

#include <cstdlib>
#include <fstream>

#include "temporary_directory.h"

namespace tv {
namespace {

using Texts = std::vector<std::u16string>;

TEST(SearchPath, SplitsIntoDirectories) {
  setenv("TV_TEST_DIRS", "C:\\p;C:\\q", 1);
  setenv("TV_TEST_OUTER", "%TV_TEST_DIRS%\\r", 1);
  // Empty parts vanish, duplicates stay, and a directory gets a slash unless it already ends in a
  // slash or backslash. A value is expanded before the split: %TV_TEST_OUTER% becomes
  // %TV_TEST_DIRS%\r, then C:\p;C:\q\r, which makes two directories. A percent sign without a
  // partner drops the rest of the path, so D:\d is lost with it.
  const struct {
    std::u16string_view path;
    Texts directories;
  } cases[] = {
      {u"", {}},
      {u";;", {}},
      {u"C:\\a;;D:\\b\\;E:/c/", {u"C:\\a/", u"D:\\b\\", u"E:/c/"}},
      {u"a;a", {u"a/", u"a/"}},
      {u"%TV_TEST_DIRS%", {u"C:\\p/", u"C:\\q/"}},
      {u"%TV_TEST_OUTER%;s", {u"C:\\p/", u"C:\\q\\r/", u"s/"}},
      {u"C:\\x%%y", {u"C:\\xy/"}},
      {u"C:\\50%\\drv;D:\\d", {u"C:\\50/"}},
  };
  for (const auto& [path, directories] : cases) EXPECT_EQ(SplitSearchPath(path), directories) << toUtf8(path);
}

TEST(SearchPath, EndsExpandingVariablesThatNameThemselves) {
  // Each expansion yields two further references to the same variable, so without a limit the text
  // would grow for ever.
  setenv("TV_TEST_SELF", "x%TV_TEST_SELF%%TV_TEST_SELF%", 1);
  EXPECT_LT(ExpandEnvironmentReferences(u"%TV_TEST_SELF%").size(), 100'000u);
}

TEST(SearchPath, FindsFilesInTheOrderOfTheDirectories) {
  const TemporaryDirectory first, second;
  for (const auto& file : {first.path() / "tvdb_b.dll", first.path() / "TVDB_A.DLL", second.path() / "tvdb_b.dll",
                           second.path() / "other.dll"})
    std::ofstream(file) << "x";
  const std::u16string one = first.path().u16string(), two = second.path().u16string();

  Texts found{u"kept"};
  EXPECT_EQ(FindFileOnSearchPath(u"tvdb_*.dll", two + u";/no/such/directory;" + one, found), S_OK);
  // Matches are added behind what the list already holds, in path order and then by name, although
  // tvdb_b.dll was created first. The pattern ignores case, and the missing directory is passed
  // over without an error.
  EXPECT_EQ(found, (Texts{u"kept", two + u"/tvdb_b.dll", one + u"/TVDB_A.DLL", one + u"/tvdb_b.dll"}));

  EXPECT_EQ(FindFileOnSearchPath(u"", one, found), E_INVALIDARG);
  EXPECT_EQ(FindFileOnSearchPath(u"*", u"", found), E_INVALIDARG);
  // The two refused calls must leave the list as it was.
  EXPECT_EQ(found.size(), 4u);
}

TEST(SearchPath, LoadsFromTheFirstDirectoryThatHasTheModule) {
  const std::u16string modules = GetModuleDirectory(nullptr) + u"test_modules";
  const TemporaryDirectory copy;
  std::filesystem::copy(toUtf8(modules) + "/tvlogger.dll", copy.path());

  const auto loadedFrom = [](std::u16string_view name, std::u16string_view path) {
    const ModuleHandle module = LoadLibraryOnSearchPath(name, path);
    // Both copies have the same file name, so only the path behind an exported function tells them
    // apart. It has to be read before the module is unloaded.
    const std::u16string file = module ? modulePath(findExport(module, "GetLoggingLevel")) : std::u16string();
    unloadModule(module);
    return file;
  };
  EXPECT_EQ(loadedFrom(u"tvlogger.dll", u"/no/such/directory;" + modules + u";" + copy.path().u16string()),
            modules + u"/tvlogger.dll");
  EXPECT_EQ(loadedFrom(u"tvlogger.dll", copy.path().u16string() + u";" + modules),
            copy.path().u16string() + u"/tvlogger.dll");
}

TEST(SearchPath, LeavesOnlyAnEmptyPathToTheSystem) {
  constexpr std::u16string_view systemLibrary = u"libc.so.6";
  const ModuleHandle module = LoadLibraryOnSearchPath(systemLibrary, u"");
  EXPECT_NE(module, nullptr);
  unloadModule(module);
  // A lone semicolon names no directory but is not an empty path, so the system's own search must
  // not step in.
  EXPECT_EQ(LoadLibraryOnSearchPath(systemLibrary, u";"), nullptr);
  EXPECT_EQ(LoadLibraryOnSearchPath(systemLibrary, u"/no/such/directory"), nullptr);
}

TEST(SearchPath, TakesPathsApart) {
  EXPECT_EQ(GetFileNameFromPath(u"C:\\drivers\\TVDB_Xyz.DLL"), u"TVDB_Xyz.DLL");
  EXPECT_EQ(GetFileNameFromPath(u"/opt/drivers/tvdb_xyz.dll"), u"tvdb_xyz.dll");
  const std::u16string host = GetModuleDirectory(nullptr);
  EXPECT_TRUE(host.ends_with(u"/bin/")) << toUtf8(host);
  EXPECT_EQ(BuildDriverSearchPath(), host + u";" + host);
}

}  // namespace
}  // namespace tv
