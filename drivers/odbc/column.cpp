#include "odbc/column.h"

#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <algorithm>
#include <charconv>
#include <cstring>

#include "driverkit/values.h"
#include "odbc/conversion.h"

namespace tv::odbc {
namespace {

// In bytes. A value that is longer than its cell is read again, whole.
constexpr std::size_t longestCell = 4096;

// The C types in which values of fixed size are fetched. Times are missing: they come as texts, since they may be spans
// of more than a day, or negative ones.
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
    {QEBooleanValue, SQL_C_UTINYINT, 1},  // as a bit, the driver of MariaDB takes values for null
    {QEDateValue, SQL_C_TYPE_DATE, sizeof(SQL_DATE_STRUCT)},
    {QEDatetimeValue, SQL_C_TYPE_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT)},
};

std::size_t terminatorSize(SQLSMALLINT bufferType) {
  return bufferType == SQL_C_WCHAR ? sizeof(SQLWCHAR) : bufferType == SQL_C_CHAR ? 1 : 0;
}

// The bytes that a literal such as X'41FF' stands for. Any other text is returned as it is.
std::string bytesOfLiteral(std::string_view text) {
  if (!text.starts_with("X'") || !text.ends_with('\'')) return std::string(text);
  std::string bytes((text.size() - 3) / 2, '\0');
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const char* digits = text.data() + 2 + 2 * i;
    std::uint8_t byte = 0;
    std::from_chars(digits, digits + 2, byte, 16);
    bytes[i] = static_cast<char>(byte);
  }
  return bytes;
}

std::u16string_view wideText(std::string_view bytes) {
  return {reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / sizeof(char16_t)};
}

template <class T>
T valueIn(std::string_view bytes) {
  T value;
  std::memcpy(&value, bytes.data(), sizeof value);
  return value;
}

// 0.1 rather than 0.10000000149, which 4 bytes hold of it.
double writtenNumber(float number) {
  char text[32];
  double result = number;
  std::from_chars(text, std::to_chars(text, std::end(text), number).ptr, result);
  return result;
}

}  // namespace

