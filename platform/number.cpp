/*
 * Reads the number in a VARIANT and gives it as a double, a Decimal, a scaled count or text.
 * Number::read reduces the many VARIANT types to the few alternatives of Content, and each
 * conversion visits that content and picks the overload for what it holds. Text is parsed by the
 * conversion itself, straight to the form asked for. Comparison goes by doubles first and by exact
 * values only when those are the same.
 */
#include "number.h"

#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <cmath>
#include <concepts>

#include "ascii.h"
#include "number_text.h"

namespace tv {
namespace {

// One more than the largest 96-bit magnitude.
constexpr double decimalLimit = 0x1p96;

double parseDouble(std::string_view text) {
  // from_chars takes no leading plus, so it is stepped over. In "+-5" it stays, or the text would
  // pass for -5.
  const char* const start = text.data() + (text.starts_with('+') && !text.starts_with("+-"));
  const char* const end = text.data() + text.size();
  double number = 0;
  const auto [stop, error] = std::from_chars(start, end, number);
  if (error == std::errc() && stop == end && std::isfinite(number)) return number;
  // Tells what is no number from what is too large, and makes 0 of what is too small.
  return Decimal::parse(text).toDouble();
}

int128 parseCount(std::string_view text, int decimals) {
  std::int64_t number = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  // The quick way for whole numbers of up to 64 bits. Other texts are parsed with the scale asked
  // for, so that they are rounded to it directly.
  if (decimals == 0 && error == std::errc() && stop == end) return number;
  return Decimal::parse(text, decimals).count(decimals);
}

double toDouble(std::u16string_view text) { return parseAscii(text, parseDouble); }
double toDouble(const Decimal& number) { return number.toDouble(); }
double toDouble(auto number) { return static_cast<double>(number); }

Decimal toDecimal(std::u16string_view text) {
  return parseAscii(text, [](std::string_view digits) { return Decimal::parse(digits); });
}
Decimal toDecimal(const Decimal& number) { return number; }
Decimal toDecimal(std::integral auto number) { return Decimal::from(int128{number}, 0); }
// As a double, 0.1f is about 0.1000000015; seven digits make it 0.1 again.
Decimal toDecimal(float number) { return Decimal::rounded(number, 7); }
Decimal toDecimal(double number) { return Decimal::rounded(number, 15); }

int128 toCount(std::u16string_view text, int decimals) {
  return parseAscii(text, [decimals](std::string_view digits) { return parseCount(digits, decimals); });
}
int128 toCount(const Decimal& number, int decimals) { return number.count(decimals); }
int128 toCount(std::integral auto number, int decimals) { return toDecimal(number).count(decimals); }
int128 toCount(std::floating_point auto number, int decimals) {
  // In the default rounding mode halves go to the even neighbour: 2.5 with no decimals gives 2,
  // and 3.5 gives 4.
  const double count = std::rint(number * std::pow(10.0, decimals));
  // Written as a negation so that NaN fails too. It has to come before the cast, which is
  // undefined for what an int128 can't hold.
  if (!(std::abs(count) < decimalLimit)) throw ResultError(DISP_E_OVERFLOW);
  return static_cast<int128>(count);
}

Bstr toBstr(std::u16string_view text) { return Bstr(text); }
Bstr toBstr(const Decimal& number) { return asciiBstr(number.text()); }
Bstr toBstr(std::integral auto number) {
  // The longest 64-bit numbers take 20 characters.
  char text[32];
  return asciiBstr({text, std::to_chars(text, std::end(text), number).ptr});
}
Bstr toBstr(std::floating_point auto number) {
  char text[32];
  return asciiBstr({text, writeNumber(text, number)});
}

}  // namespace

Number::Number(const VARIANT& value) : content_(read(value)) {}

Number::Content Number::read(const VARIANT& value) {
  switch (value.vt) {
    // Empty counts as 0, while Null ends in the type mismatch below.
    case VT_EMPTY:
      return std::int64_t{0};
    case VT_I1:
      return std::int64_t{value.cVal};
    case VT_I2:
      return std::int64_t{value.iVal};
    case VT_I4:
    case VT_INT:
    case VT_ERROR:
      return std::int64_t{value.lVal};
    case VT_I8:
      return value.llVal;
    case VT_UI1:
      return std::int64_t{value.bVal};
    case VT_UI2:
      return std::int64_t{value.uiVal};
    case VT_UI4:
    case VT_UINT:
      return std::int64_t{value.ulVal};
    case VT_UI8:
      // The one integer type whose values may not fit in an int64.
      return value.ullVal;
    case VT_BOOL:
      // True counts as -1, whatever nonzero value the field holds.
      return std::int64_t{value.boolVal ? VARIANT_TRUE : VARIANT_FALSE};
    case VT_R4:
      return value.fltVal;
    case VT_R8:
    case VT_DATE:
      return value.dblVal;
    case VT_CY:
      // A currency counts ten-thousandths: 12345 is 1.2345.
      return Decimal::from(value.cyVal.int64, 4);
    case VT_DECIMAL:
      return Decimal::from(getDecimal(value));
    case VT_BSTR:
      // Not checked here: a text that is no number fails only when a number is asked for, and
      // text() still returns it.
      return trim(view(value.bstrVal));
    default:
      throw ResultError(DISP_E_TYPEMISMATCH);
  }
}

double Number::toDouble() const {
  return std::visit([](const auto& number) { return tv::toDouble(number); }, content_);
}

Decimal Number::toDecimal() const {
  return std::visit([](const auto& number) { return tv::toDecimal(number); }, content_);
}

int128 Number::count(int decimals) const {
  return std::visit([decimals](const auto& number) { return toCount(number, decimals); }, content_);
}

Bstr Number::text() const {
  return std::visit([](const auto& number) { return toBstr(number); }, content_);
}

std::partial_ordering operator<=>(const Number& a, const Number& b) {
  const double x = a.toDouble();
  const double y = b.toDouble();
  // NaN differs from everything, itself included, so it leaves here as unordered. Beyond the limit
  // a Decimal can't hold the number, and the doubles have to decide.
  if (x != y || std::abs(x) > decimalLimit) return x <=> y;

  // Exact numbers can still differ where their nearest doubles are the same. A binary fraction
  // stands for every decimal that it is nearest to.
  const auto isBinary = [](const Number& number) {
    return std::holds_alternative<double>(number.content_) || std::holds_alternative<float>(number.content_);
  };
  if ((isBinary(a) || isBinary(b)) && x != std::trunc(x)) return std::partial_ordering::equivalent;
  const auto exact = [&](const Number& number) {
    // A double without a fraction converts exactly. The double 9007199254740992 and the integer
    // 9007199254740993 are the same as doubles, and this step finds the first one smaller.
    return isBinary(number) ? Decimal::from(static_cast<int128>(x), 0) : number.toDecimal();
  };
  return exact(a) <=> exact(b);
}

}  // namespace tv
