#pragma once

#include <tvqe/driver_records.h>
#include <tvqe/fields.h>

#include <string>

namespace tv {

// What every kind of field tells of itself.
struct FieldDescription {
  std::u16string id = {};  // of a column in the source's own metadata, where it has one
  std::u16string name = {};
  std::u16string description = {};
  QEValueTypeEnum type = QEUnknownValue;
  std::int32_t size = 0;
  std::int32_t attributes = 0;
  std::int32_t precision = 0;
  bool canBeProcessedOnServer = true;

  bool operator==(const FieldDescription&) const = default;
};

FieldDescription describe(const DbFieldInfo& record);
FieldDescription describe(IQEField* field);

}  // namespace tv