Column::Column(Statement& statement, SQLUSMALLINT ordinal, std::uint32_t wantedType, std::size_t offset)
    : ordinal_(ordinal), offset_(offset) {
  SQLCHAR ignoredName[256];  // drivers insist on a buffer for the name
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
  const std::uint32_t ownType = valueTypeOf(type_);
  valueType_ = wantedType == QEUnknownValue ? ownType : wantedType;

  const Source& source = statement.source();
  const auto plain = std::ranges::find(bufferTypes, valueType_, &BufferType::valueType);
  isPadded_ = (type_.type == SQL_CHAR || type_.type == SQL_WCHAR) && !source.isSqlite();
  isGuidInCapitals_ = type_.type == SQL_GUID && source.isPostgres();  // only PostgreSQL's driver does so
  mayHaveComma_ = isNumber(valueType_) && isNumber(ownType) && source.isPostgres();
  // In some locales, MariaDB's driver loses the fraction of a decimal that it makes a floating number.
  const bool isDecimal = type_.type == SQL_DECIMAL || type_.type == SQL_NUMERIC;
  // The column may have got another type since the engine described it. ODBC drivers would cut its values to the wanted
  // type without a word; a text tells whether they fit. A truth value fits any number.
  const bool mayNotFit = ownType != valueType_ && !(ownType == QEBooleanValue && isNumber(valueType_));
  const bool needsText = source.isSqlite() || mayNotFit || (source.isPostgres() && isDateOrTime(valueType_)) ||
                         (isDecimal && valueType_ == QENumberValue);
  if (plain != std::end(bufferTypes) && !needsText) {
    bufferType_ = plain->type;
    width_ = longest_ = plain->width;
    isVariable_ = false;
    return;
  }
  // Decimals come as texts, too, since those have all digits.
  bufferType_ = valueType_ == QEBlobValue                                         ? SQL_C_BINARY
                : isText(valueType_) && !source.givesUtf8() && !isGuidInCapitals_ ? SQL_C_WCHAR
                                                                                  : SQL_C_CHAR;
  const std::size_t characters = type_.size > 0 ? static_cast<std::size_t>(type_.size) + 1 : longestCell;
  width_ = std::min(characters, longestCell / 4) * 4;
  longest_ = width_ - terminatorSize(bufferType_);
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

void Column::setType(SQLSMALLINT type) {
  type_.type = type;
  type_.isUnsigned = false;
  valueType_ = valueTypeOf(type_);
}

void Column::bind(Statement& statement, std::byte* row) const {
  statement.call(SQLBindCol, ordinal_, bufferType_, static_cast<SQLPOINTER>(row + offset_ + sizeof(SQLLEN)),
                 static_cast<SQLLEN>(width_), reinterpret_cast<SQLLEN*>(row + offset_));
}

bool Column::write(std::byte* row, std::optional<std::string_view> value) const {
  const SQLLEN length = value ? static_cast<SQLLEN>(value->size()) : SQL_NULL_DATA;
  std::memcpy(row + offset_, &length, sizeof length);
  const bool fits = !value || value->size() <= longest_;
  if (value && fits) value->copy(reinterpret_cast<char*>(row + offset_ + sizeof length), value->size());
  return fits;
}

// A source doesn't count the padding when it compares texts, but another one would.
std::string_view Column::withoutPadding(std::string_view bytes) const {
  const std::string_view blank(" ", bufferType_ == SQL_C_WCHAR ? sizeof(char16_t) : 1);
  while (bytes.ends_with(blank)) bytes.remove_suffix(blank.size());
  return bytes;
}

std::optional<std::string> Column::readWhole(Statement& statement) const {
  std::string bytes;
  if (!statement.read(ordinal_, bufferType_, bytes)) return std::nullopt;
  return bytes;
}

void Column::convert(std::string_view bytes, std::uint32_t type, VARIANT& value) const {
  convert(bytes, value);
  if (type != valueType_ && type != QEUnknownValue) convertTo(value, type);
}

bool Column::write(std::string_view bytes, std::uint32_t type, FieldBuffer& buffer) const {
  if (type == QEStringValue && valueType_ == QEStringValue && !isGuidInCapitals_) {
    if (bufferType_ == SQL_C_WCHAR) buffer.writeText(wideText(bytes));
    else buffer.writeText(bytes);
    return true;
  }
  if (type == valueType_ && isDateOrTime(type)) {
    if (const auto value = dateTime(bytes)) {
      buffer.writeDateTime(*value, type);
      return true;
    }
  }
  Variant value;
  convert(bytes, type, value);
  return buffer.write(value, type);
}

std::optional<DbDateTime> Column::dateTime(std::string_view bytes) const {
  switch (bufferType_) {
    case SQL_C_TYPE_DATE:
      return dateTimeOf(valueIn<SQL_DATE_STRUCT>(bytes));
    case SQL_C_TYPE_TIMESTAMP:
      return dateTimeOf(valueIn<SQL_TIMESTAMP_STRUCT>(bytes));
    default:
      return parseDateTime(bytes);
  }
}

// What no date of a VARIANT can be comes as a text.
void Column::convertDate(std::string_view bytes, VARIANT& value) const {
  if (const auto date = dateTime(bytes)) return setDateTime(value, *date);
  if (bufferType_ == SQL_C_TYPE_DATE) return setText(value, textOf(valueIn<SQL_DATE_STRUCT>(bytes)));
  if (bufferType_ == SQL_C_TYPE_TIMESTAMP) return setText(value, textOf(valueIn<SQL_TIMESTAMP_STRUCT>(bytes)));
  setText(value, bytes);
}

void Column::convert(std::string_view bytes, VARIANT& value) const {
  if (isDateOrTime(valueType_)) return convertDate(bytes, value);
  if (isGuidInCapitals_) return setText(value, toLower(fromUtf8(bytes)));
  switch (bufferType_) {
    case SQL_C_UTINYINT:
      if (valueType_ == QEBooleanValue) {
        value.vt = VT_BOOL;
        value.boolVal = bytes[0] ? VARIANT_TRUE : VARIANT_FALSE;
        break;
      }
      [[fallthrough]];
    case SQL_C_STINYINT:
    case SQL_C_SSHORT:
    case SQL_C_USHORT:
    case SQL_C_SLONG:
    case SQL_C_ULONG:
      bytes.copy(reinterpret_cast<char*>(&value.llVal), bytes.size());
      value.vt = variantTypeOf(valueType_);
      break;
    case SQL_C_DOUBLE:
      value.vt = VT_R8;
      value.dblVal = valueIn<double>(bytes);
      if (type_.type == SQL_REAL) value.dblVal = writtenNumber(static_cast<float>(value.dblVal));
      break;
    case SQL_C_SBIGINT:
      return setInteger(value, valueIn<std::int64_t>(bytes));
    case SQL_C_UBIGINT:
      return setUnsigned(value, valueIn<std::uint64_t>(bytes));
    case SQL_C_BINARY:
      return setBlob(value, bytes);
    case SQL_C_WCHAR:
      return setText(value, wideText(bytes));
    default:
      // As an expression's value, a blob comes as a literal.
      if (valueType_ == QEBlobValue) return setBlob(value, bytesOfLiteral(bytes));
      if (mayHaveComma_ && bytes.find(',') != bytes.npos) {
        std::string number(bytes);
        std::ranges::replace(number, ',', '.');
        return setParsed(value, number, valueType_);
      }
      return setParsed(value, bytes, valueType_);
  }
}

std::vector<Column> columnsOf(Statement& statement, std::span<const std::uint32_t> wantedTypes) {
  std::vector<Column> columns;
  for (std::size_t i = 0; i < statement.columnCount(); ++i) {
    const std::uint32_t type = i < wantedTypes.size() ? wantedTypes[i] : QEUnknownValue;
    columns.emplace_back(statement, i + 1, type, i ? columns.back().end() : 0);
  }
  return columns;
}

}  // namespace tv::odbc
