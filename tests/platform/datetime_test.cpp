/*
 * Checks the conversions between SYSTEMTIME and DATE, which counts days from 30 December 1899 and
 * holds the time as a fraction. Exact values must survive the way there and back. Values a hair
 * before midnight are rounded, and those outside the years 100 to 9999 are refused.
 */
#include <gtest/gtest.h>
#include <tvplatform/datetime.h>

#include <cmath>
#include <limits>
#include <vector>

namespace {

// Lists the fields so that EXPECT_EQ can compare and print them.
std::vector<int> parts(const SYSTEMTIME& time) {
  return {time.wYear, time.wMonth,  time.wDay,    time.wDayOfWeek,
          time.wHour, time.wMinute, time.wSecond, time.wMilliseconds};
}

TEST(DatetimeTest, ConvertsBothWays) {
  // The weekday stands before the day in these initializers. Below zero the fraction still counts
  // forward from midnight: -1.25 is day -1, 29 December, plus a quarter of a day, so 6:00.
  const std::pair<DATE, SYSTEMTIME> cases[] = {
      {0.5, {1899, 12, 6, 30, 12, 0, 0, 0}},
      {2.75, {1900, 1, 1, 1, 18, 0, 0, 0}},
      {-1.25, {1899, 12, 5, 29, 6, 0, 0, 0}},
      {-657434, {100, 1, 5, 1, 0, 0, 0, 0}},
      {2958465 + 86399.999 / 86400, {9999, 12, 5, 31, 23, 59, 59, 999}},
      {36585.0, {2000, 2, 2, 29, 0, 0, 0, 0}},
  };
  for (const auto& [date, expected] : cases) {
    SYSTEMTIME time{};
    ASSERT_TRUE(VariantTimeToSystemTime(date, &time)) << date;
    EXPECT_EQ(parts(time), parts(expected)) << date;
    DATE back = 0;
    ASSERT_TRUE(SystemTimeToVariantTime(&expected, &back));
    EXPECT_DOUBLE_EQ(back, date);
  }
}

TEST(DatetimeTest, RoundsToTheNextDayButNotPastTheLast) {
  // 1e-9 of a day is less than 0.1 milliseconds, so the first two round up to the next midnight.
  // The last one can't, as no day follows 31 December 9999, and stops at 999 milliseconds.
  const std::pair<DATE, SYSTEMTIME> cases[] = {
      {36526 - 1e-9, {2000, 1, 6, 1, 0, 0, 0, 0}},
      {-2 - (1 - 1e-9), {1899, 12, 5, 29, 0, 0, 0, 0}},
      {std::nextafter(2958466.0, 0.0), {9999, 12, 5, 31, 23, 59, 59, 999}},
  };
  for (const auto& [date, expected] : cases) {
    SYSTEMTIME time{};
    ASSERT_TRUE(VariantTimeToSystemTime(date, &time)) << date;
    EXPECT_EQ(parts(time), parts(expected)) << date;
  }
}

TEST(DatetimeTest, RefusesWhatIsNoDate) {
  SYSTEMTIME time{};
  // The first two lie just outside the range: -657434 is 1 January 100, and 2958465 is 31 December
  // 9999.
  for (const DATE date : {-657435.0, 2958466.0, 1e300, std::numeric_limits<double>::quiet_NaN()})
    EXPECT_FALSE(VariantTimeToSystemTime(date, &time)) << date;
  // Each entry has one field out of range; 29 February fails because 1900 was not a leap year.
  const SYSTEMTIME wrong[] = {
      {99, 12, 0, 31, 0, 0, 0, 0},  {10000, 1, 0, 1, 0, 0, 0, 0},   {1900, 2, 0, 29, 0, 0, 0, 0},
      {2000, 0, 0, 1, 0, 0, 0, 0},  {2000, 1, 0, 1, 24, 0, 0, 0},   {2000, 1, 0, 1, 0, 60, 0, 0},
      {2000, 1, 0, 1, 0, 0, 60, 0}, {2000, 1, 0, 1, 0, 0, 0, 1000},
  };
  DATE date = 0;
  for (const SYSTEMTIME& calendar : wrong) EXPECT_FALSE(SystemTimeToVariantTime(&calendar, &date));
}

}  // namespace
