/*
 * Fills VARIANTs from what a data source delivers: binary numbers, dates and blobs have setters of
 * their own, while numbers that arrive as text go through setParsed. Depending on the type, that
 * makes an exact DECIMAL, a narrower integer or a double, and a text that is no number stays a
 * text. The parsers write to the VARIANT only once they have succeeded, so a failed attempt leaves
 * it untouched for the next one. Dates outside the years of a VARIANT date give nothing, and
 * fractions of a second are cut to milliseconds.
 */
#include "odbc/conversion.h"

#include <tvplatform/text.h>
#include <tvplatform/values.h>
#include <tvqe/value_types.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

#include "driverkit/dates.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"

namespace tv::odbc {
namespace {

void setMagnitude(VARIANT& value, std::uint64_t magnitude, bool isNegative) {
  DECIMAL decimal{};
  decimal.sign = isNegative ? 0x80 : 0;
  decimal.Lo64 = magnitude;
  setDecimal(value, decimal);
}

// The year is checked before MakeDbDate is called, so 99 and 10000 end as noDbDate, which the
// callers turn into an empty optional.
std::int32_t makeDate(int year, int month, int day) {
  return year >= 100 && year <= 9999 ? MakeDbDate(year, month, day) : noDbDate;
}

// Pads with zeros after the sign and never cuts: 7 in 2 digits gives 07, -5 in 4 gives -0005, and
// 12345 in 4 stays whole, since std::min keeps the count of zeros from wrapping below zero.
std::u16string digits(std::int32_t number, std::size_t count) {
  const std::u16string text = toText(std::int64_t{std::abs(number)});
  return (number < 0 ? u"-" : u"") + std::u16string(count - std::min(count, text.size()), u'0') + text;
}

std::uint32_t wholeMilliseconds(std::uint32_t nanoseconds) { return nanoseconds - nanoseconds % 1'000'000; }

std::optional<double> parseDouble(std::string_view text) {
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The number must use up the whole text, so 12abc is refused. from_chars moves `end` past a
  // number that is out of range too, which lets the next check see it.
  if (end != text.data() + text.size()) return std::nullopt;
  // A source that rounds the largest double to fewer digits writes a number beyond it.
  const bool isTooLarge = error == std::errc::result_out_of_range && text.find("e-") == text.npos;
  if (isTooLarge) return std::copysign(std::numeric_limits<double>::max(), text.starts_with('-') ? -1.0 : 1.0);
  // A number too close to zero, such as 1e-400, is out of range as well and gives none.
  return error == std::errc{} ? std::optional(number) : std::nullopt;
}

// The quick way, for a plain decimal number whose digits fit 64 bits. False for any other text.
bool setShortDecimal(VARIANT& value, std::string_view text) {
  DECIMAL decimal{};
  if (text.starts_with('-')) {
    decimal.sign = 0x80;
    text.remove_prefix(1);
  }
  // Nineteen digits make at most 9,999,999,999,999,999,999, which is below 2^64, so Lo64 can't
  // overflow. The sign is already gone and doesn't count, but a decimal point does.
  if (text.find_first_of("0123456789") == text.npos || text.size() > 19) return false;
  bool isFraction = false;
  for (const char character : text) {
    if (character == '.' && !isFraction) {
      isFraction = true;
      continue;
    }
    if (character < '0' || character > '9') return false;
    decimal.Lo64 = decimal.Lo64 * 10 + (character - '0');
    // -12.50 ends as Lo64 1250 with scale 2 and the sign bit, so its last zero is kept.
    if (isFraction) ++decimal.scale;
  }
  setDecimal(value, decimal);
  return true;
}

bool parseNumber(VARIANT& value, std::string_view text) {
  const auto number = parseDouble(text);
  if (!number) return false;
  value.vt = VT_R8;
  value.dblVal = *number;
  return true;
}

// A number that no decimal can be becomes a floating one.
bool parseDecimal(VARIANT& value, std::string_view text) {
  if (setShortDecimal(value, text)) return true;
  // Only a text that is a number from end to end goes on, whatever else VariantChangeType would
  // accept.
  if (!parseDouble(text)) return false;
  Variant converted{Bstr(fromUtf8(text))};
  if (FAILED(VariantChangeType(&converted, &converted, 0, VT_DECIMAL))) return parseNumber(value, text);
  value = converted.detach();
  return true;
}

// 3 for 3.00; any other text stays.
std::string_view withoutZeroFraction(std::string_view number) {
  // In 3.50 the last character other than 0 is the 5, and in 300 the 3, so both stay. A lone .00
  // stays too, as nothing would be left of it.
  const std::size_t last = number.find_last_not_of('0');
  return last != number.npos && last > 0 && number[last] == '.' ? number.substr(0, last) : number;
}

bool parseInto(VARIANT& value, std::string_view text, std::uint32_t valueType) {
  if (isWholeNumber(valueType)) text = withoutZeroFraction(text);
  switch (valueType) {
    case QEInt8sValue:
    case QEInt8uValue:
    case QEInt16sValue:
    case QEInt16uValue:
    case QEInt32sValue:
    case QEInt32uValue:
    case QEBooleanValue:
      if (!parseDecimal(value, text)) return false;
      // A decimal with a fraction isn't converted, since 3.7 would be rounded. If the type can't
      // hold the number, as with 300 in eight bits, convertTo leaves the decimal.
      if (value.vt == VT_DECIMAL && getDecimal(value).scale == 0) convertTo(value, valueType);
      return true;
    case QEInt64sValue:
    case QEInt64uValue:
    case QEDecimalValue:
      // Integers of 64 bits stay decimals, just as setInteger makes them.
      return parseDecimal(value, text);
    case QENumberValue:
      return parseNumber(value, text);
    default:
      return false;
  }
}

}  // namespace

void setText(VARIANT& value, std::u16string_view text) {
  value.bstrVal = Bstr(text).detach();
  value.vt = VT_BSTR;
}

void setText(VARIANT& value, std::string_view utf8) {
  Bstr text;
  // One UTF-16 unit for each byte is right only for ASCII; any other text is decoded by fromUtf8
  // instead.
  text.resize(utf8.size());
  if (!widenAscii(utf8, text.get())) return setText(value, fromUtf8(utf8));
  value.bstrVal = text.detach();
  value.vt = VT_BSTR;
}

void setBlob(VARIANT& value, std::string_view bytes) {
  if (bytes.empty()) return;  // as the engine shows an empty blob
  SafeArray array(VT_UI1, static_cast<std::uint32_t>(bytes.size()));
  // The access object ends with this statement, before the array is handed over to the VARIANT.
  bytes.copy(ArrayAccess<char>(array.get()).data(), bytes.size());
  value.parray = array.detach();
  value.vt = VT_ARRAY | VT_UI1;
}

void setInteger(VARIANT& value, std::int64_t number) {
  // Negating the unsigned copy works for the smallest number too: -2^63 has the magnitude 2^63,
  // which no std::int64_t can hold.
  const auto magnitude = static_cast<std::uint64_t>(number);
  setMagnitude(value, number < 0 ? -magnitude : magnitude, number < 0);
}

void setUnsigned(VARIANT& value, std::uint64_t number) { setMagnitude(value, number, false); }

void setDateTime(VARIANT& value, const DbDateTime& dateTime) {
  value.vt = VT_DATE;
  value.date = DbDateToVariantDate(dateTime);
}

std::optional<DbDateTime> dateTimeOf(const SQL_DATE_STRUCT& date) {
  const DbDateTime result{.date = makeDate(date.year, date.month, date.day)};
  return result.date == noDbDate ? std::nullopt : std::optional(result);
}

std::optional<DbDateTime> dateTimeOf(const SQL_TIMESTAMP_STRUCT& timestamp) {
  auto result = dateTimeOf(SQL_DATE_STRUCT{timestamp.year, timestamp.month, timestamp.day});
  if (!result) return std::nullopt;
  result->time = MakeDbTime(timestamp.hour, timestamp.minute, timestamp.second);
  // ODBC counts the fraction in billionths of a second, so 123,456,789 becomes 123,000,000.
  result->nanoseconds = wholeMilliseconds(timestamp.fraction);
  return result;
}

std::u16string textOf(const SQL_DATE_STRUCT& date) {
  return digits(date.year, 4) + u'-' + digits(date.month, 2) + u'-' + digits(date.day, 2);
}

// The fraction of a second is left out of the text.
std::u16string textOf(const SQL_TIMESTAMP_STRUCT& timestamp) {
  return textOf(SQL_DATE_STRUCT{timestamp.year, timestamp.month, timestamp.day}) + u' ' + digits(timestamp.hour, 2) +
         u':' + digits(timestamp.minute, 2) + u':' + digits(timestamp.second, 2);
}

std::optional<DbDateTime> parseDateTime(std::string_view text) {
  // -1 for anything but digits.
  const auto number = [&](std::size_t at, std::size_t count) {
    // The lambda holds `text` by reference, so once the date is removed below, positions count
    // from the hours.
    if (text.size() < at + count) return -1;
    int result = 0;
    for (const char character : text.substr(at, count)) {
      if (character < '0' || character > '9') return -1;
      result = result * 10 + (character - '0');
    }
    return result;
  };
  // The mark of UTC is dropped without shifting the time, whereas an offset such as +02:00 is
  // refused further down.
  if (text.ends_with('Z')) text.remove_suffix(1);
  DbDateTime result;
  if (text.size() >= 10 && text[4] == '-' && text[7] == '-') {
    result.date = makeDate(number(0, 4), number(5, 2), number(8, 2));
    if (result.date == noDbDate) return std::nullopt;
    if (text.size() == 10) return result;
    if (text[10] != ' ' && text[10] != 'T') return std::nullopt;
    text.remove_prefix(11);
  }
  if (text.size() < 5 || text[2] != ':' || (text.size() > 5 && text[5] != ':')) return std::nullopt;
  // 23:59 gets zero seconds, but 23:59:5 has too few digits, gives -1 and is refused.
  const int hour = number(0, 2), minute = number(3, 2), second = text.size() == 5 ? 0 : number(6, 2);
  const bool isTime = hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
  if (!isTime) return std::nullopt;
  result.time = MakeDbTime(hour, minute, second);
  if (text.size() <= 8) return result;
  if (text[8] != '.') return std::nullopt;
  std::uint32_t unit = 100'000'000;
  // For .9996 the digits add 900,000,000, 90,000,000, 9,000,000 and 600,000. After the ninth digit
  // the unit is 0, so more digits add nothing. The cut to 999,000,000 never carries into the next
  // second.
  for (const char character : text.substr(9)) {
    if (character < '0' || character > '9') return std::nullopt;
    result.nanoseconds += (character - '0') * unit;
    unit /= 10;
  }
  result.nanoseconds = wholeMilliseconds(result.nanoseconds);
  return result;
}

void setParsed(VARIANT& value, std::string_view text, std::uint32_t valueType) {
  if (parseInto(value, text, valueType)) return;
  setText(value, text);
  if (valueType == QEBooleanValue) convertTo(value, valueType);  // from "true", as SQLite may keep it
}

void convertTo(VARIANT& value, std::uint32_t valueType) {
  const VARTYPE type = variantTypeOf(valueType);
  // When the conversion fails, the value stays as it was, so a caller learns only from `vt` what
  // it has.
  if (type != VT_EMPTY && type != value.vt) VariantChangeType(&value, &value, 0, type);
}

}  // namespace tv::odbc
