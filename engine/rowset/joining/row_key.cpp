/*
 * Computes the hashes by which keys are compared without asking a source. hashesOf makes them for
 * one value in 64 bits, in separate ways for texts, for Booleans and dates, and for numbers. One
 * RowKey::of shortens these to a RowKey, and the other joins the parts of a key into one. A value
 * that doesn't fit its column's type has no hashes, which the callers have to handle.
 */
#include "rowset/joining/row_key.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <random>

#include "core/errors.h"
#include "core/numbers.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"
#include "rowset/joining/text_hashes.h"

namespace tv {
namespace {

// The seed differs in each process, so that nobody can prepare different values with the same hash.
std::uint64_t scramble(std::uint64_t hash) {
  // The lowest bit is set, so the factor is odd and never zero.
  static const std::uint64_t start = std::uint64_t{std::random_device()()} << 32 | std::random_device()() | 1;
  __extension__ using Product = unsigned __int128;
  const Product product = Product{hash ^ (start >> 1)} * start;
  return static_cast<std::uint64_t>(product >> 64) ^ static_cast<std::uint64_t>(product);
}

// Scrambling only the former hash makes the order of the parts count.
std::uint64_t mix(std::uint64_t hash, std::uint64_t part) { return scramble(hash) + part; }
std::uint32_t fold(std::uint64_t hash) { return static_cast<std::uint32_t>(hash ^ (hash >> 32)); }

// ---- Numbers ----

constexpr double exactNumbers = 1e15;  // numbers count to their 15th digit

std::optional<std::int64_t> wholeNumber(double number) {
  // The negated test also turns NaN away, before the cast to an integer.
  if (!(std::abs(number) < exactNumbers) || number != std::trunc(number)) return std::nullopt;
  return static_cast<std::int64_t>(number);
}

// Nothing for a value that is no whole number, or a large one. A column of 64-bit integers has all their digits.
std::optional<std::int64_t> wholeNumber(const VARIANT& value, QEValueTypeEnum type) {
  switch (value.vt) {
    case VT_I4:
      return value.lVal;
    case VT_CY:
      // Currency counts in ten-thousandths: 30,000 is 3, while 25,000 is 2.5 and not whole. Its
      // largest value lies below 1e15, so no limit needs testing.
      if (value.cyVal.int64 % 10'000 != 0) return std::nullopt;
      return value.cyVal.int64 / 10'000;
    case VT_DECIMAL: {
      DECIMAL decimal = getDecimal(value);
      if (decimal.Hi32 != 0) return std::nullopt;
      // Trailing zeros go first: 12.00, held as 1200 with scale 2, becomes 12, while 12.50 stops
      // at 125 with scale 1 and isn't whole.
      for (; decimal.scale > 0 && decimal.Lo64 % 10 == 0; --decimal.scale) decimal.Lo64 /= 10;
      const bool isExact = type == QEInt64sValue || type == QEInt64uValue;
      const auto end = isExact ? std::uint64_t{1} << 63 : static_cast<std::uint64_t>(exactNumbers);
      if (decimal.scale > 0 || decimal.Lo64 >= end) return std::nullopt;
      const auto magnitude = static_cast<std::int64_t>(decimal.Lo64);
      return decimal.sign ? -magnitude : magnitude;
    }
    default:
      return wholeNumber(VariantGetDouble(value));
  }
}

// ---- Texts ----

std::uint64_t hashOf(std::u16string_view text) {
  // The length goes in first, because the last part is filled up with zeros and could otherwise
  // not be told from a text that ends in null characters.
  std::uint64_t hash = scramble(text.size());
  for (; !text.empty(); text.remove_prefix(std::min<std::size_t>(text.size(), 4))) {
    std::uint64_t part = 0;
    std::memcpy(&part, text.data(), std::min(text.size() * sizeof(char16_t), sizeof part));
    hash = scramble(hash ^ part) ^ std::rotl(part, 23);
  }
  return hash;
}

// The hashes of a RowKey in full length.
struct Hashes {
  std::uint64_t exact;
  std::uint64_t loose;
  std::optional<std::uint64_t> folded = {};  // of plain values
};

std::optional<Hashes> hashesOf(const VARIANT& value, QEValueTypeEnum type, bool byLetter) {
  if ((value.vt == VT_BSTR) != isText(type)) return std::nullopt;
  if (value.vt == VT_BSTR) {
    const std::u16string_view text = view(value.bstrVal);
    if (byLetter) {
      const std::uint64_t letters = letterHashOf(text);
      return Hashes{hashOf(text), letters, letters};
    }
    const std::uint64_t plain = plainHashOf(text);
    return Hashes{hashOf(text), looseHashOf(text), plain ? std::optional(plain) : std::nullopt};
  }
  if (value.vt == VT_BOOL || value.vt == VT_DATE) {
    if ((value.vt == VT_BOOL) != (type == QEBooleanValue) || (value.vt == VT_DATE && isNumber(type)))
      return std::nullopt;
    constexpr double millisecondsOfDay = 86'400'000;
    // The engine itself compares times by the second, whatever their day is.
    const double number = value.vt == VT_BOOL   ? value.boolVal != VARIANT_FALSE
                          : type == QETimeValue ? VariantDateToDbDate(value.date, 0).time
                                                : std::round(value.date * millisecondsOfDay);
    // Adding 0.0 turns a negative zero into a positive one, as their bits differ though they are
    // equal. The exact hash keeps the date unrounded, so dates that round to the same millisecond
    // are similar, not the same.
    return Hashes{value.vt == VT_BOOL ? value.boolVal != VARIANT_FALSE : std::bit_cast<std::uint64_t>(value.date + 0.0),
                  std::bit_cast<std::uint64_t>(number + 0.0)};
  }
  if (!isNumber(type) || VariantIsArray(value) || VariantIsInterface(value)) return std::nullopt;
  // A whole number is its own hash, so that consecutive keys lie side by side in hash tables.
  if (const auto whole = wholeNumber(value, type)) {
    const auto number = static_cast<std::uint64_t>(*whole);
    // The type of the value plays no part here: 3 as an integer, a double or a decimal gives the
    // same key.
    return Hashes{number, number, number};
  }
  // A source may take a number that is whole to 15 digits for that whole number.
  const double rounded = RoundDoubleToFifteenDigits(VariantGetDouble(value));
  // 2.9999999999999996 becomes 3 here and gets the loose hash of 3 but no folded one, so the two
  // count as similar. Its exact hash is made from the unrounded digits.
  const auto whole = wholeNumber(rounded);
  const auto bits = std::bit_cast<std::uint64_t>(rounded);
  std::uint64_t digits = bits;
  if (value.vt == VT_R8) digits = std::bit_cast<std::uint64_t>(value.dblVal);
  if (value.vt == VT_DECIMAL) {
    const DECIMAL decimal = getDecimal(value);
    // Scale and sign share one part: scale 2 with a minus gives 5.
    digits = mix(mix(decimal.Lo64, decimal.Hi32), decimal.scale * 2u + (decimal.sign != 0));
  }
  constexpr std::uint64_t notWhole = 0x5851F42D4C957F2D;
  return Hashes{mix(digits, notWhole ^ value.vt), whole ? static_cast<std::uint64_t>(*whole) : bits};
}

}  // namespace

bool RowKey::supports(QEValueTypeEnum type) {
  return isText(type) || type == QEBooleanValue || isNumber(type) || isDateOrTime(type);
}

RowKey RowKey::of(std::span<const RowKey> parts) {
  if (parts.empty()) return {};
  RowKey key = parts[0];
  for (const RowKey& part : parts.subspan(1)) {
    key.exact = mix(key.exact, part.exact);
    key.loose = static_cast<std::uint32_t>(mix(key.loose, part.loose));
    const bool isPlain = key.folded && part.folded;
    // One part that isn't plain makes the whole key not plain. A plain hash of 0 is raised to 1,
    // since 0 has that other meaning.
    key.folded = isPlain ? std::max(static_cast<std::uint32_t>(mix(key.folded, part.folded)), 1u) : 0;
  }
  return key;
}

std::optional<RowKey> RowKey::of(const VARIANT& value, QEValueTypeEnum type, bool byLetter) {
  const auto hashes = hashesOf(value, type, byLetter);
  if (!hashes) return std::nullopt;
  // The number 0, for example, gets a loose hash of 0 and a folded one of 1.
  return RowKey{hashes->exact, fold(hashes->loose), hashes->folded ? std::max(fold(*hashes->folded), 1u) : 0};
}

bool RowKey::mayEqual(const VARIANT& value, const VARIANT& other, QEValueTypeEnum type, bool byLetter) {
  const auto left = hashesOf(value, type, byLetter);
  const auto right = hashesOf(other, type, byLetter);
  // Without hashes, nothing rules out that the values are equal.
  if (!left || !right) return true;
  return left->loose == right->loose && (!left->folded || !right->folded || left->folded == right->folded);
}

}  // namespace tv
