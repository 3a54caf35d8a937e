#pragma once

#include <tvplatform/result.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>

struct evp_cipher_ctx_st;

namespace tv {

// Holds data that is too large for memory. The file has no name, goes with its object, and is encrypted with a
// key that nobody else ever has.
class TVPLATFORM_API TemporaryFile {
 public:
  // Null when no file can be made in the directory; errno says why.
  static std::unique_ptr<TemporaryFile> create(const std::filesystem::path& directory);
  ~TemporaryFile();
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  // False unless all bytes were written or read; errno says why. write encrypts the caller's `data` in place.
  bool write(std::uint64_t position, std::span<std::byte> data);
  bool read(std::uint64_t position, std::span<std::byte> data);

 private:
  using Block = std::array<unsigned char, 16>;

  TemporaryFile(int file, evp_cipher_ctx_st* cipher) : file_(file), cipher_(cipher) {}
  bool crypt(std::uint64_t position, std::span<std::byte> data);

  const int file_;
  evp_cipher_ctx_st* const cipher_;
};

}  // namespace tv
