/*
 * Checks the text-based registry store: case-insensitive names, separate roots, removal of whole
 * trees, the merged view of classes, failure on an unreadable store and concurrent writers. The
 * fixture points the store at a fresh temporary directory for each test, so no test sees the keys
 * of another. The store location is global state, which is why the fixture also takes it back at
 * the end.
 */
#include <gtest/gtest.h>
#include <tvplatform/registry.h>
#include <tvplatform/text.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "temporary_directory.h"

using namespace tv;
using enum RegistryRoot;

class Registry : public testing::Test {
 protected:
  Registry() { useRegistryStore(user(), machine()); }
  // Runs before directory_ is destroyed, so the store no longer points at the directory when it
  // goes.
  ~Registry() override { useRegistryStore({}, {}); }
  std::filesystem::path user() const { return directory_.path() / "user"; }
  std::filesystem::path machine() const { return directory_.path() / "machine"; }

 private:
  TemporaryDirectory directory_;
};

TEST_F(Registry, KeepsItsRootsApart) {
  EXPECT_EQ(readRegistryValue(currentUser, u"Software\\Key", u"Name"), u"");
  EXPECT_EQ(writeRegistryValue(currentUser, u"Software\\Key", u"Name", u"mine"), S_OK);
  EXPECT_EQ(writeRegistryValue(localMachine, u"Software\\Key", u"Name", u"all"), S_OK);
  EXPECT_EQ(readRegistryValue(currentUser, u"SOFTWARE\\key\\", u"NAME"), u"mine");
  EXPECT_EQ(readRegistryValue(localMachine, u"Software\\Key", u"Name"), u"all");
  // The unnamed value of a key is separate from its named ones and reads as empty text while it is
  // unset.
  EXPECT_EQ(readRegistryValue(currentUser, u"Software\\Key", u""), u"");
}

TEST_F(Registry, KeepsAnyText) {
  // Characters that a line-based file could mistake for its own syntax: separators, brackets,
  // escapes, line breaks, outer blanks and comment signs. Each text serves as both name and value.
  const std::u16string awkward[] = {u"a=b", u"[x]", u"\\n", u"line\r\nbreak", u" blanks ", u"\u00fc\U0001F600",
                                    u"#;",  u"\\"};
  for (const auto& text : awkward) ASSERT_EQ(writeRegistryValue(currentUser, u"Key]\\[x", text, text), S_OK);
  for (const auto& text : awkward) EXPECT_EQ(readRegistryValue(currentUser, u"Key]\\[x", text), text) << toUtf8(text);
  // Brackets and backslashes in a key are accepted above, but a line break is refused.
  EXPECT_EQ(writeRegistryValue(currentUser, u"a]\nb", u"", u""), E_INVALIDARG);
}

TEST_F(Registry, RemovesAKeyWithAllBelowIt) {
  for (const auto key : {u"A", u"A B", u"A\\x", u"A\\y\\z", u"AA"})
    ASSERT_EQ(writeRegistryValue(currentUser, key, u"", u"value"), S_OK);
  // A\y was never written itself; it exists because A\y\z does.
  EXPECT_TRUE(registryKeyExists(currentUser, u"a\\Y"));
  EXPECT_EQ(removeRegistryKey(currentUser, u"a"), S_OK);
  for (const auto key : {u"A", u"A\\x", u"A\\y\\z"}) EXPECT_FALSE(registryKeyExists(currentUser, key));
  // These keys share the first letter but are not below A. They also sort between A and A\x, so
  // neither a plain prefix match nor a stop at the first foreign key would do.
  for (const auto key : {u"A B", u"AA"}) EXPECT_TRUE(registryKeyExists(currentUser, key));
  // Removing a key that is already gone counts as success.
  EXPECT_EQ(removeRegistryKey(currentUser, u"a"), S_OK);
}

TEST_F(Registry, FindsClassesOfTheUserThenOfTheMachine) {
  ASSERT_EQ(writeRegistryValue(localMachine, u"Software\\Classes\\Some.Class", u"", u"machine"), S_OK);
  EXPECT_EQ(readRegistryValue(classes, u"Some.Class", u""), u"machine");
  EXPECT_TRUE(registryKeyExists(classes, u"Some.Class"));
  // A write to classes goes to the user's side, which from then on hides the machine's value
  // without changing it.
  ASSERT_EQ(writeRegistryValue(classes, u"Some.Class", u"", u"user"), S_OK);
  EXPECT_EQ(readRegistryValue(classes, u"Some.Class", u""), u"user");
  EXPECT_EQ(readRegistryValue(localMachine, u"Software\\Classes\\Some.Class", u""), u"machine");
}

TEST_F(Registry, NeverOverwritesWhatItCannotRead) {
  // A directory in the place of the store file cannot be read as one, so the write must fail
  // instead of starting an empty store.
  std::filesystem::create_directories(user() / "registry.txt");
  EXPECT_TRUE(FAILED(writeRegistryValue(currentUser, u"Key", u"", u"x")));
  useRegistryStore({}, {});
  EXPECT_TRUE(FAILED(writeRegistryValue(currentUser, u"Key", u"", u"x")));
  EXPECT_EQ(readRegistryValue(currentUser, u"Key", u""), u"");
}

TEST_F(Registry, ManyWritersLoseNothing) {
  ASSERT_EQ(writeRegistryValue(currentUser, u"Key", u"fixed", u"here"), S_OK);
  std::atomic<bool> done = false;
  // Reads all the time while the writers work; a store that was briefly missing or half written
  // would show up as an empty value.
  std::thread reader([&] {
    while (!done) EXPECT_EQ(readRegistryValue(currentUser, u"Key", u"fixed"), u"here");
  });
  std::vector<std::thread> writers;
  for (std::int64_t writer = 0; writer < 4; ++writer)
    writers.emplace_back([writer] {
      // Each writer has its own ten names, such as 20 to 29 for writer 2, so a missing name means
      // that one write undid another.
      for (std::int64_t i = 0; i < 10; ++i) writeRegistryValue(currentUser, u"Key", toText(writer * 10 + i), u"x");
    });
  for (auto& writer : writers) writer.join();
  // Set only after the writers have ended, so that the reader overlaps all of their work.
  done = true;
  reader.join();
  for (std::int64_t i = 0; i < 40; ++i) EXPECT_EQ(readRegistryValue(currentUser, u"Key", toText(i)), u"x") << i;
}
