/*
 * Bytes gather in memory and move to the end of a temporary file whenever they exceed the limit,
 * so a position below spilled_ lies in the file and a later one in memory_. Overwriting and
 * reading split a range at that border. Reads from the file go through a window, which overwriting
 * has to drop, while copying goes around it.
 */
#include "archive/spool.h"

#include <tvplatform/text.h>
#include <tvqe/results.h>

#include <algorithm>

#include "archive/endpoints.h"
#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

// The file has no name, so the messages tell of its folder.
[[noreturn]] void failToWrite(HRESULT result, const std::filesystem::path& directory) {
  const std::uint32_t messageId = failedForLackOfRoom() ? message::noRoomInFolder : message::folderNotWritable;
  throw QEException(result, messageId, fromUtf8(directory.native()));
}
[[noreturn]] void failToRead(const std::filesystem::path& directory) {
  throw QEException(QE_E_FILE_READ, message::temporaryFileNotRead, fromUtf8(directory.native()));
}

}  // namespace

void Spool::write(Bytes data) {
  const std::size_t size = memory_.size() + data.size();
  // With a limit of 64 MiB, 40 MiB held in a full vector and 1 MiB arriving, doubling would ask
  // for 82 MiB, but 65 MiB are reserved.
  if (size > memory_.capacity())  // which grows by itself, but not far past the limit
    memory_.reserve(std::max(size, std::min(2 * size, memoryLimit_ + data.size())));
  memory_.insert(memory_.end(), data.begin(), data.end());
  if (memory_.size() > memoryLimit_) spill();
}

void Spool::spill() {
  if (!file_) file_ = TemporaryFile::create(directory_);
  if (!file_) failToWrite(QE_E_FILE_CREATE, directory_);
  // Encrypts memory_ in place, so its content is of no use afterwards and is cleared. spilled_
  // grows only after the write, which needs the old end as its position.
  writeSpilled(spilled_, memory_);
  spilled_ += memory_.size();
  memory_.clear();
}

void Spool::writeSpilled(std::uint64_t position, std::span<std::byte> data) {
  if (!file_->write(position, data)) failToWrite(QE_E_FILE_WRITE, directory_);
}

void Spool::overwrite(std::uint64_t position, Bytes data) {
  window_.clear();
  if (position < spilled_) {
    const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(data.size(), spilled_ - position));
    // Writing encrypts its argument in place, and the caller's bytes have to stay as they are,
    // hence the copy. With 100 bytes spilled, 4 bytes for position 98 become 2 for the file and 2
    // for the start of memory_.
    std::vector<std::byte> step(data.begin(), data.begin() + static_cast<std::ptrdiff_t>(count));
    writeSpilled(position, step);
    position += count;
    data = data.subspan(count);
  }
  std::ranges::copy(data, memory_.begin() + static_cast<std::ptrdiff_t>(position - spilled_));
}

void Spool::readSpilled(std::uint64_t position, std::span<std::byte> data) const {
  if (!file_->read(position, data)) failToRead(directory_);
}

Bytes Spool::read(std::uint64_t position, std::size_t count) {
  constexpr std::size_t leastWindow = 1 << 12, largestWindow = 1 << 18;
  if (position + count > size()) failToRead(directory_);
  if (position >= spilled_) return Bytes(memory_).subspan(static_cast<std::size_t>(position - spilled_), count);
  const std::uint64_t windowEnd = windowStart_ + window_.size();
  if (position < windowStart_ || position + count > windowEnd) {
    const bool goesOn = position >= windowStart_ && position <= windowEnd;
    // Windows grow from 4 KiB to 8 KiB and on to 256 KiB while each starts within or right behind
    // the last. A jump elsewhere begins again with 4 KiB.
    windowSize_ = goesOn ? std::clamp(2 * windowSize_, leastWindow, largestWindow) : leastWindow;
    const std::uint64_t end = std::min(size(), position + std::max(count, windowSize_));
    const std::uint64_t spilledEnd = std::min(end, spilled_);
    window_.resize(static_cast<std::size_t>(spilledEnd - position));
    readSpilled(position, window_);
    // What was appended since may be written over.
    if (position + count > spilledEnd)
      window_.insert(window_.end(), memory_.begin(),
                     memory_.begin() + static_cast<std::ptrdiff_t>(position + count - spilledEnd));
    windowStart_ = position;
  }
  return Bytes(window_).subspan(static_cast<std::size_t>(position - windowStart_), count);
}

void Spool::copyTo(ByteSink& sink) {
  constexpr std::uint64_t stepSize = 1 << 20;
  std::vector<std::byte> step;
  for (std::uint64_t position = 0; position < spilled_; position += step.size()) {
    step.resize(static_cast<std::size_t>(std::min(stepSize, spilled_ - position)));
    readSpilled(position, step);
    sink.write(step);
  }
  sink.write(memory_);
}

}  // namespace tv
