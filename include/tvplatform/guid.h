#pragma once

#include <compare>
#include <cstdint>

// Names an interface or a class.
struct GUID {
  std::uint32_t Data1 = 0;
  std::uint16_t Data2 = 0;
  std::uint16_t Data3 = 0;
  std::uint8_t Data4[8] = {};

  friend constexpr auto operator<=>(const GUID&, const GUID&) = default;
};
static_assert(sizeof(GUID) == 16);

namespace tv {

// guid("210D3822-32A9-11D4-AAA2-00902741F1FC")
consteval GUID guid(const char (&text)[37]) {
  std::uint8_t bytes[16] = {};
  int digits = 0;
  for (int i = 0; i < 36; ++i) {
    const char c = text[i];
    if (i == 8 || i == 13 || i == 18 || i == 23) {
      if (c != '-') throw "a GUID literal has its dashes at 8, 13, 18 and 23";
      continue;
    }
    int digit = 0;
    if (c >= '0' && c <= '9') digit = c - '0';
    else if (c >= 'A' && c <= 'F') digit = c - 'A' + 10;
    else if (c >= 'a' && c <= 'f') digit = c - 'a' + 10;
    else throw "a GUID literal holds hexadecimal digits";
    bytes[digits / 2] = static_cast<std::uint8_t>(bytes[digits / 2] << 4 | digit);
    ++digits;
  }
  GUID result;
  result.Data1 = static_cast<std::uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
  result.Data2 = static_cast<std::uint16_t>(bytes[4] << 8 | bytes[5]);
  result.Data3 = static_cast<std::uint16_t>(bytes[6] << 8 | bytes[7]);
  for (int i = 0; i < 8; ++i) result.Data4[i] = bytes[8 + i];
  return result;
}

}  // namespace tv
