/*
 * Maps the types that a source reports to the engine's value types and field sizes. A vague type
 * is first made more exact by the beginning of its name, then looked up in a table, and what the
 * table lacks becomes text. valueTypeOf() and fieldSizeOf() both go through these steps, so the
 * two answers about a column agree.
 */
#include "odbc/value_types.h"

#include <tvplatform/text.h>

#include <algorithm>

#include "driverkit/values.h"

namespace tv::odbc {
namespace {

struct TypeMapping {
  SQLSMALLINT type;
  QEValueTypeEnum valueType;
  QEValueTypeEnum unsignedType;
};
constexpr TypeMapping typeMappings[] = {
    {SQL_BIT, QEBooleanValue, QEBooleanValue},
    {SQL_TINYINT, QEInt8sValue, QEInt8uValue},
    {SQL_SMALLINT, QEInt16sValue, QEInt16uValue},
    {SQL_INTEGER, QEInt32sValue, QEInt32uValue},
    {SQL_BIGINT, QEInt64sValue, QEInt64uValue},
    {SQL_REAL, QENumberValue, QENumberValue},
    {SQL_FLOAT, QENumberValue, QENumberValue},
    {SQL_DOUBLE, QENumberValue, QENumberValue},
    {SQL_DECIMAL, QEDecimalValue, QEDecimalValue},
    {SQL_NUMERIC, QEDecimalValue, QEDecimalValue},
    {SQL_TYPE_DATE, QEDateValue, QEDateValue},
    {SQL_TYPE_TIME, QETimeValue, QETimeValue},
    {SQL_TYPE_TIMESTAMP, QEDatetimeValue, QEDatetimeValue},
    {SQL_LONGVARCHAR, QEMemoValue, QEMemoValue},
    {SQL_WLONGVARCHAR, QEMemoValue, QEMemoValue},
    {SQL_BINARY, QEBlobValue, QEBlobValue},
    {SQL_VARBINARY, QEBlobValue, QEBlobValue},
    {SQL_LONGVARBINARY, QEBlobValue, QEBlobValue},
};
// Stands for every type that the table above lacks, SQL_CHAR and SQL_WVARCHAR among them.
constexpr TypeMapping anyText = {SQL_VARCHAR, QEStringValue, QEStringValue};

// Drivers call a type that they don't know a text, or bytes, though its name says more, and SQLite's calls whole
// numbers of any length floating ones.
struct NamedType {
  std::u16string_view prefix;
  SQLSMALLINT type;
  std::int64_t size = 0;  // used when the source tells no size
};
// The prefixes are in lower case because the name is lowered before the comparison. A prefix is
// enough, so numeric(10,2) counts as numeric. The types given as SQL_CHAR end as text in any case;
// their entries matter for the size.
constexpr NamedType namedTypes[] = {{u"bool", SQL_BIT},      {u"decimal", SQL_DECIMAL}, {u"numeric", SQL_DECIMAL},
                                    {u"uuid", SQL_CHAR, 36}, {u"inet6", SQL_CHAR, 39},  {u"inet4", SQL_CHAR, 15}};

const NamedType* namedTypeOf(const SourceType& source) {
  // A name counts only with one of these types. SQL_DOUBLE named DECIMAL(20,0) becomes a decimal,
  // while SQL_INTEGER stays what it is under any name.
  constexpr SQLSMALLINT vagueTypes[] = {SQL_VARCHAR, SQL_WVARCHAR, SQL_DOUBLE, SQL_LONGVARBINARY};
  if (std::ranges::find(vagueTypes, source.type) == std::end(vagueTypes)) return nullptr;
  const std::u16string name = toLower(source.name);
  const auto named =
      std::ranges::find_if(namedTypes, [&](const auto& known) { return name.starts_with(known.prefix); });
  return named == std::end(namedTypes) ? nullptr : named;
}

// The result refers to a constant of this file, so it outlives the argument.
const TypeMapping& mappingOf(const SourceType& source) {
  const NamedType* const named = namedTypeOf(source);
  const SQLSMALLINT type = named ? named->type : source.type;
  const auto found = std::ranges::find(typeMappings, type, &TypeMapping::type);
  return found == std::end(typeMappings) ? anyText : *found;
}

}  // namespace

QEValueTypeEnum valueTypeOf(const SourceType& type) {
  const TypeMapping& mapping = mappingOf(type);
  return type.isUnsigned ? mapping.unsignedType : mapping.valueType;
}

std::uint32_t fieldSizeOf(const SourceType& type) {
  const QEValueTypeEnum valueType = valueTypeOf(type);
  // Blobs skip the fixed size, so that the length told by the source is used for them.
  const std::size_t bytes = valueType == QEBlobValue ? 0 : DbGetValueTypeSize(valueType);
  if (bytes) return static_cast<std::uint32_t>(bytes);
  // The size from the name is a fallback: a uuid column without a size gets 36, one with size 40
  // keeps 40.
  const NamedType* const named = type.size == 0 ? namedTypeOf(type) : nullptr;
  // A negative size becomes 0 and one above INT32_MAX becomes INT32_MAX, so the cast can't wrap.
  return static_cast<std::uint32_t>(std::clamp<std::int64_t>(named ? named->size : type.size, 0, INT32_MAX));
}

}  // namespace tv::odbc
