#pragma once

#include <tvplatform/text.h>

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "driverkit/records.h"

namespace tv::odbc {

// Where the properties of a logon lead to: a driver, a data source of this machine or a data file.
class Logon {
 public:
  // Throws a DriverError for what no connection string can hold.
  Logon(const DbLogonInfo& logon, std::u16string_view currentDirectory);

  std::u16string connectionString() const;
  // The data file or data source, for people.
  const std::u16string& sourceName() const { return sourceName_; }
  // What is said of a logon that leads nowhere; empty for others.
  std::u16string missingSource() const;
  std::u16string withoutPasswords(std::u16string text) const;

  // Whether both lead to the same place and, if asked for, as the same user.
  bool matches(const Logon& other, bool matchUser) const;

 private:
  using Keywords = std::map<std::u16string, std::u16string, LessNoCase>;

  void add(std::u16string_view name, std::u16string_view text);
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
  std::u16string sourceName_;
  std::filesystem::path dataFile_;
};

// What the engine is to keep of a logon: its properties, with the passwords marked.
Owned<DbLogonInfo> withMarkedPasswords(const DbLogonInfo& logon);

// Whether the file is a database that its ODBC driver opens by itself.
bool isDataFile(std::u16string_view file, std::u16string_view currentDirectory);

}  // namespace tv::odbc
