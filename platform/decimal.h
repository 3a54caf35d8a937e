#pragma once

#include <tvplatform/variant.h>

#include <compare>
#include <string>
#include <string_view>

namespace tv {

using int128 = __int128;
using uint128 = unsigned __int128;

// Exact decimal arithmetic over what a DECIMAL holds: a 96-bit magnitude and 0 to 28 decimals.
// What doesn't fit is rounded half to even, once. Failures are thrown as ResultError.
struct Decimal {
  static constexpr int maxScale = 28;

  uint128 magnitude = 0;
  int scale = 0;
  bool negative = false;

  static Decimal from(const DECIMAL& record);
  static Decimal from(int128 number, int scale);
  // Keeps the given number of significant digits, so that 0.1 stays 0.1.
  static Decimal rounded(double number, int digits);
  // Digits with optional sign, point and exponent.
  static Decimal parse(std::string_view text, int maxScale = Decimal::maxScale);

  DECIMAL record() const;
  double toDouble() const;
  // The number of units of 10^-decimals.
  int128 count(int decimals) const;
  Decimal withoutTrailingZeros() const;
  std::string text() const;  // without trailing zeros

  friend std::strong_ordering operator<=>(const Decimal& a, const Decimal& b);
  friend bool operator==(const Decimal& a, const Decimal& b) { return (a <=> b) == 0; }
};

}  // namespace tv
