#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

// Saved data passes through a chain of these, whatever its ends are. Failures are thrown.
namespace tv {

using Bytes = std::span<const std::byte>;

class ByteSink {
 public:
  virtual ~ByteSink() = default;
  virtual void write(Bytes data) = 0;
  // Writes what is held back and makes the data final. What was not finished doesn't count as saved.
  virtual void finish() = 0;
};

class ByteSource {
 public:
  virtual ~ByteSource() = default;
  // May fill a part of the buffer; 0 means the end of the data.
  virtual std::size_t read(std::span<std::byte> buffer) = 0;
};

// Less than the whole buffer only at the end of the data.
std::size_t readFully(ByteSource& source, std::span<std::byte> buffer);
void copyAll(ByteSource& source, ByteSink& sink);

class MemorySink final : public ByteSink {
 public:
  void write(Bytes data) override { bytes.insert(bytes.end(), data.begin(), data.end()); }
  void finish() override {}

  std::vector<std::byte> bytes;
};

class MemorySource final : public ByteSource {
 public:
  explicit MemorySource(std::vector<std::byte> bytes) : bytes_(std::move(bytes)) {}
  std::size_t read(std::span<std::byte> buffer) override;

 private:
  const std::vector<std::byte> bytes_;
  std::size_t position_ = 0;
};

// Formats begin with marks that may be missing: bytes can be looked at before they are read.
class LookAheadSource final : public ByteSource {
 public:
  explicit LookAheadSource(ByteSource& inner) : inner_(inner) {}
  std::size_t read(std::span<std::byte> buffer) override;
  // Takes the mark, if the data goes on with it.
  bool skip(Bytes mark);

 private:
  ByteSource& inner_;
  std::vector<std::byte> ahead_;
};

template <class Integer>
Integer swapBytes(Integer value) {
  if constexpr (sizeof value == 8) return static_cast<Integer>(__builtin_bswap64(static_cast<std::uint64_t>(value)));
  else if constexpr (sizeof value == 4)
    return static_cast<Integer>(__builtin_bswap32(static_cast<std::uint32_t>(value)));
  else if constexpr (sizeof value == 2)
    return static_cast<Integer>(__builtin_bswap16(static_cast<std::uint16_t>(value)));
  else return value;
}
template <class Integer>
std::array<std::byte, sizeof(Integer)> bigEndian(Integer value) {
  static_assert(std::endian::native == std::endian::little);
  return std::bit_cast<std::array<std::byte, sizeof(Integer)>>(swapBytes(value));
}
template <class Integer>
Integer fromBigEndian(std::span<const std::byte, sizeof(Integer)> bytes) {
  Integer value;
  std::memcpy(&value, bytes.data(), sizeof value);
  return swapBytes(value);
}

}  // namespace tv
