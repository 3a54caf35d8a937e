/*
 * Carries values between the engine's form and the buffers that ODBC binds. The constructor copies
 * the value into `bytes_` and picks a C type, an SQL type, a size and a number of digits for it;
 * for an output it then widens a text buffer. bind() hands the addresses of the buffer and of
 * `length_` to the driver, and once the statement has run, result() reads what the driver left in
 * them. `bufferType_` decides how result() reads the bytes, so it must agree with what was bound.
 */
#include "odbc/parameter.h"

#include <tvplatform/memory.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/parameters.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory>

#include "driverkit/dates.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"
#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

constexpr std::size_t longestVarchar = 4000;

template <class T>
const T& as(const void* data) {
  return *static_cast<const T*>(data);
}

SQL_DATE_STRUCT dateOf(const DbDateTime& value) {
  const CalendarDate date = SplitDbDate(value.date);
  return {static_cast<SQLSMALLINT>(date.year), static_cast<SQLUSMALLINT>(date.month),
          static_cast<SQLUSMALLINT>(date.day)};
}

// A negative time counts as midnight.
SQL_TIME_STRUCT timeOf(const DbDateTime& value) {
  const ClockTime time = SplitDbTime(std::max(value.time, 0));
  return {static_cast<SQLUSMALLINT>(time.hour), static_cast<SQLUSMALLINT>(time.minute),
          static_cast<SQLUSMALLINT>(time.second)};
}

DECIMAL makeDecimal(std::uint64_t magnitude, std::uint8_t scale, bool isNegative) {
  DECIMAL decimal{};
  decimal.scale = scale;
  decimal.sign = isNegative ? 0x80 : 0;
  decimal.Lo64 = magnitude;
  return decimal;
}

std::string textOfDecimal(const DECIMAL& decimal) {
  Bstr text;
  if (FAILED(VarBstrFromDec(&decimal, 0, 0, text.put()))) throw std::bad_alloc();
  return toUtf8(text.view());
}

SQLSMALLINT directionOf(const DbParameterInfo& description) {
  switch (description.direction) {
    case QEOutputParameter:
    case QEReturnValueParameter:
      return SQL_PARAM_OUTPUT;
    case QEInputOutputParameter:
      return SQL_PARAM_INPUT_OUTPUT;
    default:
      return SQL_PARAM_INPUT;
  }
}

// An upper bound of 9 means 10 bytes, and -1, that of an empty array, none. The guard frees the
// block on return, also when makeValue() throws.
Owned<DbValue> makeBlobValue(SAFEARRAY* array) {
  std::int32_t last = -1;
  SafeArrayGetUBound(array, 1, &last);
  const auto size = static_cast<std::size_t>(last + 1);
  const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, size);
  if (!block) throw std::bad_alloc();
  std::memcpy(GlobalLock(block), ArrayAccess<char>(array).data(), size);
  GlobalUnlock(block);
  const std::unique_ptr<void, decltype(&GlobalFree)> owner(block, GlobalFree);
  return makeValue(QEBlobValue, &block);
}

}  // namespace

bool isInput(const DbParameterInfo& description) { return directionOf(description) != SQL_PARAM_OUTPUT; }

bool isOutput(const DbParameterInfo& description) { return directionOf(description) != SQL_PARAM_INPUT; }

