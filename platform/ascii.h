#pragma once

#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <algorithm>

// Numbers and dates are written and read as plain characters.
namespace tv {

inline Bstr asciiBstr(std::string_view text) {
  Bstr result = Bstr::take(SysAllocStringLen(nullptr, static_cast<std::uint32_t>(text.size())));
  if (!result.get()) throw std::bad_alloc();
  std::ranges::copy(text, result.get());
  return result;
}

// Hands the text to a parser, without an allocation for texts of usual length.
template <class Parser>
auto parseAscii(std::u16string_view text, Parser parser) {
  char characters[64];
  if (text.size() > std::size(characters)) return parser(std::string_view(toUtf8(text)));
  // What is not ASCII becomes a character that stands in no number or date.
  std::ranges::transform(text, characters, [](char16_t c) { return c < 0x80 ? static_cast<char>(c) : '?'; });
  return parser(std::string_view(characters, text.size()));
}

}  // namespace tv
