#pragma once

#include <charconv>
#include <cmath>

namespace tv {

// The shortest digits that read back as the same number, with an exponent only where plain digits
// would be long. Gives the end; 32 characters are enough.
template <class Float>
char* writeNumber(char* text, Float number) {
  const Float size = std::abs(number);
  const bool plain = number == 0 || (size >= Float(1e-5) && size < Float(1e15));
  return std::to_chars(text, text + 32, number, plain ? std::chars_format::fixed : std::chars_format::scientific).ptr;
}

}  // namespace tv
