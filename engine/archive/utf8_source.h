#pragma once

#include <memory>

#include "archive/byte_streams.h"

struct UConverter;

namespace tv {

// An XML text in UTF-8, whatever encoding it has. That shows at its beginning: by a mark, by how "<" is written, or by
// its declaration.
class Utf8Source final : public ByteSource {
 public:
  explicit Utf8Source(ByteSource& inner);
  std::size_t read(std::span<std::byte> buffer) override;

 private:
  struct CloseConverter {
    void operator()(UConverter* converter) const;
  };
  using Converter = std::unique_ptr<UConverter, CloseConverter>;

  void refill();
  std::size_t convert(std::span<std::byte> buffer);

  ByteSource& inner_;
  std::vector<std::byte> input_;
  std::size_t next_ = 0;  // in the input
  Converter from_;        // none for what is UTF-8 already
  Converter to_;
  std::array<char16_t, 4096> pivot_;  // between the two
  char16_t* pivotNext_ = pivot_.data();
  char16_t* pivotEnd_ = pivot_.data();
};

}  // namespace tv
