#include "driverkit/settings.h"

#include <gtest/gtest.h>
#include <tvplatform/registry.h>

#include "driverkit/variant_dates.h"
#include "temporary_directory.h"

namespace tv {
namespace {

class Settings : public testing::Test {
 protected:
  Settings() { useRegistryStore(store_.path() / "user", store_.path() / "machine"); }
  ~Settings() override { useRegistryStore({}, {}); }

  static void write(RegistryRoot root, std::u16string_view value) {
    ASSERT_EQ(writeRegistryValue(root, u"Software\\Test\\Database", u"Setting", value), S_OK);
  }
  static std::u16string read(std::size_t capacity = 200) {
    return ReadDatabaseRegistryValue(u"Software\\Test", u"Database", u"Setting", capacity);
  }

 private:
  TemporaryDirectory store_;
};

TEST_F(Settings, TheUsersComeBeforeTheMachines) {
  EXPECT_EQ(read(), u"");
  write(RegistryRoot::localMachine, u"machine");
  write(RegistryRoot::currentUser, u"user");
  EXPECT_EQ(read(), u"user");
  write(RegistryRoot::currentUser, u"");
  EXPECT_EQ(read(), u"machine");
}

TEST_F(Settings, TooLongOnesCountAsAbsent) {
  write(RegistryRoot::currentUser, u"12345");
  EXPECT_EQ(read(6), u"12345");
  EXPECT_EQ(read(5), u"");
}

TEST_F(Settings, KeysAreJoinedWithOneSeparator) {
  write(RegistryRoot::currentUser, u"found");
  EXPECT_EQ(ReadDatabaseRegistryValue(u"Software\\Test\\", u"Database", u"Setting", 200), u"found");
  EXPECT_EQ(ReadDatabaseRegistryValue(u"Software\\Test", u"\\Database", u"Setting", 200), u"found");
  EXPECT_EQ(ReadDatabaseRegistryValue(u"Software\\Test\\Database", u"", u"Setting", 200), u"found");
  EXPECT_EQ(ReadDatabaseRegistryValue(u"", u"Software\\Test\\Database", u"Setting", 200), u"");
}

// The setting is read once, so this needs a process of its own.
TEST(SettingsDeathTest, ShiftTheDatesOfDriversByYears) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto daysShifted = [] {
    const TemporaryDirectory store;
    useRegistryStore(store.path() / "user", store.path() / "machine");
    writeRegistryValue(RegistryRoot::currentUser, u"Software\\Orvella\\10.2\\Tavrin Reports\\Database",
                       u"NumberOfYearToShift", u"4");
    const DbDateTime unshifted = VariantDateToDbDate(40000, 0);
    std::cerr << "to the host " << DbDateToVariantDate(unshifted) - 40000 << ", to the driver "
              << VariantDateToDbDate(40000).date - unshifted.date << '.';
  };
  EXPECT_EXIT((daysShifted(), std::exit(0)), testing::ExitedWithCode(0), "to the host 1461, to the driver -1461\\.");
}

}  // namespace
}  // namespace tv
