#pragma once

#include <tvplatform/text.h>

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "driverkit/records.h"

namespace tv::odbc {

// Turns the properties of a logon into the keywords of an ODBC connection string. They name an ODBC driver, a data
// source (DSN) that is set up on this machine, or a data file. Of several names for one thing the last one counts.
class Logon {
 public:
  // Throws a DriverError for a name or value that a connection string can't hold, or a file DSN that can't be read.
  Logon(const DbLogonInfo& logon, std::u16string_view currentDirectory);

  std::u16string connectionString() const;
  // The data file, DSN, server or database, to be shown to users.
  const std::u16string& sourceName() const { return sourceName_; }
  // The error text for a logon that names no source, or a data file that can't be read; otherwise empty.
  std::u16string missingSource() const;
  // The text with *** in place of each secret of this logon.
  std::u16string withoutPasswords(std::u16string text) const;

  // Whether both have the same keywords and values. The user and the secrets count only with `matchUser`.
  bool matches(const Logon& other, bool matchUser) const;

 private:
  using Keywords = std::map<std::u16string, std::u16string, LessNoCase>;

  void addProperties(const DbPropertyCollection& properties);
  // `isNative`: an ODBC text has it so, without braces.
  void add(std::u16string_view name, std::u16string_view text, bool isNative = false);
  void addConnectionString(std::u16string_view text);
  void addFileDsn(const std::filesystem::path& path);
  void findDataFile(std::u16string_view currentDirectory);
  void useDataFile(const std::filesystem::path& path);
  void suitDriver();

  std::u16string value(std::u16string_view name) const;
  std::u16string take(std::u16string_view name);
  std::vector<std::u16string> secrets() const;
  Keywords withoutCredentials() const;

  Keywords keywords_;
  std::u16string serverKeyword_ = u"SERVER";  // as the logon has it: some drivers know Host and ServerName as others
  bool decodesPassword_ = false;              // whether + and % mean something to the driver outside of braces
  bool isPasswordNative_ = false;             // then they do
  std::u16string sourceName_;
  std::filesystem::path dataFile_;
};

// A copy of the logon for the engine to keep, in which passwords have the attribute that hides them from hosts.
Owned<DbLogonInfo> withMarkedPasswords(const DbLogonInfo& logon);

// Whether the file is an SQLite database, the one kind of file that needs no DSN or DRIVER.
bool isDataFile(std::u16string_view file, std::u16string_view currentDirectory);

}  // namespace tv::odbc
