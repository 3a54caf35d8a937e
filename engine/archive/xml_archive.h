/*
 * Declares the XML forms of the record writer and reader. Both reduce the many value types to a
 * few basic operations: the writer turns each value into the text of one element, the reader takes
 * the next child element and parses its text. Neither can go back, so calls on the reader must
 * follow the order of those on the writer.
 */
#pragma once

#include "archive/record_archive.h"
#include "archive/xml_elements.h"
#include "archive/xml_writer.h"

// The same records as XML: an element for each record, list and value.
namespace tv {

class XmlArchiveWriter final : public RecordWriter {
 public:
  // Only a reference is kept, so the XmlWriter must outlive this object.
  explicit XmlArchiveWriter(XmlWriter& writer) : writer_(writer) {}

  bool isXml() const override { return true; }
  void beginRecord(const PersistTag& tag, std::uint32_t saveId, std::uint16_t version) override;
  void endRecord() override;
  void beginCollection(const PersistTag& tag, std::uint32_t count, std::uint16_t version) override;
  // A list is an ordinary element on the same stack, so it ends like a record, even when it was
  // empty.
  void endCollection() override { endRecord(); }

  void writeBytes(std::u16string_view name, std::span<const std::byte> bytes) override;
  void writeVariant(std::u16string_view name, const VARIANT& value, ObjectIds* ids) override;
  void writeBool(std::u16string_view name, bool value) override { writeString(name, value ? u"true" : u"false"); }
  void writeDouble(std::u16string_view name, double value) override;
  void writeInt64(std::u16string_view name, std::int64_t value) override;
  // The narrower integers are widened first, which keeps their value: 4294967295 doesn't turn into
  // -1.
  void writeUInt32(std::u16string_view name, std::uint32_t value) override { writeInt64(name, value); }
  void writeInt32(std::u16string_view name, std::int32_t value) override { writeInt64(name, value); }
  void writeUInt16(std::u16string_view name, std::uint16_t value) override { writeInt64(name, value); }
  void writeString(std::u16string_view name, std::u16string_view value) override { writer_.WriteElement(name, value); }
  void writeEnum(std::u16string_view name, std::int32_t value, EnumNames names) override;

 private:
  void begin(const PersistTag& tag, std::uint32_t saveId, std::uint16_t version, bool isEmpty);

  XmlWriter& writer_;
  std::vector<std::u16string_view> open_;  // empty for an element that is closed already
};

class XmlArchiveReader final : public RecordReader {
 public:
  // Reads nothing yet; the first call that looks for an element does.
  explicit XmlArchiveReader(ByteSource& source) : elements_(source) {}

  bool hasRecord() override;
  using RecordReader::beginRecord;
  RecordHeader beginRecord() override;
  void endRecord() override;
  std::uint32_t beginCollection(const PersistTag& expected) override;
  void endCollection() override { endRecord(); }

  std::vector<std::byte> readBytes(std::u16string_view name) override;
  void readVariants(std::u16string_view name, std::span<Variant> values, ObjectsById* objects) override;
  bool readBool(std::u16string_view name) override;
  double readDouble(std::u16string_view name) override;
  std::int64_t readInt64(std::u16string_view name) override;
  // Parsed as the exact type, so a number out of its range throws instead of being cut off.
  std::uint32_t readUInt32(std::u16string_view name) override { return readInteger<std::uint32_t>(name); }
  std::int32_t readInt32(std::u16string_view name) override { return readInteger<std::int32_t>(name); }
  std::uint16_t readUInt16(std::u16string_view name) override { return readInteger<std::uint16_t>(name); }
  std::uint8_t readUInt8(std::u16string_view name) override { return readInteger<std::uint8_t>(name); }
  std::u16string readString(std::u16string_view name) override;
  std::int32_t readEnum(std::u16string_view name) override;

 private:
  template <class Integer>
  Integer readInteger(std::u16string_view name);
  // Throws where hasRecord would return false.
  void findChild();
  // Takes the next child, with its complete text, and throws if it has another name or no record
  // is open.
  XmlElement nextValue(std::u16string_view name);
  Variant readValue(std::u16string_view name, ObjectsById* objects);

  XmlElements elements_;
  // Is 0 outside all records, where only beginRecord and beginCollection can go on; the children
  // of the open record have depth_ + 1.
  std::size_t depth_ = 0;  // of the innermost open record
};

}  // namespace tv
