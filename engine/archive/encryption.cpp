/*
 * Encrypts and decrypts streams with AES-128 in cipher feedback mode and supplies the keys and
 * random bytes for it. CfbStream does the work in place and carries the feedback from call to
 * call, so blocks must pass in order. The sink and the source on top of it gather 65536 bytes at a
 * time, a multiple of the cipher block, so that a partial block comes up just at the end. The sink
 * needs finish() to send out what it still holds.
 */
#include "archive/encryption.h"

#include <openssl/evp.h>
#include <openssl/rand.h>
#include <tvqe/results.h>

#include <algorithm>

#include "core/errors.h"
#include "core/messages.h"
#include "driverkit/settings.h"

namespace tv {
namespace {

constexpr std::size_t blockSize = sizeof(CipherBlock);
constexpr std::size_t bufferSize = 65'536;

[[noreturn]] void fail() { throw QEException(QE_E_ENCRYPTION, message::encryptionFailed); }

// Feedback works on whole blocks, so the usual cipher gives the same result when all bytes that go in and come
// out change places within their words.
void swapWords(std::span<std::byte> data) {
  // Reverses each word of 4 bytes: 01 02 03 04 becomes 04 03 02 01, and a second call restores it.
  // Bytes after the last whole word stay as they are, so callers pass whole blocks.
  for (std::size_t i = 0; i + 4 <= data.size(); i += 4) {
    std::swap(data[i], data[i + 3]);
    std::swap(data[i + 1], data[i + 2]);
  }
}
CipherBlock swapped(CipherBlock block) {
  swapWords(block);
  return block;
}

const unsigned char* bytesOf(const CipherBlock& block) { return reinterpret_cast<const unsigned char*>(block.data()); }

}  // namespace

void fillRandom(std::span<std::byte> bytes) {
  if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(bytes.size())) != 1) fail();
}

std::optional<CipherBlock> parseCipherKey(std::u16string_view digits) {
  CipherBlock key = {};
  if (digits.size() != 2 * key.size()) return std::nullopt;
  for (std::size_t i = 0; i < digits.size(); ++i) {
    // Setting this bit turns A to F into a to f and leaves 0 to 9 unchanged.
    const std::size_t value = std::u16string_view(u"0123456789abcdef").find(digits[i] | 0x20);
    if (value == std::u16string_view::npos) return std::nullopt;
    // The first digit of a pair ends up in the upper half: for a3, the byte is first 0x0a, then
    // 0xa3.
    key[i / 2] = key[i / 2] << 4 | static_cast<std::byte>(value);
  }
  return key;
}

CipherBlock streamEncryptionKey() {
  std::u16string digits = ReadDatabaseRegistryValue(settingsKey, u"QueryEngine", u"StreamEncryptionKey", 256);
  if (digits.empty()) digits = u"5e91a07c33d84f26b1e0c97a4d52f813";
  const auto key = parseCipherKey(digits);
  // A registry value that isn't a valid key ends in an exception; the built-in key stands in only
  // for an empty one.
  if (!key) fail();
  return *key;
}

void FreeCipher::operator()(evp_cipher_ctx_st* context) const { EVP_CIPHER_CTX_free(context); }

CfbStream::CfbStream(const CipherBlock& key, const CipherBlock& initVector, bool encrypts)
    : context_(EVP_CIPHER_CTX_new()) {
  // Key and start vector are swapped like the data, as the cipher takes all its input in the same
  // word order.
  if (!context_ || EVP_CipherInit_ex(context_.get(), EVP_aes_128_cfb128(), nullptr, bytesOf(swapped(key)),
                                     bytesOf(swapped(initVector)), encrypts) != 1)
    fail();
}

void CfbStream::transform(std::span<std::byte> data) {
  const auto run = [&](std::span<std::byte> blocks) {
    // Swapped before and after the cipher, so the caller sees its own byte order while the
    // feedback inside stays in the cipher's.
    swapWords(blocks);
    auto* bytes = reinterpret_cast<unsigned char*>(blocks.data());
    int size = 0;
    if (EVP_CipherUpdate(context_.get(), bytes, &size, bytes, static_cast<int>(blocks.size())) != 1) fail();
    swapWords(blocks);
  };
  const std::size_t whole = data.size() / blockSize * blockSize;
  run(data.first(whole));
  if (whole == data.size()) return;
  // The rest is filled up with zeros to a block, since swapping needs whole words. Of 20 bytes, 16
  // are done above and 4 here, and just those 4 are copied back. The feedback then includes the
  // filling, so no further call may follow.
  CipherBlock last = {};
  std::ranges::copy(data.subspan(whole), last.begin());
  run(last);
  std::copy_n(last.begin(), data.size() - whole, data.begin() + static_cast<std::ptrdiff_t>(whole));
}

void EncryptingSink::write(Bytes data) {
  while (!data.empty()) {
    const std::size_t count = std::min(data.size(), bufferSize - buffer_.size());
    buffer_.insert(buffer_.end(), data.begin(), data.begin() + static_cast<std::ptrdiff_t>(count));
    data = data.subspan(count);
    // Flushing at exactly the full size keeps transform() at block borders until finish() hands
    // over the rest.
    if (buffer_.size() == bufferSize) flush();
  }
}

void EncryptingSink::flush() {
  cipher_.transform(buffer_);
  inner_.write(buffer_);
  buffer_.clear();
}

void EncryptingSink::finish() {
  flush();
  inner_.finish();
}

// A failure of what comes behind the data is none: it counts only when more is wanted.
void DecryptingSource::fill() {
  buffer_.resize(bufferSize);
  std::size_t size = 0;
  // After a failure the inner source isn't read again. Bytes that came before it are still
  // delivered, and the exception is kept for a call that gets none.
  if (!failure_) try {
      // Reads on until the buffer is full or the data ends; a short block in the middle would
      // upset the cipher's feedback.
      for (std::size_t count = 1; count > 0 && size < buffer_.size(); size += count)
        count = inner_.read(std::span(buffer_).subspan(size));
    } catch (const QEException&) {
      failure_ = std::current_exception();
    }
  buffer_.resize(size);
  position_ = 0;
  if (failure_ && size == 0) std::rethrow_exception(failure_);
}

std::size_t DecryptingSource::read(std::span<std::byte> buffer) {
  // Decrypts once per filled buffer, not per read, so callers may ask for any number of bytes
  // without regard to blocks. At the end the buffer stays empty and the result is 0.
  if (position_ == buffer_.size()) {
    fill();
    cipher_.transform(buffer_);
  }
  const std::size_t count = std::min(buffer.size(), buffer_.size() - position_);
  std::copy_n(buffer_.begin() + static_cast<std::ptrdiff_t>(position_), count, buffer.begin());
  position_ += count;
  return count;
}

}  // namespace tv
