#pragma once

#include <tvplatform/variant.h>

#include <array>
#include <cstdint>
#include <string>

namespace tv {

// To significant decimal digits, so that 0.1 * 3 is 0.3. What can't be scaled stays as it is.
double RoundFloatToSevenDigits(float value);
double RoundDoubleToFifteenDigits(double value);

// The words of an unscaled, unsigned decimal, the highest first.
std::array<std::uint32_t, 3> DecimalToDbDecimal(const DECIMAL& value);
std::u16string DbDecimalToText(const DECIMAL& value);

}  // namespace tv
