#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/connection_string.h"
#include "driver/db_dll.h"
#include "temporary_directory.h"

namespace tv {

// A data source that a driver under test reads: a new SQLite file, or whatever the environment variable
// TVQE_TEST_CONNECTION leads to. It is used as the engine does.
class SourceUnderTest : public testing::Test {
 protected:
  using Row = std::vector<Variant>;

  SourceUnderTest();
  ~SourceUnderTest() override;

  static Owned<DbLogonInfo> logonWith(std::span<const ConnectionStringPair> properties);
  // With the properties of a connection string.
  static Owned<DbLogonInfo> logonTo(std::u16string_view connectionString);
  const std::u16string& connectionString() const { return connectionString_; }

  // The tests know what these write differently, and take others for the standard's.
  bool isSqlite() const { return isSqlite_; }
  bool isPostgres() const { return version_.find("PostgreSQL") != version_.npos; }
  bool isMariaDb() const { return version_.find("MariaDB") != version_.npos; }
  // A name in the source's quotes.
  std::u16string quoted(std::u16string_view name) const;
  // A text as the driver writes it into commands.
  std::u16string literal(std::u16string_view text);
  std::u16string blobType() const { return isPostgres() ? u"BYTEA" : isMariaDb() ? u"LONGBLOB" : u"BLOB"; }
  std::u16string blob(std::u16string_view hexadecimal) const;

  // Runs a command and expects it to work.
  void run(const std::u16string& command);
  // Makes a table that is dropped at the end.
  void makeTable(const std::u16string& name, const std::u16string& columns);

  DbHandle open(const std::u16string& command, const DbQueryOptionsBlock* options = nullptr);
  std::vector<Owned<DbFieldInfo>> fields(DbHandle rowset);
  // Binds all fields, reads forward to the end and closes the rowset.
  std::vector<Row> readAll(DbHandle rowset);
  std::vector<Row> rows(const std::u16string& command) { return readAll(open(command)); }
  DbErr move(DbHandle rowset, DbReadDirection direction, DbHandle bookmark = 0);
  Variant value(DbHandle rowset, std::uint32_t ordinal);

  // The type and the value, for comparisons that tell the difference.
  static std::string show(const VARIANT& value);

  void expectNoError(DbErr status) const;
  std::string texts() const;  // of the last failure

  TemporaryDirectory directory_;
  std::shared_ptr<DbDll> driver_;
  DbHandle connection_ = 0;
  Owned<DbErrorInfo> error_;

 private:
  bool isSqlite_ = true;
  std::string version_;
  char16_t quotes_[2] = {u'"', u'"'};
  std::u16string connectionString_;
  std::vector<std::u16string> tables_;
};

}  // namespace tv
