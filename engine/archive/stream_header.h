#pragma once

#include <optional>

#include "archive/encryption.h"

namespace tv {

// Stands before data that is compressed or encrypted.
struct StreamHeader {
  std::optional<std::uint32_t> uncompressedSize;  // of compressed data
  std::optional<CipherBlock> initVector;          // of encrypted data
};

void WriteStreamHeader(const StreamHeader& header, ByteSink& sink);
// Plain data has none and is left as it is.
StreamHeader ReadStreamHeader(LookAheadSource& source);

}  // namespace tv
