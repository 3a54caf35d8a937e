#pragma once

#include <tvplatform/values.h>

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "archive/enum_names.h"
#include "archive/persist_tags.h"
#include "core/tree_levels.h"

// What objects write themselves into and read themselves from: records of values in a fixed order, which may hold
// further records. The format, binary or XML, is unknown to them. Failures are thrown as QEException.
namespace tv {

inline constexpr std::uint16_t defaultRecordVersion = 2304;

// Values may refer to objects that are saved elsewhere in the archive.
class ObjectIds {
 public:
  virtual ~ObjectIds() = default;
  virtual std::uint32_t idForObject(IUnknown* object) = 0;
};
class ObjectsById {
 public:
  virtual ~ObjectsById() = default;
  virtual ComPtr<IUnknown> objectForId(std::uint32_t id) = 0;
};

// A value that holds the object, in the interface that its type asks for.
Variant objectValue(VARTYPE type, const ComPtr<IUnknown>& object);

class RecordWriter {
 public:
  virtual ~RecordWriter() = default;

  virtual bool isXml() const = 0;
  virtual void beginRecord(const PersistTag& tag, std::uint32_t saveId = 0,
                           std::uint16_t version = defaultRecordVersion) = 0;
  virtual void endRecord() = 0;
  // As many records have to follow as it counts.
  virtual void beginCollection(const PersistTag& tag, std::uint32_t count,
                               std::uint16_t version = defaultRecordVersion) = 0;
  virtual void endCollection() = 0;

  virtual void writeBytes(std::u16string_view name, std::span<const std::byte> bytes) = 0;
  virtual void writeVariant(std::u16string_view name, const VARIANT& value, ObjectIds* ids = nullptr) = 0;
  virtual void writeBool(std::u16string_view name, bool value) = 0;
  virtual void writeDouble(std::u16string_view name, double value) = 0;
  virtual void writeInt64(std::u16string_view name, std::int64_t value) = 0;
  virtual void writeUInt32(std::u16string_view name, std::uint32_t value) = 0;
  virtual void writeInt32(std::u16string_view name, std::int32_t value) = 0;
  virtual void writeUInt16(std::u16string_view name, std::uint16_t value) = 0;
  virtual void writeString(std::u16string_view name, std::u16string_view value) = 0;
  virtual void writeEnum(std::u16string_view name, std::int32_t value, EnumNames names) = 0;
};

struct RecordHeader {
  std::uint16_t id = 0;  // 0 in XML
  std::u16string name;   // empty in binary archives
  std::uint32_t saveId = 0;
  std::uint16_t version = defaultRecordVersion;

  bool matches(const PersistTag& tag) const;
};

class RecordReader {
 public:
  virtual ~RecordReader() = default;

  virtual bool hasRecord() = 0;  // a further one in the open one
  virtual RecordHeader beginRecord() = 0;
  RecordHeader beginRecord(const PersistTag& expected);
  virtual void endRecord() = 0;  // skips what wasn't read
  // The number of its records. It comes from outside: nothing may be allocated by it.
  virtual std::uint32_t beginCollection(const PersistTag& expected) = 0;
  virtual void endCollection() = 0;

  virtual std::vector<std::byte> readBytes(std::u16string_view name) = 0;
  // One after the other. Writes over what the values had, whose memory texts use again. After a failure they have
  // anything.
  virtual void readVariants(std::u16string_view name, std::span<Variant> values, ObjectsById* objects = nullptr) = 0;
  Variant readVariant(std::u16string_view name, ObjectsById* objects = nullptr) {
    Variant value;
    readVariants(name, {&value, 1}, objects);
    return value;
  }
  virtual bool readBool(std::u16string_view name) = 0;
  virtual double readDouble(std::u16string_view name) = 0;
  virtual std::int64_t readInt64(std::u16string_view name) = 0;
  virtual std::uint32_t readUInt32(std::u16string_view name) = 0;
  virtual std::int32_t readInt32(std::u16string_view name) = 0;
  virtual std::uint16_t readUInt16(std::u16string_view name) = 0;
  virtual std::uint8_t readUInt8(std::u16string_view name) = 0;
  virtual std::u16string readString(std::u16string_view name) = 0;
  virtual std::int32_t readEnum(std::u16string_view name) = 0;
};

// Records below records below records, where lists count too: no saved object needs more, and each may cost a call of
// the reader. A tree has a list and a record for each level, and stands within others.
inline constexpr std::size_t deepestRecord = 2 * mostTreeLevels + 100;

}  // namespace tv
