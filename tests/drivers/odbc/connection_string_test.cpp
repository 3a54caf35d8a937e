#include <gtest/gtest.h>
#include <tvplatform/text.h>

#include <fstream>

#include "drivers/source_under_test.h"
#include "odbc/logon.h"

namespace tv {
namespace {

// What the source's own driver gets.
struct ConnectionStringForDriver : SourceUnderTest {
  std::string of(std::u16string_view properties) const {
    return toUtf8(odbc::Logon(*logonTo(properties), directory_.path().u16string()).connectionString());
  }
};

TEST_F(ConnectionStringForDriver, HasTheLastOfSeveralSpellings) {
  EXPECT_EQ(of(u"DRIVER=x;UID=ann;UserID=ben;User Name="), "DRIVER=x;UID=ben;");
  EXPECT_EQ(of(u"PWD=wrong;DRIVER=x;Password=right"), "DRIVER=x;PWD=right;");
  EXPECT_EQ(of(u"UID=ann;Connection String=\"DRIVER=x;UID=ben;PWD=y\";PWD=z"), "DRIVER=x;PWD=z;UID=ben;");
}

TEST_F(ConnectionStringForDriver, NamesTheServerAsItWasNamedLast) {
  EXPECT_EQ(of(u"DRIVER=x;Server=a"), "DRIVER=x;Server=a;");
  EXPECT_EQ(of(u"DRIVER=x;ServerName=a"), "DRIVER=x;ServerName=a;");
  EXPECT_EQ(of(u"DRIVER=x;Host=a"), "DRIVER=x;Host=a;SERVER=a;");
  EXPECT_EQ(of(u"DRIVER=x;Host=a;Server Name=b"), "DRIVER=x;SERVER=b;");
  EXPECT_EQ(of(u"DRIVER=x;Server=a;Host=b;ServerName=c;Host="), "DRIVER=x;ServerName=c;");
}

TEST_F(ConnectionStringForDriver, GoesOverTheFileDataSource) {
  std::ofstream(directory_.path() / "x.dsn") << "[ODBC]\nDRIVER=x\nHost=a\nUID=ann\nPort=1\n";
  EXPECT_EQ(of(u"User=ben;FILEDSN=x.dsn;ServerName=b"), "DRIVER=x;Port=1;ServerName=b;UID=ben;");
}

}  // namespace
}  // namespace tv