Owned<DbValue> outputOf(const VARIANT& value) {
  switch (value.vt) {
    case VT_EMPTY:
      return {};
    case VT_BSTR:
      return makeTextValue(view(value.bstrVal));
    case VT_DECIMAL:
      // A DECIMAL fills the whole VARIANT, with `vt` in its reserved field, so the address of one
      // is that of the other.
      return makeValue(QEDecimalValue, &value);
    case VT_R8:
      return makeValue(QENumberValue, &value.dblVal);
    case VT_BOOL: {
      const std::uint16_t isTrue = value.boolVal != VARIANT_FALSE;
      return makeValue(QEBooleanValue, &isTrue);
    }
    case VT_DATE: {
      const DbDateTime dateTime = VariantDateToDbDate(value.date);
      return makeValue(QEDatetimeValue, &dateTime);
    }
    case VT_ARRAY | VT_UI1:
      return makeBlobValue(value.parray);
    default: {  // a whole number or an amount of money
      // The search runs through the value types up to QECurrencyValue, where it stops even without
      // a match. The members of the union share one address, so `llVal` also stands for the
      // narrower ones.
      std::uint32_t type = QEInt8sValue;
      while (type < QECurrencyValue && variantTypeOf(type) != value.vt) ++type;
      return makeValue(type, &value.llVal);
    }
  }
}

// An empty value keeps the members' defaults, a null bound as text. makeRoom() comes last, as it
// enlarges the buffer that take() has filled. `description` is there whenever isOutput() holds,
// because without it the direction stays that of an input.
Parameter::Parameter(const Source& source, const DbValue& value, const DbParameterInfo* description) {
  if (description) direction_ = directionOf(*description);
  if (value.valueKind == DbValueKind_Single) {
    take(source, value.valueType, value.data);
  } else if (value.valueKind != DbValueKind_None) {
    throw DriverError(DbErr_InvalidArgument, u"Only single values can be parameters.");
  }
  if (isOutput()) makeRoom(source, *description);
}

template <class T>
void Parameter::takePlain(SQLSMALLINT bufferType, SQLSMALLINT type, const T& value) {
  bufferType_ = bufferType;
  type_ = type;
  bytes_.assign(reinterpret_cast<const char*>(&value), sizeof value);
  length_ = sizeof value;
}

// Small integers are widened to 32 bits and unsigned 32-bit ones to 64, so that no value changes
// its sign. Every case but the blob returns or throws, so the lines below the switch see only
// blobs.
void Parameter::take(const Source& source, std::uint32_t type, const void* data) {
  const auto takeInteger = [&](std::int64_t value) { takePlain(SQL_C_SBIGINT, SQL_BIGINT, value); };
  const auto takeSmall = [&](std::int32_t value) { takePlain(SQL_C_SLONG, SQL_INTEGER, value); };
  switch (type) {
    case QEInt8sValue:
      return takeSmall(as<std::int8_t>(data));
    case QEInt8uValue:
      return takeSmall(as<std::uint8_t>(data));
    case QEInt16sValue:
      return takeSmall(as<std::int16_t>(data));
    case QEInt16uValue:
      return takeSmall(as<std::uint16_t>(data));
    case QEInt32sValue:
      return takeSmall(as<std::int32_t>(data));
    case QEInt32uValue:
      return takeInteger(as<std::uint32_t>(data));
    case QEInt64sValue:
      return takeInteger(as<std::int64_t>(data));
    case QEInt64uValue:
      return takeDecimal(source, makeDecimal(as<std::uint64_t>(data), 0, false));
    case QENumberValue:
      return takePlain(SQL_C_DOUBLE, SQL_DOUBLE, as<double>(data));
    case QECurrencyValue: {
      const std::int64_t amount = as<std::int64_t>(data);
      // Currency is a count of ten-thousandths: -12345 becomes magnitude 12345 with scale 4, so
      // -1.2345. Negating the unsigned number also works for the lowest amount, whose magnitude no
      // signed 64-bit number holds.
      const auto magnitude = static_cast<std::uint64_t>(amount);
      return takeDecimal(source, makeDecimal(amount < 0 ? -magnitude : magnitude, 4, amount < 0));
    }
    case QEDecimalValue:
      return takeDecimal(source, as<DECIMAL>(data));
    case QEBooleanValue:
      return takePlain(SQL_C_BIT, SQL_BIT, static_cast<std::uint8_t>(as<std::uint16_t>(data) == 1));
    case QEDateValue:
    case QETimeValue:
    case QEDatetimeValue:
      return takeDateTime(source, type, as<DbDateTime>(data));
    case QEStringValue:
    case QEMemoValue:
      return takeText(source, static_cast<const char16_t*>(data));
    case QEBlobValue: {
      HGLOBAL block = as<HGLOBAL>(data);
      bufferType_ = SQL_C_BINARY;
      type_ = SQL_LONGVARBINARY;
      bytes_.assign(static_cast<const char*>(GlobalLock(block)), GlobalSize(block));
      GlobalUnlock(block);
      break;
    }
    default:
      throw DriverError(DbErr_UnsupportedType, u"The data source has no such type of parameter.");
  }
  size_ = std::max<SQLULEN>(bytes_.size(), 1);
  length_ = static_cast<SQLLEN>(bytes_.size());
}

