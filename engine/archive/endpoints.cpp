/*
 * Moves bytes between archives and files or a host's streams. A file is written in one of two
 * ways: a special file directly, any other through a new file beside the target, which finish()
 * renames to the target. So write() may be called often, then finish() once; a FileSink destroyed
 * before that removes its new file and leaves the old one as it was. Errors of the system are told
 * apart by errno, which has to be looked at before another call changes it.
 */
#include "archive/endpoints.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <tvplatform/files.h>
#include <tvqe/results.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <random>

#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

namespace fs = std::filesystem;

// One GiB, so a count always fits the 32 bits that a stream takes, and the casts below lose
// nothing. A buffer of 3 GiB is written in at least three steps.
constexpr std::size_t largestStep = 1 << 30;

// Call it right after the failed call: errno decides between the two texts.
[[noreturn]] void failToOpen(const std::u16string& name) {
  throw QEException(QE_E_FILE_CREATE, failedForLackOfRoom() ? message::noRoomForFile : message::fileNotCreated, name);
}
[[noreturn]] void failToWrite(const std::u16string& name) {
  throw QEException(QE_E_FILE_WRITE, failedForLackOfRoom() ? message::noRoomForFile : message::fileNotWritten, name);
}
[[noreturn]] void failToClose(const std::u16string& name) {
  throw QEException(QE_E_FILE_ACCESS, message::fileNotAccessed, name);
}

// What a host's stream says, with a text: it may have none of its own.
void check(HRESULT result, std::uint32_t messageId) {
  // Only failures throw. Other success codes such as S_FALSE pass, and the count tells what was
  // done.
  if (FAILED(result)) throw QEException(result, messageId);
}

[[noreturn]] void failToReplace(const std::u16string& name) {
  throw QEException(QE_E_FILE_CREATE, message::fileExists, name);
}

// Links are followed, so that what they lead to is replaced.
fs::path targetOf(std::u16string_view name) {
  fs::path path = toNativePath(name);
  std::error_code error;
  fs::path resolved = fs::canonical(path, error);
  // A file that doesn't exist yet has no canonical path, so the name is taken as given.
  return error ? path : resolved;
}

// True for devices and pipes, but also for directories, which then fail to open for writing. What
// doesn't exist or can't be examined is not special.
bool isSpecialFile(const fs::path& path) {
  std::error_code error;
  const fs::file_status status = fs::status(path, error);
  return fs::exists(status) && !fs::is_regular_file(status);
}

std::optional<mode_t> rightsOf(const fs::path& path) {
  struct stat information;
  if (stat(path.c_str(), &information) != 0) return std::nullopt;
  // Drops the type of the file and keeps its rights: 0100644 becomes 0644.
  return information.st_mode & 07777;
}

}  // namespace

bool failedForLackOfRoom() { return errno == ENOSPC || errno == EDQUOT || errno == EFBIG; }

// The member is emptied first, so a second call, such as the destructor's, does nothing and
// returns true. Even after a failure the number isn't closed again, since it may already belong to
// another file.
bool FileDescriptor::close() {
  const int descriptor = std::exchange(descriptor_, -1);
  return descriptor < 0 || ::close(descriptor) == 0;
}

// On success the path becomes that of the new file. On failure it stays as it was, the result is
// empty and errno tells the reason.
FileDescriptor createUniqueFile(fs::path& path, unsigned rights) {
  std::random_device random;
  for (int attempt = 0; attempt < 100; ++attempt) {
    fs::path candidate = path;
    candidate += std::to_string(random());
    FileDescriptor file(open(candidate.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, rights));
    // O_EXCL refuses names that are taken. Only then is another number tried; other errors would
    // come again.
    if (!file && errno == EEXIST) continue;
    path = std::move(candidate);
    return file;
  }
  return {};
}

