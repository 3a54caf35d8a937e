/*
 * Turns logon properties into the connection string for the source's ODBC driver and checks the
 * text itself, without logging on. The properties go through odbc::Logon, which settles spellings
 * and merges in a nested string or a file data source. Most cases compare the whole string, so
 * order and spelling count as well as values. The directory matters only for finding the file data
 * source.
 */
#include <gtest/gtest.h>
#include <tvplatform/text.h>

#include <fstream>

#include "driverkit/properties.h"
#include "driverkit/values.h"
#include "drivers/source_under_test.h"
#include "odbc/logon.h"

namespace tv {
namespace {

// What the source's own driver gets.
struct ConnectionStringForDriver : SourceUnderTest {
  std::string of(const DbLogonInfo& logon) const {
    return toUtf8(odbc::Logon(logon, directory_.path().u16string()).connectionString());
  }
  std::string of(std::u16string_view properties) const { return of(*logonTo(properties)); }
};

TEST_F(ConnectionStringForDriver, HasTheLastOfSeveralSpellings) {
  // All three names mean the user. The later ben replaces ann, and the empty User Name at the end
  // doesn't remove it.
  EXPECT_EQ(of(u"DRIVER=x;UID=ann;UserID=ben;User Name="), "DRIVER=x;UID=ben;");
  EXPECT_EQ(of(u"PWD=wrong;DRIVER=x;Password=right"), "DRIVER=x;PWD=right;");
  // The nested string counts at the place where it stands: its ben comes after ann, but its y
  // comes before z.
  EXPECT_EQ(of(u"UID=ann;Connection String=\"DRIVER=x;UID=ben;PWD=y\";PWD=z"), "DRIVER=x;PWD=z;UID=ben;");
}

TEST_F(ConnectionStringForDriver, NamesTheServerAsItWasNamedLast) {
  EXPECT_EQ(of(u"DRIVER=x;Server=a"), "DRIVER=x;Server=a;");
  EXPECT_EQ(of(u"DRIVER=x;ServerName=a"), "DRIVER=x;ServerName=a;");
  // Host is kept and also repeated as SERVER, so a driver that knows just one of them gets the
  // name.
  EXPECT_EQ(of(u"DRIVER=x;Host=a"), "DRIVER=x;Host=a;SERVER=a;");
  EXPECT_EQ(of(u"DRIVER=x;Host=a;Server Name=b"), "DRIVER=x;SERVER=b;");
  // The empty Host is passed over, which leaves c as the last name given.
  EXPECT_EQ(of(u"DRIVER=x;Server=a;Host=b;ServerName=c;Host="), "DRIVER=x;ServerName=c;");
}

TEST_F(ConnectionStringForDriver, HasNumbersOfEveryKind) {
  const Owned<DbLogonInfo> logon = logonTo(u"DRIVER=x");
  const auto addNumber = [&](std::u16string_view name, std::uint32_t type, auto number) {
    Owned<DbProperty> property;
    setText(property->name, name);
    // makeValue reads the number through a bare pointer, so the C++ type has to have the size that
    // the type code stands for. Hence the explicit types below.
    std::swap(*property->value, *makeValue(type, &number));
    add(*logon->logonProperties, property.get());
  };
  addNumber(u"A", QEInt8uValue, std::uint8_t{200});
  addNumber(u"B", QEInt32sValue, -5432);
  addNumber(u"C", QEInt64uValue, std::uint64_t{1} << 40);
  addNumber(u"D", QENumberValue, 5432.0);
  addNumber(u"E", QENumberValue, 2.5);
  // Currency is a whole number of ten-thousandths: 25000 / 10000 = 2.5.
  addNumber(u"F", QECurrencyValue, std::int64_t{25000});
  addNumber(u"G", QEBooleanValue, std::uint16_t{1});
  EXPECT_EQ(of(*logon), "DRIVER=x;A=200;B=-5432;C=1099511627776;D=5432;E=2.5;F=2.5;G=1;");
}

TEST_F(ConnectionStringForDriver, GoesOverTheFileDataSource) {
  std::ofstream(directory_.path() / "x.dsn") << "[ODBC]\nDRIVER=x\nHost=a\nUID=ann\nPort=1\n";
  // The logon's server and user displace the file's Host and UID, though spelt differently. Port
  // has no rival and stays.
  EXPECT_EQ(of(u"User=ben;FILEDSN=x.dsn;ServerName=b"), "DRIVER=x;Port=1;ServerName=b;UID=ben;");
}

// So that a server that is gone without a word doesn't hold the host up.
TEST_F(ConnectionStringForDriver, HasTimeLimitsUnlessTheHostSetsThem) {
  constexpr const char* limits[] = {"KeepaliveInterval=10;", "KeepaliveTime=30;",
                                    "pqopt=connect_timeout=30 tcp_user_timeout=60000;", "CONN_TIMEOUT=30;"};
  // Gives one sign for each limit in the order above, + where it is in the string.
  const auto found = [&](std::u16string_view properties) {
    std::string text = of(properties), found;
    for (const char* limit : limits) found += text.find(limit) == text.npos ? '-' : '+';
    return found;
  };
  EXPECT_EQ(found(u"DRIVER=psqlodbcw.so"), "+++-");
  EXPECT_EQ(found(u"DRIVER=psqlodbcw.so;KeepaliveTime=5"), "+-+-");
  // A pqopt from the host keeps out all three limits, while a single keyword as in the line before
  // replaces only its own.
  EXPECT_EQ(found(u"DRIVER=psqlodbcw.so;pqopt=keepalives_idle=5"), "----");
  EXPECT_EQ(found(u"DRIVER=libmaodbc.so"), "---+");
  EXPECT_EQ(found(u"DRIVER=libmaodbc.so;Conn_Timeout=5"), "----");
}

}  // namespace
}  // namespace tv
