#pragma once

#include <tvplatform/variant.h>
#include <tvqe/fields.h>

#include <cstdint>
#include <string>

#include "odbc/odbc_api.h"

namespace tv::odbc {

// A column as a source describes it: in its catalogue, in a result or for a procedure.
struct SourceType {
  SQLSMALLINT type = SQL_UNKNOWN_TYPE;
  std::u16string name;
  std::int64_t size = 0;
  std::int64_t digits = 0;
  bool isUnsigned = false;
};

QEValueTypeEnum valueTypeOf(const SourceType& type);
// In bytes; a text's in characters.
std::uint32_t fieldSizeOf(const SourceType& type);

// The precision of floating numbers of 4 bytes: the digits that they keep.
inline constexpr std::uint32_t singlePrecision = 7;

// Fills in value type, size, attributes and precision of a field's or a parameter's record.
template <class Record>
void describeType(Record& record, const SourceType& type) {
  record.valueType = valueTypeOf(type);
  record.fieldSize = fieldSizeOf(type);
  record.precision = static_cast<std::uint32_t>(record.valueType == QEDecimalValue ? type.size : type.digits);
  if (type.type == SQL_REAL) record.precision = singlePrecision;
  if (record.valueType == QEBlobValue) record.attributes |= QEFieldAttribute_Binary;
  const bool isUnicode = type.type == SQL_WCHAR || type.type == SQL_WVARCHAR || type.type == SQL_WLONGVARCHAR;
  if (isUnicode) record.attributes |= QEFieldAttribute_Unicode;
}

}  // namespace tv::odbc
