/*
 * Turns bytes into readable hex and back, and drains a ByteSource into a vector, so that tests can
 * state archive contents as short texts.
 */
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "archive/byte_streams.h"

namespace tv {

// "D8 05" for the two bytes.
inline std::string hexOf(Bytes bytes) {
  std::string text;
  for (const std::byte byte : bytes) {
    constexpr char digits[] = "0123456789ABCDEF";
    if (!text.empty()) text += ' ';
    text += digits[std::to_integer<int>(byte) >> 4];
    text += digits[std::to_integer<int>(byte) & 15];
  }
  return text;
}

inline std::vector<std::byte> fromHex(std::string_view text) {
  std::vector<std::byte> bytes;
  // Passes blanks before each pair of digits, so "D8 05" and "D805" give the same two bytes.
  for (std::size_t i = 0; i + 1 < text.size(); i += 2) {
    while (text[i] == ' ') ++i;
    bytes.push_back(static_cast<std::byte>(std::stoi(std::string(text.substr(i, 2)), nullptr, 16)));
  }
  return bytes;
}

inline std::vector<std::byte> bytesOf(std::string_view text) {
  const Bytes bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}

inline std::vector<std::byte> readAll(ByteSource& source) {
  MemorySink sink;
  copyAll(source, sink);
  // A member isn't moved by a plain return, which would copy the bytes.
  return std::move(sink.bytes);
}

}  // namespace tv
