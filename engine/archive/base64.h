#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "archive/byte_streams.h"

// The usual alphabet, with padding and without line breaks.
namespace tv {

std::u16string Base64Encode(Bytes bytes);
std::vector<std::byte> Base64Decode(std::u16string_view text);  // throws QEException

class Base64Sink final : public ByteSink {
 public:
  explicit Base64Sink(ByteSink& inner) : inner_(inner) {}
  void write(Bytes data) override;
  void finish() override;

 private:
  ByteSink& inner_;
  std::vector<std::byte> pending_;  // less than a group
};

class Base64Source final : public ByteSource {
 public:
  explicit Base64Source(ByteSource& inner) : inner_(inner) {}
  std::size_t read(std::span<std::byte> buffer) override;

 private:
  void decodeMore();

  ByteSource& inner_;
  std::vector<std::byte> decoded_;
  std::size_t position_ = 0;
  bool isAtEnd_ = false;
  bool isBehindText_ = false;  // no matter unless more is wanted: the host's own data may follow
};

}  // namespace tv
