/*
 * Writes and reads zlib streams. The sink cuts its data into pieces of 524288 bytes, compresses
 * them in separate tasks and joins the results in order, adding the header and the checksum
 * itself. write() gathers data, startPiece() queues a full piece and writePiece() passes on a
 * finished one; finish() must follow for the last piece and the checksum. The source inflates
 * straight into its caller's buffer.
 */
#include "archive/compression.h"

#include <tvqe/results.h>
#include <zlib.h>

#include <algorithm>
#include <limits>
#include <thread>
#include <utility>

#include "core/errors.h"
#include "core/messages.h"

namespace tv {
namespace {

constexpr std::size_t bufferSize = 65'536;
constexpr std::size_t pieceSize = 1 << 19;
constexpr int level = 3;

[[noreturn]] void fail() { throw QEException(QE_E_COMPRESSION, message::compressionFailed); }

Bytef* zlibBytes(const std::byte* bytes) { return reinterpret_cast<Bytef*>(const_cast<std::byte*>(bytes)); }

}  // namespace

// ---- Compressing ----

// A piece can refer to what stands just before it, and ends at a whole byte: all of them together are one stream.
DeflatingSink::Piece DeflatingSink::deflate(const Buffer& before, const Buffer& data, bool isLast) {
  // The negative value asks zlib for bare deflate data with a window of 2^15 bytes. A header and
  // checksum in each piece would break the joined stream.
  constexpr int withoutHeader = -15, usualMemory = 8;
  constexpr std::size_t longestReference = 32'768;
  z_stream zlib{};
  if (deflateInit2(&zlib, level, Z_DEFLATED, withoutHeader, usualMemory, Z_DEFAULT_STRATEGY) != Z_OK) fail();
  const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&zlib, deflateEnd);
  // The reader has the preceding data in its window by then, so the piece may refer to its last
  // 32768 bytes. The first piece has nothing before it.
  if (before) {
    const Bytes known = Bytes(*before).last(std::min(before->size(), longestReference));
    if (deflateSetDictionary(&zlib, zlibBytes(known.data()), static_cast<uInt>(known.size())) != Z_OK) fail();
  }
  // Room for the flush marker beyond the bound for the data. A completely filled buffer counts as
  // a failure below, because output might still be waiting.
  constexpr std::size_t endOfPiece = 16;
  Piece piece{.bytes = std::vector<std::byte>(deflateBound(&zlib, data->size()) + endOfPiece),
              .checksum = static_cast<std::uint32_t>(
                  adler32(adler32(0, nullptr, 0), zlibBytes(data->data()), static_cast<uInt>(data->size()))),
              .size = data->size()};
  zlib.next_in = zlibBytes(data->data());
  zlib.avail_in = static_cast<uInt>(data->size());
  zlib.next_out = zlibBytes(piece.bytes.data());
  zlib.avail_out = static_cast<uInt>(piece.bytes.size());
  // A sync flush ends at a whole byte and leaves the stream open; Z_FINISH marks the last block
  // and may therefore be used for one piece only.
  const int result = ::deflate(&zlib, isLast ? Z_FINISH : Z_SYNC_FLUSH);
  if (result != (isLast ? Z_STREAM_END : Z_OK) || zlib.avail_out == 0) fail();
  piece.bytes.resize(zlib.total_out);
  return piece;
}

void DeflatingSink::write(Bytes data) {
  while (!data.empty()) {
    // A full piece starts only when more bytes arrive, so finish() has data left for the last
    // piece unless nothing was written at all.
    if (data_.size() == pieceSize) startPiece();
    data_.reserve(pieceSize);
    const Bytes step = data.first(std::min(data.size(), pieceSize - data_.size()));
    data_.insert(data_.end(), step.begin(), step.end());
    data = data.subspan(step.size());
  }
}

void DeflatingSink::startPiece() {
  // hardware_concurrency() may return 0 when it can't tell; the lower limit keeps one piece going.
  static const std::size_t atOnce = std::clamp(std::thread::hardware_concurrency(), 1u, 8u);
  // Waiting for the oldest piece keeps the order and limits the memory in use. get() also rethrows
  // what failed in the task.
  if (pieces_.size() == atOnce) {
    writePiece(pieces_.front().get());
    pieces_.pop_front();
  }
  // The buffer is shared: this piece compresses it, and the next one reads it as the data before.
  // Being constant, it can serve both tasks at once.
  const auto data = std::make_shared<const std::vector<std::byte>>(std::exchange(data_, {}));
  // Without a further thread, it is done when it is asked for.
  pieces_.push_back(
      std::async(std::launch::async | std::launch::deferred, deflate, std::exchange(before_, data), data, false));
}

void DeflatingSink::writePiece(const Piece& piece) {
  constexpr std::uint16_t header = 0x785E;
  // A missing checksum means that nothing was written yet, so the header goes out exactly once.
  if (!checksum_) inner_.write(bigEndian(header));
  // Joins two checksums without the data, for which zlib needs the length of the second part
  // before compression.
  checksum_ =
      checksum_
          ? static_cast<std::uint32_t>(adler32_combine(*checksum_, piece.checksum, static_cast<z_off_t>(piece.size)))
          : piece.checksum;
  inner_.write(piece.bytes);
}

void DeflatingSink::finish() {
  // Compressed on the calling thread while queued pieces may still run, but written after them. It
  // is made even from no data, so an empty stream gets its header, end and checksum too.
  const Piece last = deflate(before_, std::make_shared<const std::vector<std::byte>>(std::exchange(data_, {})), true);
  for (; !pieces_.empty(); pieces_.pop_front()) writePiece(pieces_.front().get());
  writePiece(last);
  inner_.write(bigEndian(*checksum_));
  inner_.finish();
}

// ---- Reading it ----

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
      // Any number of bytes will do here, but none before the end of the stream means that data is
      // missing.
      zlib_->avail_in = static_cast<uInt>(inner_.read(input_));
      if (zlib_->avail_in == 0) fail();  // cut off
    }
    // There is input and room for output at this point, so inflate() can go on, and any result but
    // these two is an error.
    const int result = inflate(zlib_.get(), Z_NO_FLUSH);
    if (result == Z_STREAM_END) isAtEnd_ = true;
    else if (result != Z_OK) fail();
  }
  return wanted - zlib_->avail_out;
}

}  // namespace tv
