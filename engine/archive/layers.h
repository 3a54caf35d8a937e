#pragma once

#include <memory>

#include "archive/spool.h"

// The forms that a saved archive may take: compressed, then encrypted, then as text.
namespace tv {

struct SaveLayers {
  bool compress = false;
  bool encrypt = false;
  bool base64 = false;
};

// Finishes the destination.
void writeLayers(Spool& archive, SaveLayers layers, ByteSink& destination);

// The archive within saved data. Its layers are found by their marks.
class LayeredSource final : public ByteSource {
 public:
  explicit LayeredSource(std::unique_ptr<ByteSource> saved);
  std::size_t read(std::span<std::byte> buffer) override { return layers_.back()->read(buffer); }

 private:
  template <class Layer, class... Arguments>
  Layer& add(Arguments&&... arguments);

  std::vector<std::unique_ptr<ByteSource>> layers_;  // each reads from the one before it
};

}  // namespace tv
