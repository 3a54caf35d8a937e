/*
 * Tests day numbers by walking the calendar from -4713 to 2499, and checks single known dates,
 * impossible ones and a split time.
 */
#include "driverkit/dates.h"

#include <gtest/gtest.h>

namespace tv {
namespace {

TEST(DbDates, EveryDayRoundTripsAndFollowsTheOneBefore) {
  std::int32_t previous = -1;
  for (std::int32_t year = -4713; year < 2500; ++year) {
    // The calendar has no year 0: -1 is followed by 1.
    if (year == 0) continue;
    for (std::int32_t month = 1; month <= 12; ++month) {
      for (std::int32_t day = 1; day <= 31; ++day) {
        // These ten days were left out in the change to the Gregorian calendar, so the 15th
        // directly follows the 4th.
        if (year == 1582 && month == 10 && day > 4 && day < 15) continue;
        const std::int32_t date = MakeDbDate(year, month, day);
        // Skips days such as 31 April; a real day wrongly refused shows as a gap at the next one.
        if (date == noDbDate) continue;
        ASSERT_EQ(date, previous + 1) << year << '-' << month << '-' << day;
        ASSERT_EQ(SplitDbDate(date), (CalendarDate{year, month, day}));
        previous = date;
      }
    }
  }
  EXPECT_EQ(previous, MakeDbDate(2499, 12, 31));
}

TEST(DbDates, KnowsTheCalendar) {
  EXPECT_EQ(MakeDbDate(-4713, 1, 1), 0);
  EXPECT_EQ(MakeDbDate(1899, 12, 30), 2415018);
  EXPECT_EQ(SplitDbDate(2299160), (CalendarDate{1582, 10, 15}));
  EXPECT_EQ(MakeDbDate(0, 7, 1), MakeDbDate(-1, 7, 1));
  // 1500 is a leap year in the Julian calendar, unlike 1900 in the Gregorian one.
  EXPECT_NE(MakeDbDate(1500, 2, 29), noDbDate);

  constexpr CalendarDate impossible[] = {{1900, 2, 29}, {2001, 2, 29}, {2001, 4, 31}, {2001, 0, 1},
                                         {2001, 13, 1}, {2001, 1, 0},  {-4714, 1, 1}, {40000, 1, 1}};
  for (const auto& [year, month, day] : impossible)
    EXPECT_EQ(MakeDbDate(year, month, day), noDbDate) << year << '-' << month << '-' << day;
}

TEST(DbDates, SplitsTimes) { EXPECT_EQ(SplitDbTime(MakeDbTime(23, 59, 58)), (ClockTime{23, 59, 58})); }

}  // namespace
}  // namespace tv
