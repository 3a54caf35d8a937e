/*
 * Turns values into strings whose plain comparison orders the values or finds equal ones. Each
 * value begins with a unit for its kind; numbers of all types then go through appendDigits(),
 * which gives them one decimal form, so that an integer, a currency and a floating number can be
 * compared exactly. Sort keys fold texts as asked and can be inverted for descending order, while
 * identities keep texts as they are.
 */
#include "rowset/keeping/sort_key.h"

#include <tvplatform/text.h>
#include <tvplatform/text_order.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

#include "core/variants.h"

namespace tv {
namespace {

// What may stand in one column, in its order.
enum Kind : char16_t {
  Nothing,
  NegativeInfinity,
  NegativeNumber,
  Zero,
  PositiveNumber,
  PositiveInfinity,
  NotANumber,
  Text,
  Bytes
};

void appendUnits(std::uint64_t number, std::u16string& key) {
  for (int shift = 48; shift >= 0; shift -= 16) key += static_cast<char16_t>(number >> shift);
}

// Turns the order round, since of two different units the greater one has the smaller complement.
// This needs keys that differ in some unit, not one that merely continues the other; numbers other
// than zero therefore all have the same length.
void invertFrom(std::size_t start, std::u16string& key) {
  for (std::size_t i = start; i < key.size(); ++i) key[i] = static_cast<char16_t>(~key[i]);
}

// As many as a DECIMAL can have.
constexpr std::size_t mostDigits = 29;
constexpr auto powersOfTen = [] {
  std::array<__uint128_t, mostDigits> powers{1};
  for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = 10 * powers[i - 1];
  return powers;
}();

// The number digits * 10^exponent. It is filled up to `mostDigits`, so that equal numbers have the same key.
void appendDigits(bool isNegative, __uint128_t digits, int exponent, std::u16string& key) {
  key += digits == 0 ? Zero : isNegative ? NegativeNumber : PositiveNumber;
  if (digits == 0) return;
  // Counts the powers above the digits. For 125 these are 10^3 to 10^28, so 26 zeros are added and
  // 29 digits result. 1.25 and 1.250 both end with the exponent -28 and the same digits.
  const auto missing = powersOfTen.end() - std::ranges::upper_bound(powersOfTen, digits);
  digits *= powersOfTen[static_cast<std::size_t>(missing)];
  const std::size_t start = key.size();
  // The offset lets negative exponents compare as unsigned units. The exponent goes before the
  // digits because all numbers have 29 of them, so the greater exponent means the greater amount.
  key += static_cast<char16_t>(0x8000 + exponent - missing);
  for (int shift = 96; shift >= 0; shift -= 16) key += static_cast<char16_t>(digits >> shift);
  if (isNegative) invertFrom(start, key);
}

// By the fewest decimal digits that tell it from all other floating numbers.
void appendFloating(double number, std::u16string& key) {
  if (!std::isfinite(number)) {
    key += std::isnan(number) ? NotANumber : number < 0 ? NegativeInfinity : PositiveInfinity;
    return;
  }
  char text[32];  // such as 1.25e+02
  const char* const end = std::to_chars(text, std::end(text), std::abs(number), std::chars_format::scientific).ptr;
  const char* next = text;
  std::uint64_t digits = 0;
  int count = 0;
  for (; *next != 'e'; ++next) {
    if (*next == '.') continue;
    // 125.0 is written as 1.25e+02, which gives the digits 125, a count of 3 and the exponent 2 -
    // 2 = 0, the same as for the integer 125.
    digits = 10 * digits + static_cast<std::uint64_t>(*next - '0');
    ++count;
  }
  int exponent = 0;
  // from_chars accepts a minus but no plus, so the plus is skipped.
  std::from_chars(next + (next[1] == '+' ? 2 : 1), end, exponent);
  appendDigits(number < 0, digits, exponent - (count - 1), key);
}

void appendWhole(std::int64_t number, int exponent, std::u16string& key) {
  // Widened before the sign changes, since the least 64-bit number has no positive counterpart in
  // 64 bits.
  const __int128_t wide = number;
  appendDigits(number < 0, static_cast<__uint128_t>(number < 0 ? -wide : wide), exponent, key);
}

void appendNumber(const VARIANT& value, std::u16string& key) {
  switch (value.vt) {
    case VT_BOOL:
      // VARIANT_TRUE is -1, but true counts as 1 here.
      return appendWhole(value.boolVal != VARIANT_FALSE, 0, key);
    case VT_I4:
      return appendWhole(value.lVal, 0, key);
    case VT_CY:
      return appendWhole(value.cyVal.int64, -4, key);
    case VT_DECIMAL: {
      const DECIMAL decimal = getDecimal(value);
      return appendDigits(decimal.sign != 0, __uint128_t{decimal.Hi32} << 64 | decimal.Lo64, -decimal.scale, key);
    }
    case VT_DATE:  // before 30 December 1899 the fraction still counts forwards within its day
      // -1.25 is 6:00 and -1.75 is 18:00 of the same day; they become -0.75 and -0.25, so the
      // later time is the greater number.
      return appendFloating(std::trunc(value.date) + std::abs(value.date - std::trunc(value.date)), key);
    default:
      return appendFloating(VariantGetDouble(value), key);
  }
}

}  // namespace

void appendSortKey(const VARIANT& value, bool isAscending, bool isCaseSensitive, std::u16string& key) {
  const std::size_t start = key.size();
  if (VariantIsNull(value)) {
    key += Nothing;
  } else if (value.vt == VT_BSTR || VariantIsArray(value)) {
    key += Text;
    std::u16string text;
    if (value.vt == VT_BSTR) makeTextKey(view(value.bstrVal), !isCaseSensitive, text);
    else text = ByteArrayToHexString(value);
    appendSortKey(text, key);
  } else {
    appendNumber(value, key);
  }
  // Inverts only this value's units, as the key may already hold other values. Empty values
  // thereby come last in descending order.
  if (!isAscending) invertFrom(start, key);
}

void appendIdentity(const VARIANT& value, std::u16string& key) {
  if (VariantIsNull(value)) {
    key += Nothing;
  } else if (value.vt == VT_BSTR || VariantIsArray(value)) {
    const bool isText = value.vt == VT_BSTR;
    const std::u16string bytes = isText ? std::u16string() : ByteArrayToHexString(value);
    const std::u16string_view text = isText ? view(value.bstrVal) : bytes;
    // Bytes have a kind of their own here, so they are no double of a text with the same
    // hexadecimal digits.
    key += isText ? Text : Bytes;
    // The length keeps neighbours apart: without it, the texts "ab" and "c" could be taken for "a"
    // and "bc".
    appendUnits(text.size(), key);
    key += text;
  } else {
    appendNumber(value, key);
  }
}

}  // namespace tv
