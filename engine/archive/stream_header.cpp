/*
 * Writes and reads the header that tells how the data behind it has to be treated: a fixed part,
 * then one section each for compression and encryption where they are in use. When writing, the
 * presence of an optional field decides its flag; when reading, the flag decides the field.
 * Reading consumes the header, so the source stands at the data afterwards.
 */
#include "archive/stream_header.h"

#include <tvqe/results.h>

#include <algorithm>

#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

constexpr std::uint16_t version = 256;
constexpr std::uint32_t compressed = 1;
constexpr std::uint32_t encrypted = 2;
// 4 bytes of magic, 2 of version and 4 each of length, flags and size.
constexpr std::uint32_t fixedLength = 18;

Bytes magic() { return std::as_bytes(std::span("QENG", 4)); }

template <class Integer>
Integer readInteger(ByteSource& source) {
  std::array<std::byte, sizeof(Integer)> bytes;
  if (readFully(source, bytes) < bytes.size()) throw QEException(QE_E_END_OF_FILE, message::endOfFile);
  return fromBigEndian<Integer>(bytes);
}

void requireKnownVersion(std::uint16_t sectionVersion) {
  if (sectionVersion > version) throw QEException(QE_E_NEWER_FORMAT, message::newerFormat);
}

}  // namespace

void WriteStreamHeader(const StreamHeader& header, ByteSink& sink) {
  // Presence counts, not the value: an uncompressed size of 0 still sets its flag.
  const std::uint32_t flags = (header.uncompressedSize ? compressed : 0) | (header.initVector ? encrypted : 0);
  const std::uint32_t length = fixedLength + (header.uncompressedSize ? 2 : 0) + (header.initVector ? 18 : 0);
  sink.write(magic());
  sink.write(bigEndian(version));
  sink.write(bigEndian(length));
  sink.write(bigEndian(flags));
  sink.write(bigEndian(header.uncompressedSize.value_or(0)));
  if (header.uncompressedSize) sink.write(bigEndian(version));
  if (!header.initVector) return;
  sink.write(bigEndian(version));
  sink.write(*header.initVector);
}

StreamHeader ReadStreamHeader(LookAheadSource& source) {
  StreamHeader header;
  if (!source.skip(magic())) return header;
  readInteger<std::uint16_t>(source);  // only the versions of the sections decide
  std::uint32_t rest = readInteger<std::uint32_t>(source);
  const auto flags = readInteger<std::uint32_t>(source);
  const auto size = readInteger<std::uint32_t>(source);
  std::uint32_t known = fixedLength;
  if (flags & compressed) {
    header.uncompressedSize = size;
    requireKnownVersion(readInteger<std::uint16_t>(source));
    known += 2;
  }
  if (flags & encrypted) {
    const auto sectionVersion = readInteger<std::uint16_t>(source);
    if (readFully(source, header.initVector.emplace()) < sizeof(CipherBlock))
      throw QEException(QE_E_END_OF_FILE, message::endOfFile);
    requireKnownVersion(sectionVersion);
    known += 18;
  }
  // Later versions may add sections.
  std::array<std::byte, 4096> skipped;
  // The length counts the whole header. With both sections 38 bytes are known, so a length of 40
  // leaves 2 to skip. A length below what was read is raised to it, or the unsigned difference
  // would wrap.
  for (rest = std::max(rest, known) - known; rest > 0;) {
    const std::size_t count = source.read(std::span(skipped).first(std::min<std::size_t>(rest, skipped.size())));
    if (count == 0) throw QEException(QE_E_END_OF_FILE, message::endOfFile);
    rest -= static_cast<std::uint32_t>(count);
  }
  return header;
}

}  // namespace tv
