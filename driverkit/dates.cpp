/*
 * Converts between calendar dates and day numbers with integer arithmetic. Making a number first
 * rejects impossible dates, then counts by the Julian calendar and corrects for the Gregorian one.
 * Splitting takes these steps back, so the constants on both sides must agree: 15 October 1582
 * becomes 2299160, one less than firstGregorianDay, because splitting adds 1 first.
 */
#include "driverkit/dates.h"

namespace tv {
namespace {

constexpr std::int32_t lowestYear = -4713;
constexpr std::int32_t firstGregorianDate = 1582'10'15;
constexpr std::int64_t firstGregorianDay = 2299161;

std::int32_t daysOfMonth(std::int32_t year, std::int32_t month) {
  constexpr std::int32_t days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return month == 2 && IsDbLeapYear(year) ? 29 : days[month - 1];
}

}  // namespace

bool IsDbLeapYear(std::int32_t year) {
  if (year < 1582) return year % 4 == 0;
  return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

std::int32_t MakeDbDate(std::int32_t year, std::int32_t month, std::int32_t day) {
  if (year < lowestYear || year > INT16_MAX) return noDbDate;
  // The month is checked first, as daysOfMonth uses it for an index.
  if (month < 1 || month > 12 || day < 1 || day > daysOfMonth(year, month)) return noDbDate;

  // Years begin in March, so that the leap day is a year's last.
  if (year < 0) ++year;
  // January 1583 becomes month 13 of 1582, and 15821301 still compares as later than the
  // changeover.
  if (month <= 2) {
    --year;
    month += 12;
  }
  std::int32_t gregorianDays = 0;
  if (year * 10000 + month * 100 + day >= firstGregorianDate) gregorianDays = 2 - year / 100 + year / 400;
  return 1461 * year / 4 + 306001 * (month + 1) / 10000 + day + gregorianDays + 1720994;
}

CalendarDate SplitDbDate(std::int32_t date) {
  const std::int64_t day = std::int64_t{date} + 1;
  std::int64_t julian = day;
  if (day >= firstGregorianDay) {
    // Turns the Gregorian count into the Julian one: for day 2299161 the century is 11, which adds
    // 1 + 11 - 2 = 10 days.
    const std::int64_t century = (4 * day - 7468865) / 146097;
    julian += 1 + century - century / 4;
  }
  julian += julian < 1721424 ? 1158 : 1524;  // skips the year 0

  const std::int64_t years = (100 * julian - 12210) / 36525;
  const std::int64_t dayOfYear = julian - 1461 * years / 4;
  const std::int64_t months = 10000 * dayOfYear / 306001;
  const std::int64_t month = months < 14 ? months - 1 : months - 13;
  return {static_cast<std::int32_t>(month > 2 ? years - 4716 : years - 4715), static_cast<std::int32_t>(month),
          static_cast<std::int32_t>(dayOfYear - 306001 * months / 10000)};
}

}  // namespace tv
