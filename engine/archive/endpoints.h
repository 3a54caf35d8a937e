#pragma once

#include <tvplatform/stream.h>

#include <filesystem>
#include <string>
#include <string_view>

#include "archive/byte_streams.h"

// Where saved data goes to and comes from.
namespace tv {

// Of the call to the system that has just failed: the disk is full, or the user or the file may take no more of it.
bool failedForLackOfRoom();

class FileDescriptor {
 public:
  FileDescriptor() = default;
  explicit FileDescriptor(int descriptor) : descriptor_(descriptor) {}
  FileDescriptor(FileDescriptor&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  ~FileDescriptor() { close(); }
  FileDescriptor& operator=(FileDescriptor other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
  }

  int get() const { return descriptor_; }
  explicit operator bool() const { return descriptor_ >= 0; }
  bool close();  // false when the system reports that data was lost

 private:
  int descriptor_ = -1;
};

// A new file with a random end added to its path.
FileDescriptor createUniqueFile(std::filesystem::path& path, unsigned rights);

// Replaces the file of that name when it is finished; until then, and after a failure, the old one stays. It can also
// be kept, which is a failure, too.
class FileSink final : public ByteSink {
 public:
  explicit FileSink(std::u16string_view path, bool keepsExistingFile = false);
  ~FileSink() override;
  void write(Bytes data) override;
  void finish() override;

 private:
  void moveToTarget();

  const std::u16string name_;
  const std::filesystem::path target_;
  const bool keepsExistingFile_;
  std::filesystem::path written_;  // empty when the target is no regular file and is written to directly
  FileDescriptor file_;
};

class FileSource final : public ByteSource {
 public:
  explicit FileSource(std::u16string_view path);
  std::size_t read(std::span<std::byte> buffer) override;

 private:
  const std::u16string name_;
  const FileDescriptor file_;
};

class StreamSink final : public ByteSink {
 public:
  explicit StreamSink(IStream* stream) : stream_(stream) {}
  void write(Bytes data) override;
  void finish() override {}

 private:
  const ComPtr<IStream> stream_;
};

class StreamSource final : public ByteSource {
 public:
  explicit StreamSource(IStream* stream) : stream_(stream) {}
  std::size_t read(std::span<std::byte> buffer) override;

 private:
  const ComPtr<IStream> stream_;
};

}  // namespace tv
