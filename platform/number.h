#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "decimal.h"

namespace tv {

// The number that a VARIANT of any type holds. A text is kept as it is, so that it is rounded only
// once, to what is asked for. Failures are thrown as ResultError.
class Number {
 public:
  explicit Number(const VARIANT& value);  // no reference

  double toDouble() const;
  Decimal toDecimal() const;
  // The number of units of 10^-decimals, rounded half to even.
  int128 count(int decimals) const;
  std::string text() const;

  // Unordered when one of them is no number.
  friend std::partial_ordering operator<=>(const Number& a, const Number& b);

 private:
  using Content = std::variant<std::int64_t, std::uint64_t, float, double, Decimal, std::string>;
  static Content read(const VARIANT& value);

  Content content_;
};

}  // namespace tv
