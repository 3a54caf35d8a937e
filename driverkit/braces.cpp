/*
 * Puts values in braces, doubling each closing brace within, and takes them out again.
 */
#include "driverkit/braces.h"

#include <tvplatform/text.h>

namespace tv {

std::u16string inBraces(std::u16string_view value) {
  // Outer spaces need braces too; an empty value stays as it is.
  const bool isPlain = value.find_first_of(u";{}") == value.npos && trim(value).size() == value.size();
  return isPlain ? std::u16string(value) : alwaysInBraces(value);
}

std::u16string alwaysInBraces(std::u16string_view value) {
  std::u16string result = u"{";
  for (const char16_t character : value) result.append(character == u'}' ? 2 : 1, character);
  return result + u'}';
}

// Needs text at its opening brace: {a}}b};c gives a}b and leaves ;c.
std::u16string takeFromBraces(std::u16string_view& text) {
  std::u16string value;
  text.remove_prefix(1);
  while (!text.empty()) {
    const char16_t character = text.front();
    text.remove_prefix(1);
    if (character == u'}') {
      if (!text.starts_with(u'}')) break;
      text.remove_prefix(1);
    }
    value += character;
  }
  return value;
}

}  // namespace tv
