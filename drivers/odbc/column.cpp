#include "odbc/column.h"

#include <algorithm>
#include <cstring>

#include "driverkit/values.h"
#include "odbc/conversion.h"

namespace tv::odbc {
namespace {

// Values that are longer than this are fetched again in one piece.
constexpr std::size_t longestCell = 4096;

struct BufferType {
  std::uint32_t valueType;
  SQLSMALLINT type;
  std::size_t width;
};
constexpr BufferType bufferTypes[] = {
    {QEInt8sValue, SQL_C_STINYINT, 1},
    {QEInt8uValue, SQL_C_UTINYINT, 1},
    {QEInt16sValue, SQL_C_SSHORT, 2},
    {QEInt16uValue, SQL_C_USHORT, 2},
    {QEInt32sValue, SQL_C_SLONG, 4},
    {QEInt32uValue, SQL_C_ULONG, 4},
    {QEInt64sValue, SQL_C_SBIGINT, 8},
    {QEInt64uValue, SQL_C_UBIGINT, 8},
    {QENumberValue, SQL_C_DOUBLE, 8},
    {QEBooleanValue, SQL_C_BIT, 1},
    {QEDateValue, SQL_C_TYPE_DATE, sizeof(SQL_DATE_STRUCT)},
    {QETimeValue, SQL_C_TYPE_TIME, sizeof(SQL_TIME_STRUCT)},
    {QEDatetimeValue, SQL_C_TYPE_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT)},
};

template <class T>
T valueIn(std::string_view bytes) {
  T value;
  std::memcpy(&value, bytes.data(), sizeof value);
  return value;
}

}  // namespace

Column::Column(Statement& statement, SQLUSMALLINT ordinal, std::uint32_t wantedType) : ordinal_(ordinal) {
  SQLCHAR ignoredName[256];  // drivers insist on giving it
  SQLSMALLINT ignored = 0;
  SQLULEN size = 0;
  SQLSMALLINT digits = 0;
  statement.call(SQLDescribeCol, ordinal, ignoredName, SQLSMALLINT{sizeof ignoredName}, &ignored, &type_.type, &size,
                 &digits, &ignored);
  type_.size = static_cast<std::int64_t>(size);
  type_.digits = digits;
  type_.name = statement.attributeText(ordinal, SQL_DESC_TYPE_NAME);
  type_.isUnsigned = statement.attribute(ordinal, SQL_DESC_UNSIGNED) == SQL_TRUE;
  name_ = statement.attributeText(ordinal, SQL_DESC_LABEL);
  valueType_ = wantedType == QEUnknownValue ? valueTypeOf(type_) : wantedType;

  const Source& source = statement.source();
  const auto plain = std::ranges::find(bufferTypes, valueType_, &BufferType::valueType);
  if (plain != std::end(bufferTypes) && !source.hasLooseTypes()) {
    bufferType_ = plain->type;
    width_ = plain->width;
    isVariable_ = false;
    return;
  }
  // Decimals come as texts, too, since those have all digits.
  const bool isText = valueType_ == QEStringValue || valueType_ == QEMemoValue;
  bufferType_ = valueType_ == QEBlobValue ? SQL_C_BINARY : isText && source.isWide() ? SQL_C_WCHAR : SQL_C_CHAR;
  const std::size_t characters = type_.size > 0 ? static_cast<std::size_t>(type_.size) + 1 : longestCell;
  width_ = std::min(characters, longestCell / 4) * 4;
  isVariable_ = true;
}

Owned<DbFieldInfo> Column::describe() const {
  Owned<DbFieldInfo> field;
  tv::setText(field->name, name_);
  describeType(*field, type_);
  if (field->valueType == valueType_) return field;
  field->valueType = valueType_;
  if (const std::size_t size = DbGetValueTypeSize(valueType_)) field->fieldSize = static_cast<std::uint32_t>(size);
  return field;
}

void Column::bind(Statement& statement, std::size_t rows) {
  cells_.assign(rows * width_, std::byte{});
  lengths_.assign(rows, SQL_NULL_DATA);
  statement.call(SQLBindCol, ordinal_, bufferType_, static_cast<SQLPOINTER>(cells_.data()), static_cast<SQLLEN>(width_),
                 lengths_.data());
}

void Column::fetchValue(Statement& statement) {
  const bool isNull = !statement.read(ordinal_, bufferType_, wholeValue_);
  lengths_.assign(1, isNull ? SQL_NULL_DATA : SQL_NO_TOTAL);
  wholeRow_ = 0;
}

void Column::read(Statement& statement, std::size_t row, bool isOnlyRow, std::uint32_t type, VARIANT& value) {
  if (lengths_[row] == SQL_NULL_DATA) return;
  convert(bytes(statement, row, isOnlyRow), value);
  if (type != valueType_ && type != QEUnknownValue) convertTo(value, type);
}

std::string_view Column::bytes(Statement& statement, std::size_t row, bool isOnlyRow) {
  if (wholeRow_ == row) return wholeValue_;
  const auto* cell = reinterpret_cast<const char*>(cells_.data()) + row * width_;
  if (!isVariable_) return {cell, width_};
  const std::size_t terminator = bufferType_ == SQL_C_WCHAR ? sizeof(SQLWCHAR) : bufferType_ == SQL_C_CHAR ? 1 : 0;
  const SQLLEN length = lengths_[row];
  if (length != SQL_NO_TOTAL && static_cast<std::size_t>(length) + terminator <= width_) {
    return {cell, static_cast<std::size_t>(length)};
  }
  if (!isOnlyRow) {
    statement.call(SQLSetPos, static_cast<SQLSETPOSIROW>(row + 1), SQLUSMALLINT{SQL_POSITION},
                   SQLUSMALLINT{SQL_LOCK_NO_CHANGE});
  }
  statement.read(ordinal_, bufferType_, wholeValue_);
  wholeRow_ = row;
  return wholeValue_;
}

void Column::convert(std::string_view bytes, VARIANT& value) const {
  switch (bufferType_) {
    case SQL_C_STINYINT:
    case SQL_C_UTINYINT:
    case SQL_C_SSHORT:
    case SQL_C_USHORT:
    case SQL_C_SLONG:
    case SQL_C_ULONG:
    case SQL_C_DOUBLE:
      bytes.copy(reinterpret_cast<char*>(&value.llVal), bytes.size());
      value.vt = variantTypeOf(valueType_);
      break;
    case SQL_C_SBIGINT:
      return setInteger(value, valueIn<std::int64_t>(bytes));
    case SQL_C_UBIGINT:
      return setUnsigned(value, valueIn<std::uint64_t>(bytes));
    case SQL_C_BIT:
      value.vt = VT_BOOL;
      value.boolVal = bytes[0] ? VARIANT_TRUE : VARIANT_FALSE;
      break;
    case SQL_C_TYPE_DATE:
      return setDate(value, valueIn<SQL_DATE_STRUCT>(bytes));
    case SQL_C_TYPE_TIME:
      return setTime(value, valueIn<SQL_TIME_STRUCT>(bytes));
    case SQL_C_TYPE_TIMESTAMP:
      return setTimestamp(value, valueIn<SQL_TIMESTAMP_STRUCT>(bytes));
    case SQL_C_BINARY:
      return setBlob(value, bytes);
    case SQL_C_WCHAR:
      return setText(value, {reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / sizeof(char16_t)});
    default:
      return setParsed(value, bytes, valueType_);
  }
}

}  // namespace tv::odbc
