/*
 * Converts between a driver's day number with seconds and nanoseconds and a VARIANT's DATE, whose
 * whole part counts days from 30 December 1899 and whose fraction is the time of day. The years of
 * the setting are applied to the driver's day number at 365.25 days each, so 4 years make 1461
 * days.
 */
#include "driverkit/variant_dates.h"

#include <tvplatform/datetime.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "driverkit/dates.h"
#include "driverkit/settings.h"

namespace tv {
namespace {

// 30 December 1899.
constexpr std::int32_t variantDateZero = 2415018;
// Stands for "no date" and carries the time of day in its fraction.
constexpr DATE noVariantDate = -656600.0;
constexpr double daysPerYear = 365.25;
constexpr std::int32_t secondsPerDay = 86400;
constexpr std::uint32_t nanosecondsPerSecond = 1'000'000'000;

using DayLimits = std::numeric_limits<std::int32_t>;

// Towards zero. A day that no number can be given is no date.
std::int32_t toDay(double day) {
  return day > DayLimits::min() && day < DayLimits::max() ? static_cast<std::int32_t>(day) : noDbDate;
}

DATE variantDay(std::int32_t date) {
  if (date >= variantDateZero) return date - variantDateZero;
  const CalendarDate calendar = SplitDbDate(date);
  // Zero, which is 30 December 1899, is also the result for days that can't be converted.
  if (calendar.year < 100) return 0;
  SYSTEMTIME time{};
  time.wYear = static_cast<std::uint16_t>(calendar.year);
  time.wMonth = static_cast<std::uint16_t>(calendar.month);
  time.wDay = static_cast<std::uint16_t>(calendar.day);
  DATE result = 0;
  return SystemTimeToVariantTime(&time, &result) ? result : 0;
}

std::int32_t dbDay(DATE value) {
  // A value of 1.5 gives day 2415019; the caller takes the time from the fraction.
  if (value >= 0) return toDay(std::trunc(value) + variantDateZero);
  SYSTEMTIME time{};
  if (!VariantTimeToSystemTime(std::trunc(value), &time)) return noDbDate;
  return MakeDbDate(time.wYear, time.wMonth, time.wDay);
}

}  // namespace

std::int32_t GetNumberOfYearsToShift() {
  static const std::int32_t years = [] {
    const std::u16string setting = ReadDatabaseRegistryValue(settingsKey, u"Database", u"NumberOfYearToShift", 200);
    // A text that doesn't start with a number shifts nothing.
    const std::int64_t number = leadingInteger(setting).value_or(0);
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(number, DayLimits::min(), DayLimits::max()));
  }();
  return years;
}

DATE DbDateToVariantDate(const DbDateTime& value, std::int32_t yearsToShift) {
  const DATE day = value.date == noDbDate ? noVariantDate : variantDay(toDay(value.date + daysPerYear * yearsToShift));
  if (value.time == noDbTime) return day;
  const double timeOfDay = (value.time + value.nanoseconds / double{nanosecondsPerSecond}) / secondsPerDay;
  // Before day zero the fraction still counts away from zero: 18:00 on day -1 is -1.75, not -0.25.
  return day >= 0 ? day + timeOfDay : day - timeOfDay;
}

DbDateTime VariantDateToDbDate(DATE value, std::int32_t yearsToShift) {
  if (!std::isfinite(value)) return {};
  DbDateTime result;
  // Values from -656600 down to just above -656601 are times without a date: noon alone is
  // -656600.5.
  const bool hasDate = value <= noVariantDate - 1 || value > noVariantDate;
  if (hasDate) result.date = dbDay(value);
  if (result.date != noDbDate) result.date = toDay(result.date - daysPerYear * yearsToShift);

  const double seconds = std::abs(value - std::trunc(value)) * secondsPerDay;
  const double milliseconds = std::floor((seconds - std::trunc(seconds)) * 1000 + 0.5);
  result.time = static_cast<std::int32_t>(seconds);
  result.nanoseconds = static_cast<std::uint32_t>(milliseconds) * 1'000'000;
  // Rounding can reach 1000 milliseconds. Then 59.9996 seconds become 60, and the last instant of
  // a day becomes midnight of the next.
  if (result.nanoseconds < nanosecondsPerSecond) return result;

  result.nanoseconds = 0;
  if (++result.time < secondsPerDay) return result;
  result.time = 0;
  if (result.date != noDbDate) ++result.date;
  return result;
}

}  // namespace tv
