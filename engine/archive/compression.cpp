#include "archive/compression.h"

#include <tvqe/results.h>
#include <zlib.h>

#include <algorithm>
#include <limits>

#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

constexpr std::size_t bufferSize = 65'536;
constexpr int level = 3;

[[noreturn]] void fail() { throw QEException(QE_E_COMPRESSION, message::compressionFailed); }

Bytef* zlibBytes(const std::byte* bytes) { return reinterpret_cast<Bytef*>(const_cast<std::byte*>(bytes)); }

}  // namespace

DeflatingSink::DeflatingSink(ByteSink& inner) : inner_(inner), zlib_(new z_stream{}), output_(bufferSize) {
  if (deflateInit(zlib_.get(), level) != Z_OK) fail();
}

DeflatingSink::~DeflatingSink() { deflateEnd(zlib_.get()); }

void DeflatingSink::deflate(Bytes data, bool isLast) {
  do {
    const std::size_t count = std::min<std::size_t>(data.size(), std::numeric_limits<uInt>::max());
    zlib_->next_in = zlibBytes(data.data());
    zlib_->avail_in = static_cast<uInt>(count);
    data = data.subspan(count);
    do {
      zlib_->next_out = zlibBytes(output_.data());
      zlib_->avail_out = bufferSize;
      const int result = ::deflate(zlib_.get(), isLast && data.empty() ? Z_FINISH : Z_NO_FLUSH);
      if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) fail();
      inner_.write(Bytes(output_).first(bufferSize - zlib_->avail_out));
    } while (zlib_->avail_out == 0);
  } while (!data.empty());
}

void DeflatingSink::finish() {
  deflate({}, true);
  inner_.finish();
}

InflatingSource::InflatingSource(ByteSource& inner) : inner_(inner), zlib_(new z_stream{}), input_(bufferSize) {
  if (inflateInit(zlib_.get()) != Z_OK) fail();
}

InflatingSource::~InflatingSource() { inflateEnd(zlib_.get()); }

std::size_t InflatingSource::read(std::span<std::byte> buffer) {
  const std::size_t wanted = std::min<std::size_t>(buffer.size(), std::numeric_limits<uInt>::max());
  zlib_->next_out = zlibBytes(buffer.data());
  zlib_->avail_out = static_cast<uInt>(wanted);
  // To the end where it is near: only there does the checksum tell of damage.
  while (!isAtEnd_ && zlib_->avail_out > 0) {
    if (zlib_->avail_in == 0) {
      zlib_->next_in = zlibBytes(input_.data());
      zlib_->avail_in = static_cast<uInt>(inner_.read(input_));
      if (zlib_->avail_in == 0) fail();  // cut off
    }
    const int result = inflate(zlib_.get(), Z_NO_FLUSH);
    if (result == Z_STREAM_END) isAtEnd_ = true;
    else if (result != Z_OK) fail();
  }
  return wanted - zlib_->avail_out;
}

}  // namespace tv
