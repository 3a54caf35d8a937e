/*
 * Holds the integer paths of the binary form inline. The writer's write() masks a value, swaps its
 * bytes and buffers it, and calls flush() when room runs out or no record is open. The reader's
 * read() takes a value directly when it lies in both the buffer and the innermost record;
 * otherwise it goes through readInto(), which checks the record and refills the buffer. Names
 * aren't stored, so the order of the calls alone tells which value is which.
 */
#pragma once

#include <memory>

#include "archive/record_archive.h"
#include "archive/spool.h"

// The binary archive: records of a tag, a length and values, with integers in big-endian order. Its bytes are
// masked with the tags of the records that they stand in.
namespace tv {

// One for each byte of the integer.
template <class Integer>
Integer masks(std::byte mask) {
  // The mask 0x05 gives 0x0505 for 16 bits and 0x05050505 for 32. As all bytes are equal, it makes
  // no difference whether a value is masked before its byte order changes, as in the writer, or
  // after, as in the reader.
  return static_cast<Integer>(0x0101'0101'0101'0101 * std::to_integer<std::uint64_t>(mask));
}

// Needs a spool, not just a sink, since the length of a record is written over its placeholder
// once it is known. The spool has to outlive the writer, and it holds everything only after the
// outermost record has ended.
class TslvWriter final : public RecordWriter {
 public:
  explicit TslvWriter(Spool& target) : target_(target) {}

  bool isXml() const override { return false; }
  void beginRecord(const PersistTag& tag, std::uint32_t saveId, std::uint16_t version) override;
  void endRecord() override;
  // Nothing marks the end of a collection, so whoever reads it has to count the elements.
  void beginCollection(const PersistTag&, std::uint32_t count, std::uint16_t) override { write(count); }
  void endCollection() override {}

  void writeBytes(std::u16string_view, std::span<const std::byte> bytes) override;
  void writeVariant(std::u16string_view name, const VARIANT& value, ObjectIds* ids) override;
  void writeBool(std::u16string_view, bool value) override { write<std::uint16_t>(value); }
  void writeDouble(std::u16string_view, double value) override;
  void writeInt64(std::u16string_view, std::int64_t value) override { write(value); }
  void writeUInt32(std::u16string_view, std::uint32_t value) override { write(value); }
  void writeInt32(std::u16string_view, std::int32_t value) override { write(value); }
  void writeUInt16(std::u16string_view, std::uint16_t value) override { write(value); }
  void writeString(std::u16string_view, std::u16string_view value) override;
  void writeEnum(std::u16string_view, std::int32_t value, EnumNames) override { write(value); }

 private:
  struct OpenRecord {
    // Counted in the target together with what is still in the buffer.
    std::uint64_t valuesBegin;
    std::byte mask;
  };

  // Values are small and many: they are put together here, and go to the target in large pieces. What stands outside
  // of all records goes there at once.
  static constexpr std::size_t bufferSize = 65'536;

  std::uint64_t size() const { return target_.size() + used_; }
  void append(std::span<const std::byte> bytes);
  void flush();
  template <class Integer>
  void write(Integer value) {
    const auto bytes = bigEndian(static_cast<Integer>(value ^ masks<Integer>(mask_)));
    // Flushing first keeps the integer in one piece; endRecord() relies on this when it fills in a
    // length.
    if (bufferSize - used_ < bytes.size()) flush();
    std::memcpy(buffer_.get() + used_, bytes.data(), bytes.size());
    used_ += bytes.size();
    if (records_.empty()) flush();
  }

  Spool& target_;
  const std::unique_ptr<std::byte[]> buffer_ = std::make_unique_for_overwrite<std::byte[]>(bufferSize);
  std::size_t used_ = 0;
  std::vector<OpenRecord> records_;
  std::byte mask_{};
};

// Reads ahead by up to 64 KiB, so the source may stand well beyond the last record that was read.
// Positions count from where the source stood when the reader was made.
class TslvReader final : public RecordReader {
 public:
  explicit TslvReader(ByteSource& source) : source_(source), buffer_(65'536) {}

  // Tells only whether bytes are left in the innermost record, and is false outside of all
  // records.
  bool hasRecord() override { return !records_.empty() && position() < records_.back().end; }
  using RecordReader::beginRecord;
  RecordHeader beginRecord() override;
  void endRecord() override;
  std::uint32_t beginCollection(const PersistTag&) override { return read<std::uint32_t>(); }
  void endCollection() override {}

  std::vector<std::byte> readBytes(std::u16string_view) override { return readBlock(read<std::uint32_t>()); }
  void readVariants(std::u16string_view name, std::span<Variant> values, ObjectsById* objects) override;
  bool readBool(std::u16string_view) override { return read<std::uint16_t>() != 0; }
  double readDouble(std::u16string_view) override;
  std::int64_t readInt64(std::u16string_view) override { return read<std::int64_t>(); }
  std::uint32_t readUInt32(std::u16string_view) override { return read<std::uint32_t>(); }
  std::int32_t readInt32(std::u16string_view) override { return read<std::int32_t>(); }
  std::uint16_t readUInt16(std::u16string_view) override { return read<std::uint16_t>(); }
  std::uint8_t readUInt8(std::u16string_view) override { return read<std::uint8_t>(); }
  std::u16string readString(std::u16string_view) override;
  std::int32_t readEnum(std::u16string_view) override { return read<std::int32_t>(); }

 private:
  struct OpenRecord {
    std::uint64_t end;
    std::byte mask;
  };

  bool fill();
  // From the data, whatever record it is in.
  void take(std::span<std::byte> bytes);
  void skip(std::uint64_t count);
  // From the innermost record.
  void readInto(std::span<std::byte> bytes);
  std::vector<std::byte> readBlock(std::uint64_t size);
  std::u16string readOldString();
  void readText(std::u16string_view name, Variant& value);
  template <class Integer>
  Integer take() {
    // Only the buffer is checked, not the record, because record headers are taken this way.
    if (sizeof(Integer) <= filled_ - next_) return takeAtHand<Integer>();
    std::array<std::byte, sizeof(Integer)> bytes;
    take(bytes);
    return fromBigEndian<Integer>(bytes);
  }
  template <class Integer>
  Integer read() {
    constexpr std::size_t size = sizeof(Integer);
    // Otherwise the value crosses the end of the buffer or of the record, and readInto() finds out
    // which.
    if (isAtHand(size)) return takeAtHand<Integer>();  // as nearly always
    std::array<std::byte, size> bytes;
    readInto(bytes);
    return fromBigEndian<Integer>(bytes);
  }
  template <class Integer>
  Integer takeAtHand() {
    const std::span<const std::byte, sizeof(Integer)> bytes(buffer_.data() + next_, sizeof(Integer));
    next_ += sizeof(Integer);
    return fromBigEndian<Integer>(bytes) ^ masks<Integer>(mask_);
  }
  // In the innermost record and in the buffer.
  bool isAtHand(std::size_t size) const { return next_ + size <= readable_; }
  void findReadable();
  std::uint64_t position() const { return bufferBegin_ + next_; }

  ByteSource& source_;
  std::vector<std::byte> buffer_;
  std::size_t next_ = 0;  // in the buffer
  std::size_t filled_ = 0;
  // Lets one comparison in isAtHand() cover both the buffer and the record. It can be below next_
  // when a nested record went beyond the outer one.
  std::size_t readable_ = 0;  // what isn't behind the innermost record
  std::uint64_t bufferBegin_ = 0;
  std::vector<OpenRecord> records_;
  std::byte mask_{};
  bool stringsHaveLengths_ = true;
};

}  // namespace tv
