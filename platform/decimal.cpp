#include "decimal.h"

#include <tvplatform/values.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

namespace tv {
namespace {

// A record has 96 bits for the magnitude: Hi32 above Lo64.
constexpr uint128 magnitudeLimit = uint128{1} << 96;

constexpr auto powersOfTen = [] {
  // 10^38 is the largest power of ten that fits 128 bits.
  std::array<uint128, 39> powers{1};
  for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}();

// Takes off the last digits. `more` says that digits other than 0 followed them.
uint128 dropDigits(uint128 number, std::int64_t digits, bool more = false) {
  // With a divisor of 1 the test for a half below would compare 0 with 0 and round odd numbers up.
  if (digits == 0) return number;
  // A 128-bit number is less than half of 10^39, so it rounds to 0.
  if (digits >= std::ssize(powersOfTen)) return 0;
  const uint128 divisor = powersOfTen[digits];
  const uint128 quotient = number / divisor;
  const uint128 rest = number % divisor;
  // Dropping one digit turns 25 into 2 and 35 into 4, but 25 with more behind it into 3.
  const bool up = rest == divisor / 2 ? more || quotient % 2 == 1 : rest > divisor / 2;
  return quotient + up;
}

bool isDigit(char character) { return character >= '0' && character <= '9'; }

// At least so many digits, with zeros in front.
std::string digitsOf(uint128 number, std::size_t minDigits = 1) {
  char text[40];
  char* const end = std::end(text);
  char* start = end;
  for (; number > UINT64_MAX; number /= 10) *--start = static_cast<char>('0' + static_cast<int>(number % 10));
  // Zero writes no digit here; the padding supplies it.
  for (auto rest = static_cast<std::uint64_t>(number); rest != 0; rest /= 10)
    *--start = static_cast<char>('0' + rest % 10);
  while (end - start < static_cast<std::ptrdiff_t>(minDigits)) *--start = '0';
  return {start, end};
}

}  // namespace

Decimal Decimal::from(const DECIMAL& record) {
  if (record.scale > maxScale) throw ResultError(E_INVALIDARG);
  return {uint128{record.Hi32} << 64 | record.Lo64, record.scale, (record.sign & 0x80) != 0};
}

Decimal Decimal::from(int128 number, int scale) {
  const bool negative = number < 0;
  // Negated as unsigned, because the lowest int128 has no positive counterpart.
  return {negative ? -static_cast<uint128>(number) : static_cast<uint128>(number), scale, negative};
}

Decimal Decimal::rounded(double number, int digits) {
  // Written as a negation so that NaN is refused as well.
  if (!(std::abs(number) < static_cast<double>(magnitudeLimit))) throw ResultError(DISP_E_OVERFLOW);
  char text[32];
  // One digit stands before the point, so 1234.5 with three digits prints as 1.23e+03 and is
  // parsed as 1230.
  const char* end = std::to_chars(text, std::end(text), number, std::chars_format::scientific, digits - 1).ptr;
  return parse({text, end}).withoutTrailingZeros();
}

Decimal Decimal::parse(std::string_view text, int maxScale) {
  const auto fail = [] { return ResultError(DISP_E_TYPEMISMATCH); };
  const char* at = text.data();
  const char* const end = at + text.size();

  Decimal result;
  if (at != end && (*at == '-' || *at == '+')) result.negative = *at++ == '-';

  // Digits past those that can matter only tell how to round.
  constexpr uint128 enough = powersOfTen[36];
  std::int64_t scale = 0;
  bool more = false;
  bool anyDigit = false;
  for (bool fraction = false; at != end; ++at) {
    if (*at == '.' && !fraction) {
      fraction = true;
      continue;
    }
    if (!isDigit(*at)) break;
    anyDigit = true;
    const bool kept = result.magnitude < enough;
    if (kept) result.magnitude = result.magnitude * 10 + (*at - '0');
    else more |= *at != '0';
    // A digit kept after the point raises the scale, and one left out before the point lowers it;
    // the other two cases cancel out. 12.34 becomes 1234 with scale 2.
    scale += int{fraction} - int{!kept};
  }
  if (!anyDigit) throw fail();

  if (at != end && (*at == 'e' || *at == 'E')) {
    ++at;
    // from_chars takes no plus sign, so it is skipped here. A digit must follow, or e+-5 would
    // pass.
    if (at != end && *at == '+' && ++at != end && !isDigit(*at)) throw fail();
    std::int32_t exponent = 0;
    const bool negative = at != end && *at == '-';
    const auto [stop, error] = std::from_chars(at, end, exponent);
    if (error == std::errc::invalid_argument) throw fail();
    // from_chars leaves the value alone when it is out of range. The extremes lead to overflow or
    // to 0, as the true exponent would.
    if (error == std::errc::result_out_of_range) exponent = negative ? INT32_MIN : INT32_MAX;
    at = stop;
    scale -= exponent;
  }
  if (at != end) throw fail();

  // Zero must leave here: it would not reach the limit below, and the loop would run through the
  // whole exponent. The sign of -0 goes too.
  if (result.magnitude == 0) return {};
  for (; scale < 0; ++scale) {
    // Tested before multiplying, as ten times a number below 2^96 still fits 128 bits.
    if (result.magnitude >= magnitudeLimit) throw ResultError(DISP_E_OVERFLOW);
    result.magnitude *= 10;
  }
  // Starts with the digits beyond maxScale and drops one more each time until the number fits 96
  // bits. Each try rounds the full magnitude, so nothing is rounded twice. With maxScale 2, 1.005
  // gives 1.00 and 1.0051 gives 1.01. Digits before the point are not dropped; a number still too
  // large overflows.
  for (std::int64_t drop = std::max<std::int64_t>(0, scale - maxScale); drop <= scale; ++drop) {
    const uint128 rounded = dropDigits(result.magnitude, drop, more);
    if (rounded < magnitudeLimit) return {rounded, static_cast<int>(scale - drop), result.negative};
  }
  throw ResultError(DISP_E_OVERFLOW);
}

DECIMAL Decimal::record() const {
  return {.wReserved = 0,
          .scale = static_cast<std::uint8_t>(scale),
          .sign = static_cast<std::uint8_t>(negative && magnitude != 0 ? 0x80 : 0),
          .Hi32 = static_cast<std::uint32_t>(magnitude >> 64),
          .Lo64 = static_cast<std::uint64_t>(magnitude)};
}

double Decimal::toDouble() const {
  // With both operands exact doubles the division rounds only once.
  constexpr int exactPowers = 22;
  // 2^53 and 10^22 are the bounds for exact operands. With scale 0 the divisor is 1, so only
  // converting the magnitude can round.
  if (scale == 0 || (scale <= exactPowers && magnitude <= uint128{1} << 53)) {
    const double number = static_cast<double>(magnitude) / static_cast<double>(powersOfTen[scale]);
    return negative ? -number : number;
  }
  const std::string digits = text();
  double number = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return number;
}

int128 Decimal::count(int decimals) const {
  // 1.25 counted with one decimal is 12, and 1.5 with four is 15000. A 96-bit magnitude has room
  // for nine added digits.
  const uint128 number =
      scale > decimals ? dropDigits(magnitude, scale - decimals) : magnitude * powersOfTen[decimals - scale];
  return negative ? -static_cast<int128>(number) : static_cast<int128>(number);
}

Decimal Decimal::withoutTrailingZeros() const {
  Decimal result = *this;
  for (; result.scale > 0 && result.magnitude % 10 == 0; --result.scale) result.magnitude /= 10;
  return result;
}

std::string Decimal::text() const {
  const Decimal shortest = withoutTrailingZeros();
  // One digit more than the scale puts a zero before the point: 5 with scale 2 becomes 005, then
  // 0.05.
  std::string text = digitsOf(shortest.magnitude, shortest.scale + 1);
  if (shortest.scale > 0) text.insert(text.end() - shortest.scale, '.');
  if (negative && magnitude != 0) text.insert(text.begin(), '-');
  return text;
}

std::strong_ordering operator<=>(const Decimal& a, const Decimal& b) {
  // Whole parts and fractions are compared separately, because bringing the full magnitudes to one
  // scale could exceed 128 bits. Both parts carry the sign, so -1.5 comes before -1.2, and -0
  // equals 0.
  const auto parts = [](const Decimal& number) {
    const uint128 unit = powersOfTen[number.scale];
    const int128 sign = number.negative ? -1 : 1;
    const uint128 fraction = number.magnitude % unit * powersOfTen[Decimal::maxScale - number.scale];
    return std::pair(sign * static_cast<int128>(number.magnitude / unit), sign * static_cast<int128>(fraction));
  };
  const auto [wholeA, fractionA] = parts(a);
  const auto [wholeB, fractionB] = parts(b);
  return wholeA != wholeB ? wholeA <=> wholeB : fractionA <=> fractionB;
}

}  // namespace tv
