#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "odbc/statement.h"
#include "odbc/value_types.h"

namespace tv::odbc {

// A column of a result, with the memory that its values are fetched to.
class Column {
 public:
  // `wantedType` is what the engine takes the column for, when it knows.
  Column(Statement& statement, SQLUSMALLINT ordinal, std::uint32_t wantedType);

  const std::u16string& name() const { return name_; }
  Owned<DbFieldInfo> describe() const;

  // The bytes that a value takes in a block of rows.
  std::size_t width() const { return width_; }
  // Whether a value may be longer than that.
  bool canBeCut() const { return isVariable_; }

  void bind(Statement& statement, std::size_t rows);
  // For a column that isn't bound, after each fetch of a row.
  void fetchValue(Statement& statement);
  // For one that is.
  void forgetWholeValue() { wholeRow_ = noRow; }
  // A row of the block.
  void read(Statement& statement, std::size_t row, bool isOnlyRow, std::uint32_t type, VARIANT& value);

 private:
  static constexpr std::size_t noRow = -1;

  std::string_view bytes(Statement& statement, std::size_t row, bool isOnlyRow);
  void convert(std::string_view bytes, VARIANT& value) const;

  SQLUSMALLINT ordinal_;
  std::u16string name_;
  std::u16string typeName_;
  SourceType type_;
  std::uint32_t valueType_;
  SQLSMALLINT bufferType_;
  std::size_t width_;
  bool isVariable_;
  std::vector<std::byte> cells_;
  std::vector<SQLLEN> lengths_;
  std::string wholeValue_;  // of one row, whose value is longer than its cell
  std::size_t wholeRow_ = noRow;
};

}  // namespace tv::odbc
