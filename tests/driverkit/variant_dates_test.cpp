#include "driverkit/variant_dates.h"

#include <gtest/gtest.h>

#include <limits>

#include "driverkit/dates.h"

namespace tv {
namespace {

void expectRecord(const DbDateTime& actual, const DbDateTime& expected) {
  EXPECT_EQ(actual.date, expected.date);
  EXPECT_EQ(actual.time, expected.time);
  EXPECT_EQ(actual.nanoseconds, expected.nanoseconds);
}

TEST(Dates, ConvertBothWays) {
  struct Case {
    DbDateTime record;
    DATE date;
  };
  const Case cases[] = {
      {{2415018, 43200, 0}, 0.5},
      {{2415017, 21600, 0}, -1.25},
      {{MakeDbDate(2003, 4, 5), 0, 0}, 37716},
      {{MakeDbDate(1700, 1, 1), 0, 0}, -73046},
      {{noDbDate, 43200, 0}, -656600.5},
      {{2415019, 1, 250'000'000}, 1 + 1.25 / 86400},
  };
  for (const auto& [record, date] : cases) {
    EXPECT_DOUBLE_EQ(DbDateToVariantDate(record, 0), date);
    expectRecord(VariantDateToDbDate(date, 0), record);
  }
}

TEST(Dates, ARecordWithoutTimeIsABareDate) {
  EXPECT_EQ(DbDateToVariantDate({.date = 2415020}, 0), 2);
  EXPECT_EQ(DbDateToVariantDate({}, 0), -656600);
}

TEST(Dates, AFractionCloseToMidnightBelongsToTheNextDay) {
  expectRecord(VariantDateToDbDate(2 - 1e-9, 0), {2415020, 0, 0});
  expectRecord(VariantDateToDbDate(2 - 1e-11, 0), {2415020, 0, 0});
  expectRecord(VariantDateToDbDate(-1 - (1 - 1e-9), 0), {2415018, 0, 0});
}

TEST(Dates, TheYearShiftMovesWhatDriversSee) {
  const DATE date = 37716;
  EXPECT_EQ(VariantDateToDbDate(date, 28).date, MakeDbDate(1975, 4, 5));
  EXPECT_EQ(DbDateToVariantDate(VariantDateToDbDate(date, 28), 28), date);
  EXPECT_EQ(DbDateToVariantDate(VariantDateToDbDate(date, 1), 1), date - 1);
  EXPECT_EQ(VariantDateToDbDate(-656600.5, 28).date, noDbDate);
}

TEST(Dates, UnusableDatesAreNone) {
  for (const DATE date : {1e300, -1e300, -700000.0, std::numeric_limits<double>::infinity()})
    EXPECT_EQ(VariantDateToDbDate(date, 0).date, noDbDate) << date;
  EXPECT_EQ(DbDateToVariantDate({.date = 100, .time = 43200}, 0), 0.5);
}

}  // namespace
}  // namespace tv
