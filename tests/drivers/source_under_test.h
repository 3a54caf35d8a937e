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

  // A value of a type that sources name differently.
  std::u16string blobType() const { return isSqlite_ ? u"BLOB" : u"BYTEA"; }
  std::u16string blob(std::u16string_view hexadecimal) const;
  bool isSqlite() const { return isSqlite_; }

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
  std::u16string connectionString_;
  std::vector<std::u16string> tables_;
};

}  // namespace tv
