/*
 * Converts between calendar times and DATE, and reads the local clock. A DATE counts days from 30
 * December 1899, with the time of day as its fraction. Before that day the whole part is negative
 * while the fraction still runs forward from midnight, so both directions handle the two parts
 * separately. Dates outside the years 100 to 9999 are refused.
 */
#include <tvplatform/datetime.h>

#include <chrono>
#include <cmath>
#include <ctime>

using namespace std::chrono;

namespace {

constexpr sys_days dayZero = 1899y / December / 30;
constexpr sys_days firstDay = 100y / January / 1;
constexpr sys_days lastDay = 9999y / December / 31;

}  // namespace

bool SystemTimeToVariantTime(const SYSTEMTIME* time, DATE* date) {
  if (!time || !date) return false;
  const year_month_day calendar{year(time->wYear), month(time->wMonth), day(time->wDay)};
  // ok() refuses days such as 30 February. The day of the week is not looked at.
  if (!calendar.ok() || calendar < firstDay || calendar > lastDay) return false;
  if (time->wHour > 23 || time->wMinute > 59 || time->wSecond > 59 || time->wMilliseconds > 999) return false;

  const auto days = (sys_days(calendar) - dayZero).count();
  const milliseconds ofDay =
      hours(time->wHour) + minutes(time->wMinute) + seconds(time->wSecond) + milliseconds(time->wMilliseconds);
  // 06:00 is 0.25, so on 29 December 1899 the result is -1 - 0.25 = -1.25.
  const double fraction = duration<double, std::chrono::days::period>(ofDay).count();
  *date = days < 0 ? days - fraction : days + fraction;
  return true;
}

bool VariantTimeToSystemTime(DATE date, SYSTEMTIME* time) {
  // Cuts toward zero: -1.25 is day -1 and 0.25 of a day, where rounding down would give day -2.
  const double wholeDays = std::trunc(date);
  // NaN fails these comparisons too, so it does not reach the cast to int.
  const bool known = wholeDays >= (firstDay - dayZero).count() && wholeDays <= (lastDay - dayZero).count();
  if (!time || !known) return false;

  sys_days day = dayZero + days(static_cast<int>(wholeDays));
  // Rounding can fill the day: 1.9999999999 becomes 24 hours on day 1, which is carried to
  // midnight of day 2.
  milliseconds ofDay(std::llround(std::abs(date - wholeDays) * milliseconds(days(1)).count()));
  if (ofDay == days(1)) {
    // The last moment of all has no next day to go to.
    if (day == lastDay) ofDay -= milliseconds(1);
    else day += days(1), ofDay = {};
  }
  const year_month_day calendar(day);
  const hh_mm_ss clock(ofDay);
  *time = {.wYear = static_cast<std::uint16_t>(int(calendar.year())),
           .wMonth = static_cast<std::uint16_t>(unsigned(calendar.month())),
           .wDayOfWeek = static_cast<std::uint16_t>(weekday(day).c_encoding()),
           .wDay = static_cast<std::uint16_t>(unsigned(calendar.day())),
           .wHour = static_cast<std::uint16_t>(clock.hours().count()),
           .wMinute = static_cast<std::uint16_t>(clock.minutes().count()),
           .wSecond = static_cast<std::uint16_t>(clock.seconds().count()),
           .wMilliseconds = static_cast<std::uint16_t>(clock.subseconds().count())};
  return true;
}

namespace tv {

SYSTEMTIME localTime() {
  const auto now = system_clock::now();
  const std::time_t whole = system_clock::to_time_t(floor<seconds>(now));
  std::tm parts{};
  localtime_r(&whole, &parts);
  // tm_sec may be 60 in a leap second, which SystemTimeToVariantTime would refuse, hence the limit
  // of 59.
  return {.wYear = static_cast<std::uint16_t>(parts.tm_year + 1900),
          .wMonth = static_cast<std::uint16_t>(parts.tm_mon + 1),
          .wDayOfWeek = static_cast<std::uint16_t>(parts.tm_wday),
          .wDay = static_cast<std::uint16_t>(parts.tm_mday),
          .wHour = static_cast<std::uint16_t>(parts.tm_hour),
          .wMinute = static_cast<std::uint16_t>(parts.tm_min),
          .wSecond = static_cast<std::uint16_t>(std::min(parts.tm_sec, 59)),
          .wMilliseconds = static_cast<std::uint16_t>(floor<milliseconds>(now.time_since_epoch()).count() % 1000)};
}

}  // namespace tv
