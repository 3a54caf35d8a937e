/*
 * Writes database values as SQL text: numbers, quoted texts, dates, blobs and lists.
 * writeLiteral() settles empty values and lists, calling itself for the items of a list, and hands
 * a single value to singleLiteral(), which picks the format by the type that the value itself has.
 * The type asked for matters only for dates and for empty values. dateTimeText() gives the bare
 * date format that dateLiteral() puts in quotes.
 */
#include "odbc/sql/literals.h"

#include <tvplatform/memory.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <span>

#include "driverkit/dates.h"
#include "driverkit/driver.h"
#include "driverkit/values.h"

namespace tv::odbc {
namespace {

template <class T>
const T& as(const DbValue& value) {
  // Nothing is checked here: the caller must know from valueType or valueKind that the data is a
  // T, and that it isn't null.
  return *static_cast<const T*>(value.data);
}

std::u16string textLiteral(const Dialect& dialect, std::u16string_view text, bool quoteStrings) {
  std::u16string result;
  if (quoteStrings) result += u'\'';
  for (const char16_t character : text) {
    // Such a character is doubled even when the caller adds the quotes: O'Neil becomes O''Neil
    // either way.
    const bool hasMeaning = character == u'\'' || (character == u'\\' && dialect.hasBackslashEscapes);
    result.append(hasMeaning ? 2 : 1, character);
  }
  if (quoteStrings) result += u'\'';
  return result;
}

std::u16string decimalLiteral(const DECIMAL& decimal) {
  Bstr text;
  // Any failure of the conversion is reported as a lack of memory.
  if (FAILED(VarBstrFromDec(&decimal, 0, 0, text.put()))) throw std::bad_alloc();
  return text.str();
}

std::u16string currencyLiteral(std::int64_t amount) {
  DECIMAL decimal{};
  decimal.scale = 4;
  decimal.sign = amount < 0 ? 0x80 : 0;
  // Amounts count ten-thousandths, so that -12345 is written as -1.2345. The sign is changed after
  // the cast to unsigned, because the least 64-bit number has no positive counterpart.
  decimal.Lo64 = amount < 0 ? -static_cast<std::uint64_t>(amount) : amount;
  return decimalLiteral(decimal);
}

// Always quoted: 2026-12-31 would be a subtraction otherwise.
std::u16string dateLiteral(const Dialect& dialect, std::uint32_t type, const DbDateTime& value) {
  const std::u16string text = dateTimeText(type, value);
  // SQLite gets a plain quoted text, other sources an ODBC escape such as {d '2026-12-31'}.
  if (dialect.isSqlite) return textLiteral(dialect, text, true);
  const std::u16string_view kind = type == QEDateValue ? u"d" : type == QETimeValue ? u"t" : u"ts";
  return u"{" + std::u16string(kind) + u" '" + text + u"'}";
}

std::u16string blobLiteral(HGLOBAL block) {
  static constexpr char16_t digits[] = u"0123456789ABCDEF";
  std::u16string result = u"X'";
  const auto* bytes = static_cast<const std::uint8_t*>(GlobalLock(block));
  // A block that can't be locked counts as empty and gives X''.
  for (const std::uint8_t byte : std::span(bytes, bytes ? GlobalSize(block) : 0)) {
    result += digits[byte >> 4];
    result += digits[byte & 15];
  }
  GlobalUnlock(block);
  return result + u"'";
}

std::u16string singleLiteral(const Dialect& dialect, const DbValue& value, std::uint32_t type, bool quoteStrings) {
  switch (value.valueType) {
    case QEInt8sValue:
      return toText(std::int64_t{as<std::int8_t>(value)});
    case QEInt8uValue:
      return toText(std::int64_t{as<std::uint8_t>(value)});
    case QEInt16sValue:
      return toText(std::int64_t{as<std::int16_t>(value)});
    case QEInt16uValue:
      return toText(std::int64_t{as<std::uint16_t>(value)});
    case QEInt32sValue:
      return toText(std::int64_t{as<std::int32_t>(value)});
    case QEInt32uValue:
      return toText(std::int64_t{as<std::uint32_t>(value)});
    case QEInt64sValue:
      return toText(as<std::int64_t>(value));
    case QEInt64uValue:
      return toText(as<std::uint64_t>(value), 10);
    case QENumberValue:
      // Infinity and NaN have no literal.
      return std::isfinite(as<double>(value)) ? toText(as<double>(value)) : u"NULL";
    case QECurrencyValue:
      return currencyLiteral(as<std::int64_t>(value));
    case QEDecimalValue:
      return decimalLiteral(as<DECIMAL>(value));
    case QEBooleanValue:
      return as<std::uint16_t>(value) == 1 ? u"1" : u"0";
    case QEDateValue:
    case QETimeValue:
    case QEDatetimeValue:
      // The type asked for decides the form: a date with a time, written as QEDateValue, loses its
      // time.
      return dateLiteral(dialect, isDateOrTime(type) ? type : value.valueType, as<DbDateTime>(value));
    case QEStringValue:
    case QEMemoValue:
      return textLiteral(dialect, static_cast<const char16_t*>(value.data), quoteStrings);
    case QEBlobValue:
      return blobLiteral(as<HGLOBAL>(value));
    default:
      throw DriverError(DbErr_UnsupportedType, u"SQL has no literals for values of this type.");
  }
}

}  // namespace

std::u16string dateTimeText(std::uint32_t type, const DbDateTime& value) {
  std::string text;
  char part[40];
  const auto append = [&](const char* format, auto... numbers) {
    text.append(part, std::snprintf(part, sizeof part, format, numbers...));
  };
  if (type != QETimeValue) {
    const CalendarDate date = SplitDbDate(value.date);
    append("%04d-%02d-%02d", date.year, date.month, date.day);
  }
  if (type == QEDatetimeValue) text += ' ';
  if (type != QEDateValue) {
    // A negative time is written as midnight.
    const ClockTime time = SplitDbTime(std::max(value.time, 0));
    append("%02d:%02d:%02d", time.hour, time.minute, time.second);
    // Cut, not rounded: 5,999,999 nanoseconds give .005, and 999,999 give no fraction.
    if (const std::uint32_t milliseconds = value.nanoseconds / 1'000'000) append(".%03u", milliseconds);
  }
  return fromUtf8(text);
}

std::u16string writeLiteral(const Dialect& dialect, const DbValue& value, std::uint32_t valueType, bool quoteStrings) {
  // Where the caller adds the quotes, NULL would turn into a text of four letters, so an empty
  // text stands for it.
  if (value.valueKind == DbValueKind_None || !value.data) return isText(valueType) && !quoteStrings ? u"" : u"NULL";
  if (value.valueKind == DbValueKind_Single) return singleLiteral(dialect, value, valueType, quoteStrings);
  if (value.valueKind != DbValueKind_List) {
    throw DriverError(DbErr_InvalidArgument, u"Only single values and lists can be written as literals.");
  }
  const auto& list = as<DbValueList>(value);
  std::u16string result;
  for (const DbValue* item : std::span(list.items, list.count)) {
    // Null items are left out. The result stays empty until an item is written, which tells where
    // the opening parenthesis belongs.
    if (!item) continue;
    result += result.empty() ? u"(" : u", ";
    result += writeLiteral(dialect, *item, valueType, true);
  }
  // SQL has no empty list in general, and IN (NULL) matches nothing.
  return result.empty() ? u"(NULL)" : result + u")";
}

}  // namespace tv::odbc
