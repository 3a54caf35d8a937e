#pragma once

#include <deque>
#include <future>
#include <memory>
#include <optional>

#include "archive/byte_streams.h"

struct z_stream_s;

// The data as one zlib stream.
namespace tv {

// Compresses pieces of long data side by side, as many as there are processors.
class DeflatingSink final : public ByteSink {
 public:
  explicit DeflatingSink(ByteSink& inner) : inner_(inner) {}
  void write(Bytes data) override;
  void finish() override;

 private:
  struct Piece {
    std::vector<std::byte> bytes;
    std::uint32_t checksum;  // of what was compressed
    std::size_t size;
  };
  using Buffer = std::shared_ptr<const std::vector<std::byte>>;

  static Piece deflate(const Buffer& before, const Buffer& data, bool isLast);
  void startPiece();
  void writePiece(const Piece& piece);

  ByteSink& inner_;
  std::vector<std::byte> data_;
  Buffer before_;  // the data in front of it
  std::deque<std::future<Piece>> pieces_;
  std::optional<std::uint32_t> checksum_;  // of what was written
};

class InflatingSource final : public ByteSource {
 public:
  explicit InflatingSource(ByteSource& inner);
  ~InflatingSource() override;
  std::size_t read(std::span<std::byte> buffer) override;

 private:
  ByteSource& inner_;
  const std::unique_ptr<z_stream_s> zlib_;
  std::vector<std::byte> input_;
  bool isAtEnd_ = false;
};

}  // namespace tv
