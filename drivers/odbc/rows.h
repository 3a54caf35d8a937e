#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "odbc/row_file.h"

namespace tv::odbc {

// The rows of an executed statement, numbered from 1. They are fetched forward in blocks, of which the last
// one stays in memory. If the source would drop the remaining rows when another statement runs, that statement's thread
// first reads them to a file.
class Rows final : private PendingRows {
 public:
  // There are no rows behind the maximum.
  Rows(std::shared_ptr<Statement> statement, const std::vector<Column>& columns, std::int64_t maximum);
  ~Rows();

  // Whether the rows from the current block on can be gone back to, however many follow.
  void keepAll(bool keeps);

  // Makes a row the current one; false behind the last.
  bool goTo(std::int64_t number);
  bool isGone(std::int64_t number) const;
  // Reads all rows, and returns the last one's number.
  std::int64_t count();
  bool hasReadAll() const;
  // Reads all rows to a file, and leaves the statement to its next result.
  void detach();

  // Of the current row; none for a null. Valid until another row is current.
  std::optional<std::string_view> value(std::size_t column);

 private:
  void setAsideFor(const Statement& next) noexcept override;

  void fetchOn();
  // Adds a row at least, and up to the count, unless the rows have ended.
  void fetch(RowBlock& block, std::int64_t count);
  void askForMore();
  void read(RowBlock& block, std::int64_t count);
  void fetchArrays(RowBlock& block, std::int64_t end);
  void readCutValues(RowBlock& block, std::int64_t first);
  bool hasWholeRow(const std::byte* row) const;
  void bind(std::byte* row);
  void endReading();
  void endWithFailure() noexcept;  // keeps the exception that is being handled
  void readLongValues(RowBlock& block);
  void save(const RowBlock& block);
  void keepBlock();

  const std::shared_ptr<Statement> statement_;
  const std::vector<Column>& columns_;
  const std::int64_t maximum_;
  std::size_t boundColumns_ = 0;  // further columns are read with SQLGetData

  // Used by the thread that reads the rows. A thread in setAsideFor() leaves the rows of `block_` in place.
  RowBlock block_;
  std::int64_t rowsAtOnce_ = 1;
  const std::byte* row_ = nullptr;  // the current one
  std::int64_t number_ = 0;

  // The rest is used with the source locked.
  bool keepsAll_ = false;
  bool isBlockInFile_ = false;

  // The source writes the next row at `boundRow_` + `offset_`. Without `hasOffset_`, each row is bound anew.
  std::byte* boundRow_ = nullptr;
  SQLULEN offset_ = 0;
  bool hasOffset_ = false;
  std::vector<SQLUSMALLINT> rowStates_{SQL_ROW_SUCCESS};
  // One SQLFetch gives many rows, where no column is long.
  bool usesArrays_ = false;
  SQLULEN arraySize_ = 1;
  SQLULEN rowsInArray_ = 0;

  std::int64_t fetched_ = 0;
  std::int64_t asked_;            // how many rows the source was asked for, if they come in portions
  std::int64_t bytesPerRow_ = 1;  // in a portion, of the latest ones
  bool hasUnreadValues_ = false;  // the last fetched row may have cut values that are still to be read
  bool hasEnded_ = false;
  bool keepsCursor_ = false;    // open after the last row, since more results follow
  std::exception_ptr failure_;  // what ended the rows early
  std::optional<RowFile> file_;
};

}  // namespace tv::odbc
