#include "archive/spool.h"

#include <openssl/evp.h>
#include <tvplatform/text.h>
#include <tvqe/results.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

constexpr std::size_t stepSize = 1 << 20;

// Reads or writes all of the data at its place.
template <class Call, class Byte>
bool transferAll(Call call, int file, std::span<Byte> data, std::uint64_t position) {
  while (!data.empty()) {
    const ssize_t count = call(file, data.data(), data.size(), static_cast<off_t>(position));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    data = data.subspan(static_cast<std::size_t>(count));
    position += static_cast<std::uint64_t>(count);
  }
  return true;
}

}  // namespace

// The key stream can be entered at any block.
void Spool::crypt(std::uint64_t position, std::span<std::byte> data) const {
  CipherBlock counter = {};
  std::ranges::copy(bigEndian(position / counter.size()), counter.begin() + 8);
  const bool isNew = !cipher_;
  if (isNew) cipher_.reset(EVP_CIPHER_CTX_new());
  auto* bytes = reinterpret_cast<unsigned char*>(data.data());
  unsigned char skipped[sizeof(CipherBlock)] = {};
  int size = 0;
  if (!cipher_ ||
      EVP_EncryptInit_ex(cipher_.get(), isNew ? EVP_aes_128_ctr() : nullptr, nullptr,
                         isNew ? reinterpret_cast<const unsigned char*>(key_.data()) : nullptr,
                         reinterpret_cast<const unsigned char*>(counter.data())) != 1 ||
      EVP_EncryptUpdate(cipher_.get(), skipped, &size, skipped, static_cast<int>(position % counter.size())) != 1 ||
      EVP_EncryptUpdate(cipher_.get(), bytes, &size, bytes, static_cast<int>(data.size())) != 1)
    throw QEException(QE_E_ENCRYPTION, message::encryptionFailed);
}

void Spool::append(Bytes data) {
  const std::size_t size = memory_.size() + data.size();
  if (size > memory_.capacity())  // which grows by itself, but not far past the limit
    memory_.reserve(std::max(size, std::min(2 * size, memoryLimit_ + data.size())));
  memory_.insert(memory_.end(), data.begin(), data.end());
  if (memory_.size() > memoryLimit_) spill();
}

void Spool::spill() {
  const std::u16string name = fromUtf8(directory_.native());
  if (!file_) {
    fillRandom(key_);
    std::filesystem::path path = directory_ / "tvqe";
    file_ = createUniqueFile(path, 0600);
    if (!file_) throw QEException(QE_E_FILE_CREATE, message::fileNotCreated, name);
    unlink(path.c_str());
  }
  for (std::size_t done = 0; done < memory_.size(); done += stepSize) {
    const auto step = std::span(memory_).subspan(done, std::min(stepSize, memory_.size() - done));
    crypt(spilled_ + done, step);
    if (!transferAll(pwrite, file_.get(), step, spilled_ + done))
      throw QEException(QE_E_FILE_WRITE, message::fileNotWritten, name);
  }
  spilled_ += memory_.size();
  memory_.clear();
}

void Spool::overwrite(std::uint64_t position, Bytes data) {
  window_.clear();
  if (position < spilled_) {
    const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(data.size(), spilled_ - position));
    std::vector<std::byte> step(data.begin(), data.begin() + static_cast<std::ptrdiff_t>(count));
    crypt(position, step);
    if (!transferAll(pwrite, file_.get(), std::span(step), position))
      throw QEException(QE_E_FILE_WRITE, message::fileNotWritten, fromUtf8(directory_.native()));
    position += count;
    data = data.subspan(count);
  }
  std::ranges::copy(data, memory_.begin() + static_cast<std::ptrdiff_t>(position - spilled_));
}

void Spool::readSpilled(std::uint64_t position, std::span<std::byte> data) const {
  if (!transferAll(pread, file_.get(), data, position))
    throw QEException(QE_E_FILE_READ, message::fileNotRead, fromUtf8(directory_.native()));
  crypt(position, data);
}

Bytes Spool::read(std::uint64_t position, std::size_t count) {
  constexpr std::size_t leastWindow = 1 << 12, largestWindow = 1 << 18;
  if (position + count > size()) throw QEException(QE_E_FILE_READ, message::fileNotRead, fromUtf8(directory_.native()));
  if (position >= spilled_) return Bytes(memory_).subspan(static_cast<std::size_t>(position - spilled_), count);
  const std::uint64_t windowEnd = windowStart_ + window_.size();
  if (position < windowStart_ || position + count > windowEnd) {
    const bool goesOn = position >= windowStart_ && position <= windowEnd;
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
  std::vector<std::byte> step;
  for (std::uint64_t position = 0; position < spilled_; position += step.size()) {
    step.resize(static_cast<std::size_t>(std::min<std::uint64_t>(stepSize, spilled_ - position)));
    readSpilled(position, step);
    sink.write(step);
  }
  sink.write(memory_);
}

}  // namespace tv
