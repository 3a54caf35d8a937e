/*
 * Writes a DATE as text and reads it back, both by way of SYSTEMTIME. parseDate walks the text
 * with a Scanner whose steps take off what they match, so the order of the calls is the grammar.
 * What the scanner leaves over at the end makes the text invalid.
 */
#include "date_text.h"

#include <tvplatform/datetime.h>
#include <tvplatform/values.h>

#include <algorithm>
#include <charconv>
#include <tuple>

namespace tv {
namespace {

void appendDigits(std::string& text, unsigned number, int digits) {
  text.append(digits, '0');
  // Overwrites the zeros from the right, so 7 in two digits gives 07. The number must not have
  // more digits than asked for.
  for (auto digit = text.rbegin(); number != 0; number /= 10) *digit++ = static_cast<char>('0' + number % 10);
}

// Takes a text apart from the left.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : rest_(text) {}

  bool atEnd() const { return rest_.empty(); }
  bool skip(char character) {
    if (!rest_.starts_with(character)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  std::uint16_t number(std::size_t minDigits, std::size_t maxDigits) {
    // Takes the whole run of digits, so 123 fails where two are allowed instead of leaving the 3
    // behind. At most four are asked for, which fit 16 bits.
    const std::size_t digits = std::min(rest_.find_first_not_of("0123456789"), rest_.size());
    if (digits < minDigits || digits > maxDigits) throw ResultError(DISP_E_TYPEMISMATCH);
    std::uint16_t number = 0;
    std::from_chars(rest_.data(), rest_.data() + digits, number);
    rest_.remove_prefix(digits);
    return number;
  }
  double fraction() {
    double number = 0;
    const char* end = rest_.data() + rest_.size();
    const auto [stop, error] = std::from_chars(rest_.data(), end, number, std::chars_format::fixed);
    // The test for the point keeps out signs, inf and nan, which from_chars would accept.
    if (!rest_.starts_with('.') || error != std::errc()) throw ResultError(DISP_E_TYPEMISMATCH);
    rest_.remove_prefix(stop - rest_.data());
    return number;
  }

 private:
  std::string_view rest_;
};

}  // namespace

std::string dateText(DATE date) {
  SYSTEMTIME time;
  if (!VariantTimeToSystemTime(date, &time)) throw ResultError(DISP_E_OVERFLOW);
  const bool hasDate = std::tie(time.wYear, time.wMonth, time.wDay) != std::tuple(1899, 12, 30);
  // Milliseconds do not count: a quarter of a second past midnight is still midnight.
  const bool hasTime = time.wHour || time.wMinute || time.wSecond;

  std::string text;
  text.reserve(std::size("YYYY-MM-DD HH:MM:SS"));
  if (hasDate) {
    appendDigits(text, time.wYear, 4);
    appendDigits(text += '-', time.wMonth, 2);
    appendDigits(text += '-', time.wDay, 2);
    if (!hasTime) return text;
    text += ' ';
  }
  appendDigits(text, time.wHour, 2);
  appendDigits(text += ':', time.wMinute, 2);
  appendDigits(text += ':', time.wSecond, 2);
  return text;
}

DATE parseDate(std::string_view text) {
  SYSTEMTIME time{1899, 12, 0, 30, 0, 0, 0, 0};
  double fraction = 0;

  Scanner scanner(text);
  const std::size_t separator = text.find_first_of("-/");
  if (separator != text.npos) {
    time.wYear = scanner.number(4, 4);
    // Needs no check: with any other character here, reading the month fails.
    scanner.skip(text[separator]);
    time.wMonth = scanner.number(1, 2);
    if (!scanner.skip(text[separator])) throw ResultError(DISP_E_TYPEMISMATCH);
    time.wDay = scanner.number(1, 2);
  }
  // A text without a date must be a time, so an empty one fails at the hour.
  if (separator == text.npos || scanner.skip('T') || scanner.skip(' ')) {
    time.wHour = scanner.number(1, 2);
    if (!scanner.skip(':')) throw ResultError(DISP_E_TYPEMISMATCH);
    time.wMinute = scanner.number(2, 2);
    if (scanner.skip(':')) {
      time.wSecond = scanner.number(2, 2);
      if (!scanner.atEnd()) fraction = scanner.fraction();
    }
  }
  DATE date = 0;
  if (!scanner.atEnd() || !SystemTimeToVariantTime(&time, &date)) throw ResultError(DISP_E_TYPEMISMATCH);
  // The fraction is kept apart because SYSTEMTIME stops at milliseconds. Before day 0 later times
  // are lower numbers, hence the subtraction.
  const double days = fraction / 86400;
  return date < 0 ? date - days : date + days;
}

}  // namespace tv
