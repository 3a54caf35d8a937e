#pragma once

#include <tvplatform/temporary_file.h>

#include <filesystem>
#include <memory>
#include <vector>

#include "archive/byte_streams.h"

namespace tv {

// Holds bytes for a time: an archive until it is complete, since lengths stand before what they count, or rows that
// are sorted or looked up. What is too large for memory goes into a temporary file.
class Spool final : public ByteSink {
 public:
  explicit Spool(std::filesystem::path directory, std::size_t memoryLimit = 64 << 20)
      : directory_(std::move(directory)), memoryLimit_(memoryLimit) {}

  // After a failure, the bytes that were written before can't be relied on either.
  void write(Bytes data) override;
  void finish() override {}
  // Over bytes that were written already.
  void overwrite(std::uint64_t position, Bytes data);
  // The bytes are good until the next call. Throws when there are fewer than `count` from `position` on.
  Bytes read(std::uint64_t position, std::size_t count);
  std::uint64_t size() const { return spilled_ + memory_.size(); }
  void copyTo(ByteSink& sink);

 private:
  void spill();
  void writeSpilled(std::uint64_t position, std::span<std::byte> data);  // leaves `data` encrypted
  void readSpilled(std::uint64_t position, std::span<std::byte> data) const;

  const std::filesystem::path directory_;
  const std::size_t memoryLimit_;
  std::vector<std::byte> memory_;  // what follows the spilled bytes
  std::uint64_t spilled_ = 0;
  std::unique_ptr<TemporaryFile> file_;

  // The spilled bytes that were read last. More are read at once while one part follows the other.
  std::vector<std::byte> window_;
  std::uint64_t windowStart_ = 0;
  std::size_t windowSize_ = 0;
};

}  // namespace tv
