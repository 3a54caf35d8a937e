#include "rowset/keeping/sort_key.h"

#include <tvplatform/text.h>
#include <tvplatform/text_order.h>

#include <cmath>

#include "core/variants.h"

namespace tv {
namespace {

// What may stand in one column, in its order.
enum Kind : char16_t { Nothing, NegativeNumber, Zero, PositiveNumber, Text };

void appendUnits(std::uint64_t number, std::u16string& key) {
  for (int shift = 48; shift >= 0; shift -= 16) key += static_cast<char16_t>(number >> shift);
}

// With the 64 binary digits that integers need.
void appendNumber(long double number, std::u16string& key) {
  key += number < 0 ? NegativeNumber : number > 0 ? PositiveNumber : Zero;
  if (!(std::abs(number) > 0)) return;
  const std::size_t start = key.size();
  int exponent = 0;
  const long double fraction = std::frexp(std::abs(number), &exponent);
  key += static_cast<char16_t>(0x8000 + exponent);
  appendUnits(std::isinf(number) ? 0 : static_cast<std::uint64_t>(std::ldexp(fraction, 64)), key);
  if (number > 0) return;
  for (std::size_t i = start; i < key.size(); ++i) key[i] = static_cast<char16_t>(~key[i]);
}

long double numberOf(const VARIANT& value) {
  if (value.vt == VT_I4) return value.lVal;
  if (value.vt == VT_BOOL) return value.boolVal != VARIANT_FALSE;
  // Before 30 December 1899 the fraction still counts forwards within its day.
  if (value.vt == VT_DATE) return std::trunc(value.date) + std::abs(value.date - std::trunc(value.date));
  if (value.vt != VT_DECIMAL) return VariantGetDouble(value);
  const DECIMAL decimal = getDecimal(value);
  const long double digits = std::ldexp(static_cast<long double>(decimal.Hi32), 64) + decimal.Lo64;
  const long double number = digits / std::pow(10.0L, decimal.scale);
  return decimal.sign ? -number : number;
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
    appendNumber(numberOf(value), key);
  }
  if (isAscending) return;
  for (std::size_t i = start; i < key.size(); ++i) key[i] = static_cast<char16_t>(~key[i]);
}

void appendIdentity(const VARIANT& value, std::u16string& key) {
  if (VariantIsNull(value)) {
    key += Nothing;
    return;
  }
  key += static_cast<char16_t>(value.vt);
  if (value.vt == VT_BSTR || VariantIsArray(value)) {
    const std::u16string bytes = value.vt == VT_BSTR ? std::u16string() : ByteArrayToHexString(value);
    const std::u16string_view text = value.vt == VT_BSTR ? view(value.bstrVal) : bytes;
    appendUnits(text.size(), key);
    key += text;
  } else if (value.vt == VT_DECIMAL) {
    const DECIMAL decimal = getDecimal(value);
    appendUnits(decimal.Lo64, key);
    appendUnits(std::uint64_t{decimal.Hi32} << 32 | decimal.scale << 8 | decimal.sign, key);
  } else {
    appendUnits(value.ullVal, key);
  }
}

}  // namespace tv
