#pragma once

#include <exception>
#include <memory>
#include <optional>

#include "archive/byte_streams.h"

struct evp_cipher_ctx_st;

// AES-128 in cipher feedback mode, except that the cipher takes key and blocks as little-endian words. The data
// keeps its length.
namespace tv {

using CipherBlock = std::array<std::byte, 16>;

// From the system's random source.
void fillRandom(std::span<std::byte> bytes);
// 32 hexadecimal digits.
std::optional<CipherBlock> parseCipherKey(std::u16string_view digits);
// The one key of all saved data: 32 hexadecimal digits in the registry value "StreamEncryptionKey", or the
// built-in one.
CipherBlock streamEncryptionKey();

struct FreeCipher {
  void operator()(evp_cipher_ctx_st* context) const;
};
using CipherContext = std::unique_ptr<evp_cipher_ctx_st, FreeCipher>;

class CfbStream {
 public:
  CfbStream(const CipherBlock& key, const CipherBlock& initVector, bool encrypts);
  // Goes on where the last call ended; only the last call may end within a block of 16 bytes.
  void transform(std::span<std::byte> data);

 private:
  CipherContext context_;
};

class EncryptingSink final : public ByteSink {
 public:
  EncryptingSink(ByteSink& inner, const CipherBlock& key, const CipherBlock& initVector)
      : inner_(inner), cipher_(key, initVector, true) {}
  void write(Bytes data) override;
  void finish() override;

 private:
  void flush();

  ByteSink& inner_;
  CfbStream cipher_;
  std::vector<std::byte> buffer_;
};

class DecryptingSource final : public ByteSource {
 public:
  DecryptingSource(ByteSource& inner, const CipherBlock& key, const CipherBlock& initVector)
      : inner_(inner), cipher_(key, initVector, false) {}
  std::size_t read(std::span<std::byte> buffer) override;

 private:
  void fill();

  ByteSource& inner_;
  CfbStream cipher_;
  std::vector<std::byte> buffer_;
  std::size_t position_ = 0;
  std::exception_ptr failure_;
};

}  // namespace tv
