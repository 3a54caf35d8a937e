/*
 * Answers the host's questions about the ODBC driver by handing them to Connection, Logon or the
 * table of capabilities. The driver object itself keeps no state, and makeDriver creates it for
 * the host.
 */
#include "driverkit/driver.h"

#include <odbcinst.h>

#include "odbc/capabilities.h"
#include "odbc/connection.h"
#include "odbc/handle.h"
#include "odbc/logon.h"

namespace tv::odbc {
namespace {

class OdbcDriver final : public Driver {
 public:
  // The driver manager finds out where its settings are at its first use. A second thread that comes meanwhile finds
  // none, and then nobody does for 20 seconds. Both of its libraries, odbc and odbcinst, do so.
  OdbcDriver() {
    // Allocating an environment makes the odbc library find its settings, and the lookup below
    // does the same for odbcinst. The setting's value doesn't matter.
    const Handle environment(SQL_HANDLE_ENV, nullptr);
    char ignored[2];
    SQLGetPrivateProfileString("ODBC", "Pooling", "", ignored, sizeof ignored, "odbcinst.ini");
  }

  bool isThreadSafe() override { return true; }

  std::uint32_t getInfo(DriverConnection* connection, std::uint32_t code) override {
    auto* const odbc = static_cast<Connection*>(connection);
    if (odbc && code == DbInfo_ComparesTextsByLetter) return odbc->comparesTextsByLetter();
    // Without a connection there is no source, and `capability` gets null. A code that it has no
    // answer for ends as DbErr_NotImplemented.
    const Source* source = odbc ? odbc->source() : nullptr;
    if (const auto answer = capability(source, code)) return *answer;
    throw DriverError(DbErr_NotImplemented, u"");
  }
  std::u16string fetchDatabaseType() override { return u"ODBC"; }

  std::shared_ptr<DriverConnection> makeConnection() override { return std::make_shared<Connection>(); }

  bool matchLogonInfo(const DbLogonInfo& logon, const DbLogonInfo& other, std::u16string_view currentDirectory,
                      std::u16string_view otherDirectory, bool matchUser) override {
    // Each logon is resolved against its own directory, so the same relative file name in two
    // directories doesn't match.
    return Logon(logon, currentDirectory).matches(Logon(other, otherDirectory), matchUser);
  }
  Owned<DbLogonInfo> fetchLogonUIInfo(DriverConnection*, const DbLogonInfo& logon, std::u16string_view) override {
    return withMarkedPasswords(logon);
  }
  Owned<DbLogonInfo> updateLogonInfo(DriverConnection*, const DbLogonInfo& logon, std::u16string_view) override {
    return withMarkedPasswords(logon);
  }

  std::uint32_t canOpenDataFile(std::u16string_view file, std::u16string_view currentDirectory) override {
    // A file is either recognized by its first bytes or not at all, so nothing between 0 and 100
    // is returned.
    constexpr std::uint32_t certain = 100;
    return isDataFile(file, currentDirectory) ? certain : 0;
  }
};

}  // namespace
}  // namespace tv::odbc

std::unique_ptr<tv::Driver> tv::makeDriver() { return std::make_unique<odbc::OdbcDriver>(); }
