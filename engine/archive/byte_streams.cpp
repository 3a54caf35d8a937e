/*
 * Holds the loops that move bytes between sources and sinks, and the sources that read from memory
 * or look ahead. Since a source may return less than was asked for, whoever needs full blocks goes
 * through readFully().
 */
#include "archive/byte_streams.h"

#include <algorithm>

namespace tv {

std::size_t readFully(ByteSource& source, std::span<std::byte> buffer) {
  std::size_t filled = 0;
  while (filled < buffer.size()) {
    const std::size_t count = source.read(buffer.subspan(filled));
    if (count == 0) break;
    filled += count;
  }
  return filled;
}

// The sink isn't finished here, so the caller can write more and has to call finish() itself.
void copyAll(ByteSource& source, ByteSink& sink) {
  std::vector<std::byte> buffer(65'536);
  while (const std::size_t count = readFully(source, buffer)) sink.write(Bytes(buffer).first(count));
}

std::size_t MemorySource::read(std::span<std::byte> buffer) {
  const std::size_t count = std::min(buffer.size(), bytes_.size() - position_);
  std::copy_n(bytes_.begin() + static_cast<std::ptrdiff_t>(position_), count, buffer.begin());
  position_ += count;
  return count;
}

std::size_t LookAheadSource::read(std::span<std::byte> buffer) {
  // Bytes that skip() fetched come first; a read that uses them up returns short rather than
  // asking the inner source too.
  if (ahead_.empty()) return inner_.read(buffer);
  const std::size_t count = std::min(buffer.size(), ahead_.size());
  std::copy_n(ahead_.begin(), count, buffer.begin());
  ahead_.erase(ahead_.begin(), ahead_.begin() + static_cast<std::ptrdiff_t>(count));
  return count;
}

bool LookAheadSource::skip(Bytes mark) {
  const std::size_t known = ahead_.size();
  if (known < mark.size()) {
    ahead_.resize(mark.size());
    // Cut to what really came, as the data may end within the mark. Without a match the bytes stay
    // for the next read() or skip().
    ahead_.resize(known + readFully(inner_, std::span(ahead_).subspan(known)));
  }
  if (ahead_.size() < mark.size() || !std::equal(mark.begin(), mark.end(), ahead_.begin())) return false;
  ahead_.erase(ahead_.begin(), ahead_.begin() + static_cast<std::ptrdiff_t>(mark.size()));
  return true;
}

}  // namespace tv
