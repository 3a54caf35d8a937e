#pragma once

#include <cstddef>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "driverkit/field_buffer.h"
#include "odbc/statement.h"
#include "odbc/value_types.h"

namespace tv::odbc {

// A column of a result. In a row, which is one piece of memory, it has a place for a value: the length,
// and behind it a cell, whose bytes are as the source writes them.
class Column {
 public:
  // `wantedType` is the engine's type of the field, or QEUnknownValue. `offset` is where the column's place begins in a
  // row.
  Column(Statement& statement, SQLUSMALLINT ordinal, std::uint32_t wantedType, std::size_t offset = 0);

  const std::u16string& name() const { return name_; }
  const SourceType& type() const { return type_; }
  std::uint32_t valueType() const { return valueType_; }
  Owned<DbFieldInfo> describe() const;
  // For an expression that the source describes without a type, once its values have shown one.
  void setType(SQLSMALLINT type);

  // canBeCut(): values vary in length, so one may exceed its cell. isLong(): the column's declared size allows that.
  bool canBeCut() const { return isVariable_; }
  bool isLong() const {
    return isVariable_ && (type_.size <= 0 || static_cast<std::size_t>(type_.size) * 4 > longest_);
  }

  // The offset in a row at which the next column's place begins.
  std::size_t end() const {
    return offset_ + sizeof(SQLLEN) + (width_ + alignof(SQLLEN) - 1) / alignof(SQLLEN) * alignof(SQLLEN);
  }
  void bind(Statement& statement, std::byte* row) const;

  bool isNull(const std::byte* row) const { return length(row) == SQL_NULL_DATA; }
  bool isCut(const std::byte* row) const {
    // A length that the source doesn't know is negative, too.
    return isVariable_ && !isNull(row) && static_cast<std::size_t>(length(row)) > longest_;
  }
  // How many bytes a value has, also a cut one if the source knows; 0 for a null.
  std::size_t size(const std::byte* row) const {
    return isNull(row) ? 0 : isVariable_ && length(row) >= 0 ? static_cast<std::size_t>(length(row)) : width_;
  }
  // The bytes of a value that is neither null nor cut.
  std::string_view cell(const std::byte* row) const {
    const std::size_t size = isVariable_ ? static_cast<std::size_t>(length(row)) : width_;
    const std::string_view bytes(reinterpret_cast<const char*>(row + offset_ + sizeof(SQLLEN)), size);
    return isPadded_ ? withoutPadding(bytes) : bytes;
  }
  // Puts a value into a row as a fetch would. One that doesn't fit its cell leaves only its length, and gives false.
  bool write(std::byte* row, std::optional<std::string_view> value) const;

  // Reads a value of any length in the source's current row; none for a null.
  std::optional<std::string> readWhole(Statement& statement) const;

  // Makes a value of the type from a cell's bytes; one that the type can't hold keeps another. `value` must be empty.
  void convert(std::string_view bytes, std::uint32_t type, VARIANT& value) const;
  // Converts a cell's bytes into a host's buffer; false if they make an empty value.
  bool write(std::string_view bytes, std::uint32_t type, FieldBuffer& buffer) const;

 private:
  SQLLEN length(const std::byte* row) const {
    SQLLEN length;
    std::memcpy(&length, row + offset_, sizeof length);
    return length;
  }
  std::string_view withoutPadding(std::string_view bytes) const;
  void convert(std::string_view bytes, VARIANT& value) const;
  void convertDate(std::string_view bytes, VARIANT& value) const;
  std::optional<DbDateTime> dateTime(std::string_view bytes) const;

  SQLUSMALLINT ordinal_;
  std::u16string name_;
  SourceType type_;
  std::uint32_t valueType_;
  SQLSMALLINT bufferType_;
  std::size_t width_;
  std::size_t longest_;  // in bytes, without the terminator: what fits the cell
  bool isVariable_;
  bool isPadded_;          // with blanks, up to a fixed length
  bool mayHaveComma_;      // in numbers: PostgreSQL's driver writes them as people do where the process runs
  bool isGuidInCapitals_;  // though the source has small letters
  std::size_t offset_;
};

// The columns of a statement's result, side by side in a row. Where `wantedTypes` is too short or has QEUnknownValue, a
// column has the type that the source describes.
std::vector<Column> columnsOf(Statement& statement, std::span<const std::uint32_t> wantedTypes);

}  // namespace tv::odbc
