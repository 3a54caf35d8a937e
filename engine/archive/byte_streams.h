#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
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
std::array<std::byte, sizeof(Integer)> bigEndian(Integer value) {
  std::array<std::byte, sizeof(Integer)> bytes;
  for (std::size_t i = sizeof(Integer); i-- > 0; value = static_cast<Integer>(sizeof(Integer) > 1 ? value >> 8 : 0))
    bytes[i] = static_cast<std::byte>(value);
  return bytes;
}
template <class Integer>
Integer fromBigEndian(std::span<const std::byte, sizeof(Integer)> bytes) {
  std::uint64_t value = 0;
  for (const std::byte byte : bytes) value = value << 8 | std::to_integer<std::uint64_t>(byte);
  return static_cast<Integer>(value);
}

}  // namespace tv
