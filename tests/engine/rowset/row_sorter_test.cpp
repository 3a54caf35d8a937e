/*
 * Checks the sorter and the keys that it sorts by. The sorter gets rows with a text key and must
 * return them in the order of the keys, equals in the order in which they were added, whether or
 * not they fit into its limit. The keys are texts made from values so that a plain comparison of
 * the texts orders them as the values. Those tests build keys by appending, since one text may
 * hold the keys of several columns in a row.
 */
#include "rowset/keeping/row_sorter.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <limits>
#include <random>

#include "core/variants.h"
#include "rowset/keeping/sort_key.h"

namespace tv {
namespace {

TEST(RowSorter, KeepsTheOrderOfEqualsAndAllValues) {
  constexpr int count = 20'000;
  for (const std::size_t limit : {std::size_t{64} << 20, std::size_t{5'000}}) {  // the second one fills many files
    RowSorter sorter(limit);
    // Seeded anew for each limit, so both sorters get the same rows.
    std::mt19937 random(1);
    std::vector<std::pair<std::u16string, int>> expected;
    for (int i = 0; i < count; ++i) {
      // Only 100 keys for 20,000 rows, so each has many equals. They sort as text: "10" comes
      // before "2".
      const std::u16string key = toText(static_cast<std::int64_t>(random() % 100));
      sorter.add(key, std::array{Variant(i), Variant(key), Variant(), Variant::fromDate(i + 0.5)});
      expected.emplace_back(key, i);
    }
    // Pairs compare by key and then by number. The number is the order of adding, so this is what
    // a stable sort gives.
    std::ranges::sort(expected);
    std::u16string key;
    std::vector<Variant> row;
    for (const auto& [expectedKey, number] : expected) {
      ASSERT_TRUE(sorter.next(key, row));
      ASSERT_EQ(key, expectedKey);
      ASSERT_EQ(VariantGetInt32(row[0]), number);
      ASSERT_EQ(view(row[1].bstrVal), expectedKey);
      ASSERT_EQ(row[2].vt, VT_EMPTY);
      ASSERT_EQ(row[3].date, number + 0.5);
    }
    EXPECT_FALSE(sorter.next(key, row));
  }
}

TEST(RowSorter, KeepsTheFirstRows) {
  constexpr int count = 20'000, wanted = 500;  // the last one has equals before and behind it
  RowSorter sorter(5'000);
  // Set before the first row is added, so that the sorter can drop rows as they come.
  sorter.keepFirst(wanted);
  std::vector<std::pair<std::u16string, int>> expected;
  for (int i = 0; i < count; ++i) {
    // 7919 leaves 29 when divided by 30, so the keys run 0, 29, 28 and so on, and "0" comes at
    // each i that 30 divides. That makes 667 rows with the lowest key, and the 500 wanted ones are
    // the first of them, up to number 14970.
    const std::u16string key = toText(std::int64_t{i * 7919 % 30});
    sorter.add(key, std::array{Variant(i)});
    expected.emplace_back(key, i);
  }
  std::ranges::sort(expected);
  std::u16string key;
  std::vector<Variant> row;
  for (int i = 0; i < wanted; ++i) {
    ASSERT_TRUE(sorter.next(key, row));
    ASSERT_EQ(std::pair(key, VariantGetInt32(row[0])), expected[static_cast<std::size_t>(i)]);
  }
}

// Ten to the given power and a little more, of which so many digits stand behind the point.
Variant decimal(int power, int more, std::uint8_t scale = 0, bool isNegative = false) {
  // A DECIMAL holds 96 bits, more than 64-bit arithmetic can build. The largest power used here,
  // 28, still fits.
  __uint128_t digits = 1;
  while (power-- > 0) digits *= 10;
  // A negative addend wraps around and still gives the right sum: 1 and -1 make 0, from which the
  // tests get a negative zero.
  digits += more;
  DECIMAL number{};
  number.Lo64 = static_cast<std::uint64_t>(digits);
  number.Hi32 = static_cast<std::uint32_t>(digits >> 64);
  number.scale = scale;
  number.sign = isNegative ? 0x80 : 0;
  return Variant(number);
}

TEST(SortKeys, AreTheSameForANumberInAnyForm) {
  // The first pair is 11 with one digit behind the point and 110 with two, both 1.1. Trailing
  // zeros, the type and the sign of a zero must leave no trace in a key.
  const std::pair<Variant, Variant> pairs[] = {{decimal(1, 1, 1), decimal(2, 10, 2)},
                                               {decimal(1, 1, 1), Variant(1.1)},
                                               {decimal(28, 0, 26, true), Variant(-100)},
                                               {decimal(0, -1, 3, true), Variant(-0.0)}};
  for (const auto& [one, other] : pairs) {
    std::u16string first, second;
    appendSortKey(one, true, false, first);
    appendSortKey(other, true, false, second);
    EXPECT_EQ(first, second) << VariantGetDouble(one);
    first.clear(), second.clear();
    appendIdentity(one, first);
    appendIdentity(other, second);
    EXPECT_EQ(first, second) << VariantGetDouble(one);
  }
}

TEST(SortKeys, OrderValuesAsTheEngineComparesThem) {
  DECIMAL large{}, larger{};
  // As doubles both would round to 2^62, where neighbours are 1024 apart. The key has to keep them
  // apart all the same.
  large.Lo64 = (std::uint64_t{1} << 62) + 1;
  larger.Lo64 = large.Lo64 + 1;
  using Limits = std::numeric_limits<double>;
  // Each list is in order.
  const std::vector<std::vector<Variant>> lists = {
      {Variant(), Variant(-Limits::infinity()), Variant(Limits::lowest()), Variant(-7.0), Variant(0.0),
       Variant(Limits::denorm_min()), Variant(0.1), Variant(0.3), Variant(0.1 + 0.2), Variant(5.0),
       Variant(Limits::max()), Variant(Limits::infinity()), Variant(Limits::quiet_NaN())},
      {decimal(24, 7, 0, true), decimal(24, 1, 0, true), decimal(0, 0, 28), Variant(1), decimal(28, 1, 28),
       decimal(27, 1, 27), Variant(1e24), decimal(24, 1), decimal(25, 15, 1), decimal(24, 2), decimal(24, 7),
       decimal(28, 1), Variant(1e29)},
      {Variant(), Variant(-1e300), Variant(-2.5), Variant(-2), Variant(-1e-300), Variant(0), Variant(1e-300),
       Variant(1), Variant(1.5), Variant(2), Variant(1000), Variant(large), Variant(larger), Variant(1e300)},
      {Variant(), Variant::fromDate(-1.25), Variant::fromDate(-1.5), Variant::fromDate(0.25), Variant::fromDate(46000)},
      {Variant(), Variant(u""), Variant(u"a"), Variant(u"a b"), Variant(u"ab"), Variant(u"\u00E4b"), Variant(u"B"),
       Variant(u"c")},
      {Variant(), Variant(false), Variant(true)},
  };
  // Some places in the lists are easy to get wrong. Of the dates, -1.25 comes before -1.5, because
  // the fraction is the time of day and counts forward even on days before zero. Among the texts,
  // "B" stands between "ab" and "c", so case doesn't decide.
  for (const auto& list : lists) {
    for (std::size_t i = 0; i < list.size(); ++i) {
      for (std::size_t j = 0; j < list.size(); ++j) {
        for (const bool isAscending : {true, false}) {
          // What follows counts only among equals.
          std::u16string first, second;
          appendSortKey(list[i], isAscending, false, first);
          appendSortKey(list[j], isAscending, false, second);
          // The second part is always lower in the first text. So equal values must give first <
          // second in both directions, while for unequal ones this part must not tip the scale,
          // even where one text begins with the other, as "a" and "ab" do.
          appendSortKey(Variant(1), true, false, first);
          appendSortKey(Variant(2), true, false, second);
          EXPECT_EQ(first < second, i == j || (i < j) == isAscending) << i << ' ' << j;
        }
      }
    }
  }
}

}  // namespace
}  // namespace tv
