#pragma once

#include <tvplatform/values.h>

#include <cstdint>
#include <string_view>
#include <variant>

#include "decimal.h"

namespace tv {

// The number that a VARIANT of any type shows. A text is only looked at when a number is asked for,
// so that it is rounded once; it stays the VARIANT's. Failures are thrown as ResultError.
class Number {
 public:
  explicit Number(const VARIANT& value);  // no reference

  double toDouble() const;
  Decimal toDecimal() const;
  // The number of units of 10^-decimals, rounded half to even.
  int128 count(int decimals) const;
  Bstr text() const;

  // Unordered when one of them is no number.
  friend std::partial_ordering operator<=>(const Number& a, const Number& b);

 private:
  using Content = std::variant<std::int64_t, std::uint64_t, float, double, Decimal, std::u16string_view>;
  static Content read(const VARIANT& value);

  Content content_;
};

}  // namespace tv
