/*
 * Checks rounding to significant digits and the word and text forms of a DECIMAL.
 */
#include "core/numbers.h"

#include <gtest/gtest.h>

#include <limits>

namespace tv {
namespace {

TEST(Numbers, RoundToSignificantDigits) {
  // Widened to double, 0.1F is about 0.10000000149, so it equals 0.1 only after rounding.
  EXPECT_EQ(RoundFloatToSevenDigits(0.1F), 0.1);
  EXPECT_EQ(RoundFloatToSevenDigits(0), 0);
  EXPECT_EQ(RoundFloatToSevenDigits(123456792.0F), 123456800);
  EXPECT_EQ(RoundDoubleToFifteenDigits(-0.1 * 3), -0.3);
  EXPECT_EQ(RoundDoubleToFifteenDigits(2.0 / 3), 0.666666666666667);
  EXPECT_EQ(RoundDoubleToFifteenDigits(1234567), 1234567);
}

TEST(Numbers, WhatCannotBeScaledStays) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  // Too small or infinite values must come back unchanged, not as zero or NaN.
  for (const double value : {1e-300, -1e-320, infinity, -infinity}) EXPECT_EQ(RoundDoubleToFifteenDigits(value), value);
}

TEST(Numbers, DecimalsAsWordsAndText) {
  const DECIMAL value{.wReserved = 0, .scale = 0, .sign = 0, .Hi32 = 1, .Lo64 = 0x2'0000'0003};
  // Words run from high to low: Hi32, then the upper and lower halves of Lo64.
  EXPECT_EQ(DecimalToDbDecimal(value), (std::array<std::uint32_t, 3>{1, 2, 3}));
  EXPECT_EQ(DbDecimalToText({.wReserved = 0, .scale = 2, .sign = 0x80, .Hi32 = 0, .Lo64 = 125}), u"-1.25");
}

}  // namespace
}  // namespace tv