FileSink::FileSink(std::u16string_view path, bool keepsExistingFile)
    : name_(path), target_(targetOf(path)), keepsExistingFile_(keepsExistingFile) {
  std::error_code error;
  // Fails before anything is written. moveToTarget() checks again, as the file may appear in the
  // meantime.
  if (keepsExistingFile_ && fs::is_regular_file(target_, error)) failToReplace(name_);
  // Renaming would put a regular file in the place of a device or pipe.
  if (isSpecialFile(target_)) {
    file_ = FileDescriptor(open(target_.c_str(), O_WRONLY | O_CLOEXEC));
  } else {
    // The same directory, since rename() can't move a file to another file system.
    written_ = target_.parent_path() / "unfinished.";  // not longer than the name, which may be as long as can be
    file_ = createUniqueFile(written_, rightsOf(target_).value_or(0666));
    if (!file_) written_.clear();
  }
  if (!file_) failToOpen(name_);
}

// finish() clears the path once the file has its final name, so this removes only unfinished ones.
FileSink::~FileSink() {
  if (!written_.empty()) unlink(written_.c_str());
}

void FileSink::write(Bytes data) {
  while (!data.empty()) {
    const ssize_t count = ::write(file_.get(), data.data(), std::min(data.size(), largestStep));
    if (count < 0 && errno == EINTR) continue;
    // Zero counts as a failure too, or the loop might never end.
    if (count <= 0) failToWrite(name_);
    data = data.subspan(static_cast<std::size_t>(count));
  }
}

void FileSink::moveToTarget() {
  if (keepsExistingFile_) {
    // Checks and renames in one step, so no other program can create the target in between.
    if (renameat2(AT_FDCWD, written_.c_str(), AT_FDCWD, target_.c_str(), RENAME_NOREPLACE) == 0) return;
    if (errno == EEXIST) failToReplace(name_);
    if (errno != EINVAL) failToWrite(name_);  // else the file system doesn't know this
  }
  if (rename(written_.c_str(), target_.c_str()) != 0) failToWrite(name_);
}

void FileSink::finish() {
  if (written_.empty()) {
    if (!file_.close()) failToClose(name_);
    return;
  }
  // The umask may have taken rights away when the file was created; fchmod() isn't subject to it.
  if (const auto rights = rightsOf(target_)) fchmod(file_.get(), *rights);  // may be another user's, so may fail
  // The data must be on the disk before the name leads to it, or a crash could leave a damaged
  // file in place of the old one. Closing comes before the move for a like reason: it may still
  // report an error.
  if (fsync(file_.get()) != 0) failToWrite(name_);
  if (!file_.close()) failToClose(name_);
  moveToTarget();
  written_.clear();
}

FileSource::FileSource(std::u16string_view path)
    : name_(path), file_(open(toNativePath(path).c_str(), O_RDONLY | O_CLOEXEC)) {
  if (!file_) failToOpen(name_);
}

// May return less than the buffer holds; zero for a buffer that isn't empty means the end of the
// file.
std::size_t FileSource::read(std::span<std::byte> buffer) {
  while (true) {
    const ssize_t count = ::read(file_.get(), buffer.data(), std::min(buffer.size(), largestStep));
    if (count >= 0) return static_cast<std::size_t>(count);
    if (errno != EINTR) throw QEException(QE_E_FILE_READ, message::fileNotRead, name_);
  }
}

void StreamSink::write(Bytes data) {
  while (!data.empty()) {
    std::uint32_t written = 0;
    const auto count = static_cast<std::uint32_t>(std::min(data.size(), largestStep));
    check(stream_->Write(data.data(), count, &written), message::streamNotWritten);
    // The count comes from the host: zero would repeat forever, and more than was offered would
    // lead past the end of the data.
    if (written == 0 || written > count) throw QEException(E_FAIL, message::streamNotWritten);
    data = data.subspan(written);
  }
}

std::size_t StreamSource::read(std::span<std::byte> buffer) {
  std::uint32_t count = 0;
  const auto wanted = static_cast<std::uint32_t>(std::min(buffer.size(), largestStep));
  check(stream_->Read(buffer.data(), wanted, &count), message::streamNotRead);
  // A stream that reports more than was asked for must not make the caller read beyond its buffer.
  return std::min(count, wanted);
}

}  // namespace tv
