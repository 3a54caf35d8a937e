#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "driverkit/driver.h"
#include "odbc/column.h"
#include "odbc/stored_values.h"

namespace tv::odbc {

// The rows of an executed statement. Forward, they come in blocks that are bound column by column;
// where the source scrolls, one at a time.
class Rowset final : public DriverRowset {
 public:
  struct Options {
    std::vector<std::uint32_t> types;  // what the engine takes the columns for, as far as it knows
    bool scrolls = false;
    std::uint32_t maximumRecords = 0;                // 0: no limit
    SQLUINTEGER getData = 0;                         // what SQLGetData can do (SQL_GETDATA_EXTENSIONS)
    std::shared_ptr<StoredValues> values = nullptr;  // that the statement refers to
  };

  Rowset(std::shared_ptr<Statement> statement, const Options& options);

  std::vector<Owned<DbFieldInfo>> fetchRowsetFields() override;
  DbHandle bindToField(const DbBindInfo& field) override;  // a column's number from 1
  DbErr readRecord(std::uint32_t direction, DbHandle bookmark, bool isFirstRead) override;
  void readColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t size, VARIANT& value) override;
  DbHandle getBookmark() override;
  std::uint32_t getNRecords() override;

  void cancel() { statement_->cancel(); }

 private:
  DbErr readForward(std::uint32_t direction);
  DbErr scroll(std::uint32_t direction, DbHandle bookmark);
  DbErr fetchAt(std::uint32_t direction, DbHandle bookmark);
  DbErr fetch(SQLSMALLINT orientation, std::int64_t offset);
  void bindColumns();

  const std::shared_ptr<StoredValues> values_;  // outlives the statement
  const std::shared_ptr<Statement> statement_;
  const bool scrolls_;
  const SQLUINTEGER getData_;
  SQLULEN recordsLeft_;  // until the limit
  std::vector<Column> columns_;
  std::size_t boundColumns_ = 0;         // those behind them are read with SQLGetData
  std::vector<SQLUSMALLINT> rowStates_;  // of the block; empty until the columns are bound
  SQLULEN rowsInBlock_ = 0;
  SQLULEN row_ = 0;
  std::uint64_t blocksRead_ = 0;
  std::optional<DriverError> failure_;  // that ended the reading forward

  enum class Place { beforeFirst, onRow, afterLast };
  Place place_ = Place::beforeFirst;  // where the source scrolls
  // Where the source scrolls: the row's number from 1, or counted back from the last one, which is -1.
  std::int64_t position_ = 0;
};

}  // namespace tv::odbc