// `size_` counts UTF-16 units but `length_` bytes: "Zoë" has size 3, and length 6 as wide text or
// 4 as UTF-8. An empty text has length 0, which sets it apart from a null, and still size 1.
void Parameter::takeText(const Source& source, std::u16string_view text) {
  requireWellFormed(text);
  const bool isLong = text.size() > longestVarchar;
  size_ = std::max<SQLULEN>(text.size(), 1);
  // MariaDB's driver mangles some wide letters, such as a capital O with a stroke.
  if (!source.givesUtf8()) {
    bufferType_ = SQL_C_WCHAR;
    type_ = isLong ? SQL_WLONGVARCHAR : SQL_WVARCHAR;
    bytes_.assign(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
  } else {
    bufferType_ = SQL_C_CHAR;
    type_ = isLong ? SQL_LONGVARCHAR : SQL_VARCHAR;
    bytes_ = toUtf8(text);
  }
  length_ = static_cast<SQLLEN>(bytes_.size());
}

// A source that compares values by the types they come in gets numbers as numbers.
void Parameter::takeDecimal(const Source& source, const DECIMAL& decimal) {
  // `Hi32` and `Lo64` are the magnitude without its sign. So 42 goes as a BIGINT, but 4.2, with
  // scale 1, goes as a text or, for SQLite, as a double.
  const bool isInteger = decimal.scale == 0 && decimal.Hi32 == 0 && decimal.Lo64 <= INT64_MAX;
  if (isInteger) {
    const auto value = static_cast<std::int64_t>(decimal.Lo64);
    return takePlain(SQL_C_SBIGINT, SQL_BIGINT, decimal.sign ? -value : value);
  }
  const std::string text = textOfDecimal(decimal);
  if (source.isSqlite()) {
    double number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return takePlain(SQL_C_DOUBLE, SQL_DOUBLE, number);
  }
  bufferType_ = SQL_C_CHAR;
  type_ = SQL_DECIMAL;
  bytes_ = text;
  length_ = static_cast<SQLLEN>(text.size());
  digits_ = decimal.scale;
  // Sign and point don't count: -12.345 has size 5 and 3 digits behind the point. The size is
  // never less than the scale.
  size_ = std::max<SQLULEN>(std::ranges::count_if(text, [](char c) { return c >= '0' && c <= '9'; }), digits_);
}

void Parameter::takeDateTime(const Source& source, std::uint32_t type, const DbDateTime& dateTime) {
  // SQLite compares dates and times as texts, and elsewhere ODBC's form of a time has no fraction.
  const bool needsText = source.isSqlite() || (type == QETimeValue && dateTime.nanoseconds);
  if (needsText) return takeText(source, dateTimeText(type, dateTime));
  const SQL_DATE_STRUCT date = dateOf(dateTime);
  const SQL_TIME_STRUCT time = timeOf(dateTime);
  if (type == QEDateValue) {
    takePlain(SQL_C_TYPE_DATE, SQL_TYPE_DATE, date);
    size_ = 10;
  } else if (type == QETimeValue) {
    takePlain(SQL_C_TYPE_TIME, SQL_TYPE_TIME, time);
    size_ = 8;
  } else {
    // The fraction is cut to milliseconds, as `digits_` promises the driver only 3 places:
    // 123456789 becomes 123000000.
    const std::uint32_t milliseconds = dateTime.nanoseconds / 1'000'000;
    takePlain(SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP,
              SQL_TIMESTAMP_STRUCT{date.year, date.month, date.day, time.hour, time.minute, time.second,
                                   milliseconds * 1'000'000});
    size_ = 23;
    digits_ = 3;
  }
}

// For an output parameter, whose value may come back longer than it was sent.
void Parameter::makeRoom(const Source& source, const DbParameterInfo& description) {
  // Decimals and currency stay texts: a zero would go through takeDecimal() as a BIGINT, which has
  // no room for the fraction of an output. For a blob the zero would be a null handle.
  const bool isPlain = DbGetValueTypeSize(description.valueType) && description.valueType != QEDecimalValue &&
                       description.valueType != QECurrencyValue && description.valueType != QEBlobValue;
  if (length_ == SQL_NULL_DATA && isPlain) {
    // A null says nothing of its type, so a zero of the described type sets up the buffer and its
    // types; then the parameter becomes null again.
    const std::uint64_t zero[2] = {};
    take(source, description.valueType, zero);
    length_ = SQL_NULL_DATA;
  }
  if (bufferType_ != SQL_C_CHAR && bufferType_ != SQL_C_WCHAR) return;
  size_ = std::max<SQLULEN>({size_, description.fieldSize, longestVarchar});
  // Four bytes hold the longest character of UTF-8, and one more place is for the terminator: size
  // 4000 gives 4001 * 4 = 16004 bytes. `length_` still tells the length of the value sent.
  bytes_.resize((size_ + 1) * 4);
}

// `length_` goes both ways: it tells the length or null of the input, and then that of the output.
void Parameter::bind(Statement& statement, SQLUSMALLINT ordinal) {
  statement.call(SQLBindParameter, ordinal, direction_, bufferType_, type_, size_, digits_,
                 static_cast<SQLPOINTER>(bytes_.data()), static_cast<SQLLEN>(bytes_.size()), &length_);
}

// The type follows the buffer, not the description, so an 8-bit integer comes back as a 32-bit
// one, and a decimal that was bound as text as a text.
Owned<DbValue> Parameter::result() const {
  if (length_ == SQL_NULL_DATA) return {};
  const void* data = bytes_.data();
  switch (bufferType_) {
    case SQL_C_SLONG:
      return makeValue(QEInt32sValue, data);
    case SQL_C_SBIGINT:
      return makeValue(QEInt64sValue, data);
    case SQL_C_DOUBLE:
      return makeValue(QENumberValue, data);
    case SQL_C_BIT: {
      const auto isTrue = static_cast<std::uint16_t>(bytes_[0] != 0);
      return makeValue(QEBooleanValue, &isTrue);
    }
    case SQL_C_TYPE_DATE: {
      const auto& date = as<SQL_DATE_STRUCT>(data);
      const DbDateTime value{.date = MakeDbDate(date.year, date.month, date.day)};
      return makeValue(QEDateValue, &value);
    }
    case SQL_C_TYPE_TIME: {
      const auto& time = as<SQL_TIME_STRUCT>(data);
      const DbDateTime value{.time = MakeDbTime(time.hour, time.minute, time.second)};
      return makeValue(QETimeValue, &value);
    }
    case SQL_C_TYPE_TIMESTAMP: {
      const auto& time = as<SQL_TIMESTAMP_STRUCT>(data);
      const DbDateTime value{MakeDbDate(time.year, time.month, time.day),
                             MakeDbTime(time.hour, time.minute, time.second), time.fraction};
      return makeValue(QEDatetimeValue, &value);
    }
    case SQL_C_WCHAR:
      return makeTextValue({static_cast<const char16_t*>(data), length_ / sizeof(char16_t)});
    default:
      return makeTextValue(fromUtf8({bytes_.data(), static_cast<std::size_t>(length_)}));
  }
}

}  // namespace tv::odbc
