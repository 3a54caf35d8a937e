/*
 * Wraps an archive in the chosen layers when saving and takes them off when loading. Both sides
 * are chains in which each layer works on the next, so data passes through compression, encryption
 * and Base64 in this order and comes back in reverse. The stream header stands inside the Base64
 * text but before the encrypted and compressed data, which lets the loading side find out what
 * follows.
 */
#include "archive/layers.h"

#include <tvqe/results.h>

#include <limits>
#include <optional>

#include "archive/base64.h"
#include "archive/compression.h"
#include "archive/stream_header.h"
#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

// Eight characters, without the zero that ends the literal.
Bytes base64Marker() { return std::as_bytes(std::span("BASE64++", 8)); }

// The header has only 32 bits for the size, so 4 GiB or more is an error rather than a size cut
// short.
std::uint32_t sizeForHeader(const Spool& archive) {
  if (archive.size() > std::numeric_limits<std::uint32_t>::max())
    throw QEException(QE_E_COMPRESSION, message::compressionFailed);
  return static_cast<std::uint32_t>(archive.size());
}

}  // namespace

void writeLayers(Spool& archive, SaveLayers layers, ByteSink& destination) {
  ByteSink* sink = &destination;
  std::optional<Base64Sink> base64;
  std::optional<EncryptingSink> encrypting;
  std::optional<DeflatingSink> deflating;
  if (layers.base64) {
    // Goes straight to the destination, as it must be readable before decoding.
    destination.write(base64Marker());
    sink = &base64.emplace(destination);
  }
  StreamHeader header;
  if (layers.compress) header.uncompressedSize = sizeForHeader(archive);
  if (layers.encrypt) fillRandom(header.initVector.emplace());
  if (layers.compress || layers.encrypt) WriteStreamHeader(header, *sink);
  if (layers.encrypt) sink = &encrypting.emplace(*sink, streamEncryptionKey(), *header.initVector);
  if (layers.compress) sink = &deflating.emplace(*sink);
  archive.copyTo(*sink);
  sink->finish();
}

template <class Layer, class... Arguments>
Layer& LayeredSource::add(Arguments&&... arguments) {
  // The new layer keeps referring to the last one, which stays in place when the vector grows,
  // since that holds only pointers.
  auto layer = std::make_unique<Layer>(*layers_.back(), std::forward<Arguments>(arguments)...);
  Layer& added = *layer;
  layers_.push_back(std::move(layer));
  return added;
}

LayeredSource::LayeredSource(std::unique_ptr<ByteSource> saved) {
  layers_.push_back(std::move(saved));
  LookAheadSource* source = &add<LookAheadSource>();
  if (source->skip(base64Marker())) {
    add<Base64Source>();
    // The header has to be looked for in the decoded bytes, so they need a look-ahead of their
    // own.
    source = &add<LookAheadSource>();
  }
  const StreamHeader header = ReadStreamHeader(*source);
  if (header.initVector) add<DecryptingSource>(streamEncryptionKey(), *header.initVector);
  if (header.uncompressedSize) add<InflatingSource>();
}

}  // namespace tv
