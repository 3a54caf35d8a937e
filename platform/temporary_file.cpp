/*
 * Keeps data in an encrypted file without a name, which vanishes once it is closed. Both write and
 * read cut the data into steps and pass each through crypt, before it goes to the file or after it
 * comes back. Since crypt sets the counter in the one cipher_ anew each time, calls on the same
 * object must not overlap.
 */
#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <stdlib.h>
#include <tvplatform/temporary_file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace tv {
namespace {

// Small enough for the int lengths of OpenSSL. 2.5 MiB go in steps of 1, 1 and 0.5 MiB.
constexpr std::size_t stepSize = 1 << 20;

// Reads or writes all of the data at its place.
template <class Call>
bool transferAll(Call call, int file, std::span<std::byte> data, std::uint64_t position) {
  while (!data.empty()) {
    const ssize_t count = call(file, data.data(), data.size(), static_cast<off_t>(position));
    if (count < 0 && errno == EINTR) continue;
    // Zero from pread means that the file ends before the data is complete.
    if (count <= 0) return false;
    data = data.subspan(static_cast<std::size_t>(count));
    position += static_cast<std::uint64_t>(count);
  }
  return true;
}

// Step by step, what was read or encrypted is still at hand for what follows.
template <class Function>
bool inSteps(std::uint64_t position, std::span<std::byte> data, const Function& function) {
  for (std::size_t done = 0; done < data.size(); done += stepSize)
    if (!function(position + done, data.subspan(done, std::min(stepSize, data.size() - done)))) return false;
  return true;
}

}  // namespace

std::unique_ptr<TemporaryFile> TemporaryFile::create(const std::filesystem::path& directory) {
  std::string path = (directory / "tvqe_XXXXXX").native();
  const int file = mkostemp(path.data(), O_CLOEXEC);  // which nobody else may read
  if (file < 0) return nullptr;
  // The open descriptor keeps the file alive until it is closed, at the latest when the process
  // ends.
  unlink(path.c_str());
  // Owns the file and the context before the key is set, so that a failure below releases both.
  std::unique_ptr<TemporaryFile> result(new TemporaryFile(file, EVP_CIPHER_CTX_new()));
  Block key;
  const bool hasKey = result->cipher_ && RAND_bytes(key.data(), key.size()) == 1 &&
                      EVP_EncryptInit_ex(result->cipher_, EVP_aes_128_ctr(), nullptr, key.data(), nullptr) == 1;
  return hasKey ? std::move(result) : nullptr;
}

TemporaryFile::~TemporaryFile() {
  EVP_CIPHER_CTX_free(cipher_);
  close(file_);
}

// Encrypts in the caller's memory: afterwards data holds the encrypted bytes, not what was passed
// in.
bool TemporaryFile::write(std::uint64_t position, std::span<std::byte> data) {
  return inSteps(position, data, [&](std::uint64_t place, std::span<std::byte> step) {
    return crypt(place, step) && transferAll(pwrite, file_, step, place);
  });
}

bool TemporaryFile::read(std::uint64_t position, std::span<std::byte> data) {
  return inSteps(position, data, [&](std::uint64_t place, std::span<std::byte> step) {
    return transferAll(pread, file_, step, place) && crypt(place, step);
  });
}

// The key stream can be entered at any block.
bool TemporaryFile::crypt(std::uint64_t position, std::span<std::byte> data) {
  // In counter mode the same steps encrypt and decrypt. With blocks of 16 bytes, position 1000
  // enters at block 62 and drops 8 bytes of key stream.
  Block counter = {};
  std::uint64_t number = position / counter.size();
  // The counter is big-endian: block 300 ends in the bytes 1 and 44.
  for (auto byte = counter.rbegin(); number > 0; ++byte, number >>= 8) *byte = static_cast<unsigned char>(number);
  Block skipped = {};
  auto* bytes = reinterpret_cast<unsigned char*>(data.data());
  int size = 0;
  return EVP_EncryptInit_ex(cipher_, nullptr, nullptr, nullptr, counter.data()) == 1 &&
         EVP_EncryptUpdate(cipher_, skipped.data(), &size, skipped.data(),
                           static_cast<int>(position % counter.size())) == 1 &&
         EVP_EncryptUpdate(cipher_, bytes, &size, bytes, static_cast<int>(data.size())) == 1;
}

}  // namespace tv
