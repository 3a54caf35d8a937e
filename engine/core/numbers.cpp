#include "core/numbers.h"

#include <tvplatform/values.h>

#include <cmath>

#include "core/logging.h"

namespace tv {
namespace {

double roundToDigits(double value, int digits) {
  const double magnitude = std::abs(value);
  if (magnitude < 1e7 && std::trunc(value) == value) return value;
  const double scale = std::pow(10, digits - (std::floor(std::log10(magnitude)) + 1));
  if (!std::isfinite(scale) || !std::isfinite(value)) return value;
  return std::copysign(std::floor(magnitude * scale + 0.5) / scale, value);
}

}  // namespace

double RoundFloatToSevenDigits(float value) { return roundToDigits(value, 7); }
double RoundDoubleToFifteenDigits(double value) { return roundToDigits(value, 15); }

std::array<std::uint32_t, 3> DecimalToDbDecimal(const DECIMAL& value) {
  TV_ASSERT(value.scale == 0 && value.sign == 0);
  return {value.Hi32, static_cast<std::uint32_t>(value.Lo64 >> 32), static_cast<std::uint32_t>(value.Lo64)};
}

std::u16string DbDecimalToText(const DECIMAL& value) {
  Bstr text;
  VarBstrFromDec(&value, 0, 0, text.put());
  return text.str();
}

}  // namespace tv
