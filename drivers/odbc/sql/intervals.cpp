#include "odbc/sql/intervals.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "driverkit/dates.h"
#include "driverkit/values.h"
#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

constexpr std::uint32_t nanosecondsPerMillisecond = 1'000'000;
constexpr std::uint32_t nanosecondsPerSecond = 1'000'000'000;
constexpr std::int32_t secondsPerDay = 86400;

Interval millisecondOf(const Dialect& dialect, DbDateTime value, std::uint32_t type) {
  if (type == QETimeValue) value.date = noDbDate;
  value.time = std::max(value.time, 0);
  value.nanoseconds -= value.nanoseconds % nanosecondsPerMillisecond;
  Interval interval{makeValue(type, &value), {}};
  value.nanoseconds += nanosecondsPerMillisecond;
  if (value.nanoseconds == nanosecondsPerSecond) {
    value.nanoseconds = 0;
    ++value.time;
  }
  if (value.time == secondsPerDay) {
    if (type == QETimeValue) return interval;
    value.time = 0;
    ++value.date;
  }
  // Only PostgreSQL has dates after the year 9999.
  const bool isLast = !dialect.infersTypes && value.date > MakeDbDate(9999, 12, 31);
  if (!isLast) interval.end = makeValue(type, &value);
  return interval;
}

double number(std::int64_t digits, int exponent) {
  const std::string text = std::to_string(digits) + 'e' + std::to_string(exponent);
  double result =
      exponent < 0 ? 0 : std::numeric_limits<double>::max();  // stays if the number is beyond a double's range
  std::from_chars(text.data(), text.data() + text.size(), result);
  return result;
}

// The numbers that are written with 15 digits as this one is.
Interval numberInterval(double value) {
  char text[32];  // d.dddddddddddddde+xx
  *std::to_chars(text, std::end(text), std::abs(value), std::chars_format::scientific, 14).ptr = '\0';
  const int exponent = std::atoi(text + 17) - 14;
  text[1] = text[0];
  const std::int64_t digits = std::atoll(text + 1);
  // Below a power of ten the next numbers are closer.
  constexpr std::int64_t leastDigits = 100'000'000'000'000;
  double start = digits == leastDigits ? number(digits * 100 - 5, exponent - 2) : number(digits * 10 - 5, exponent - 1);
  // At the limits of a double's range the computed end may not lie above the value.
  constexpr double highest = std::numeric_limits<double>::infinity();
  double end = std::max(number(digits * 10 + 5, exponent - 1), std::nextafter(std::abs(value), highest));
  if (value < 0) {  // the ends change places
    start = std::nextafter(-std::exchange(end, std::nextafter(-start, highest)), highest);
  }
  return {makeValue(QENumberValue, &start), makeValue(QENumberValue, &end)};
}

}  // namespace

double toDouble(const DbValue& number) {
  return parseNumber(writeLiteral({}, number, number.valueType, true)).value_or(0);
}

std::optional<Interval> intervalOf(const Dialect& dialect, const DbValue& value, std::uint32_t type) {
  if (value.valueKind != DbValueKind_Single || !value.data) return std::nullopt;
  if ((type == QETimeValue || type == QEDatetimeValue) && isDateOrTime(value.valueType)) {
    const auto& dateTime = *static_cast<const DbDateTime*>(value.data);
    if (type == QETimeValue || dateTime.date != noDbDate) return millisecondOf(dialect, dateTime, type);
  }
  if (!dialect.isSqlite || !isNumber(type) || !isNumber(value.valueType)) return std::nullopt;
  const double number = toDouble(value);
  if (number == 0 || !std::isfinite(number)) return std::nullopt;
  // Only whole numbers of 64 bits are kept and read with all their digits. A column of floating ones has none.
  const bool isWhole = number == std::trunc(number) && std::abs(number) < 0x1p63;
  const bool mayHaveFractions = type == QEDecimalValue || type == QECurrencyValue;
  const bool isExact = isWhole && type != QENumberValue && (!mayHaveFractions || std::abs(number) >= 1e15);
  if (isExact) return std::nullopt;
  return numberInterval(number);
}

}  // namespace tv::odbc
