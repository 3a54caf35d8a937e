#pragma once

#include <memory>

#include "archive/byte_streams.h"

struct z_stream_s;

// The data as one zlib stream.
namespace tv {

class DeflatingSink final : public ByteSink {
 public:
  explicit DeflatingSink(ByteSink& inner);
  ~DeflatingSink() override;
  void write(Bytes data) override { deflate(data, false); }
  void finish() override;

 private:
  void deflate(Bytes data, bool isLast);

  ByteSink& inner_;
  const std::unique_ptr<z_stream_s> zlib_;
  std::vector<std::byte> output_;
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
