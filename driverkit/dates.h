#pragma once

#include <cstdint>

// Dates and times as drivers exchange them: a date is a day number, counted without gaps through the
// Julian calendar and, from 15 October 1582 on, the Gregorian one; a time is a count of seconds since
// midnight. Either is -1 for none.
namespace tv {

inline constexpr std::int32_t noDbDate = -1;
inline constexpr std::int32_t noDbTime = -1;

// There is no year 0: -1 comes before 1.
struct CalendarDate {
  std::int32_t year;
  std::int32_t month;
  std::int32_t day;
  friend bool operator==(const CalendarDate&, const CalendarDate&) = default;
};

struct ClockTime {
  std::int32_t hour;
  std::int32_t minute;
  std::int32_t second;
  friend bool operator==(const ClockTime&, const ClockTime&) = default;
};

bool IsDbLeapYear(std::int32_t year);

// noDbDate for a date that the calendar doesn't have, and for any before the year -4713.
std::int32_t MakeDbDate(std::int32_t year, std::int32_t month, std::int32_t day);
CalendarDate SplitDbDate(std::int32_t date);

constexpr std::int32_t MakeDbTime(std::int32_t hour, std::int32_t minute, std::int32_t second) {
  return hour * 3600 + minute * 60 + second;
}
constexpr ClockTime SplitDbTime(std::int32_t time) { return {time / 3600, time / 60 % 60, time % 60}; }

}  // namespace tv
