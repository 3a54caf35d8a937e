#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "driverkit/driver.h"
#include "odbc/column.h"
#include "odbc/rows.h"
#include "odbc/stored_values.h"

namespace tv::odbc {

// The result of an executed statement as the engine sees it.
class Rowset final : public DriverRowset {
 public:
  struct Options {
    std::vector<std::uint32_t> types;  // what the engine takes the columns for, as far as it knows
    std::vector<Column> columns = {};  // empty: as the statement describes its result
    // The positions of columns whose type the source doesn't know. For each of them the result ends with an extra
    // column, which names the type of the row's value.
    std::vector<std::size_t> untyped;
    bool scrolls = false;
    std::uint32_t maximumRecords = 0;                // 0: no limit
    std::shared_ptr<StoredValues> values = nullptr;  // that the statement refers to
  };

  Rowset(std::shared_ptr<Statement> statement, const Options& options);

  std::vector<Owned<DbFieldInfo>> fetchRowsetFields() override;
  DbHandle bindToField(const DbBindInfo& field) override;  // a column's number from 1
  DbErr readRecord(std::uint32_t direction, DbHandle bookmark, bool isFirstRead) override;
  void readColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t size, VARIANT& value) override;
  Owned<DbFieldInfo> describeField(DbHandle binding) override;
  bool writeColumnValue(DbHandle binding, std::uint32_t type, std::uint32_t size, FieldBuffer& buffer) override;
  DbHandle getBookmark() override;  // a row's number
  std::uint32_t getNRecords() override;

  std::span<const Column> fields() const { return {columns_.data(), fieldCount_}; }
  // Leaves the statement to its next result. The rows stay.
  void detach() { rows_->detach(); }
  void cancel() { statement_->cancel(); }

 private:
  std::optional<std::string_view> currentValue(DbHandle binding);
  void learnTypes(std::span<const std::size_t> untyped);

  const std::shared_ptr<StoredValues> values_;  // outlives the statement
  const std::shared_ptr<Statement> statement_;
  std::vector<Column> columns_;
  std::size_t fieldCount_ = 0;
  std::optional<Rows> rows_;  // unless the result has no columns
  const bool scrolls_;
  const std::int64_t maximum_;
  std::int64_t position_ = 0;  // the current row's number, or the one beside the first or the last row
  bool hasRow_ = false;        // the last move reached a row
};

}  // namespace tv::odbc
