#pragma once

#include <tvplatform/memory.h>
#include <tvplatform/variant.h>

#include "driverkit/records.h"

namespace tv {

// ---- Value buffers: the memory that holds one value, laid out by its type ----

// 0 for texts and for types without a buffer.
std::size_t DbGetValueTypeSize(std::uint32_t type);
// The type of the VARIANTs that hold values of a type; VT_EMPTY for a type without any.
VARTYPE variantTypeOf(std::uint32_t valueType);
// Of any form, whole or not.
bool isNumber(std::uint32_t valueType);
bool isWholeNumber(std::uint32_t valueType);
bool isDateOrTime(std::uint32_t valueType);
// Short or long.
bool isText(std::uint32_t valueType);
// Null when there is nothing to copy, or for a type without a buffer.
void* DbCopyValueBuffer(const void* buffer, std::uint32_t type);
void DbFreeValueBuffer(void* buffer, std::uint32_t type) noexcept;
// Null for an invalid handle or an empty block.
HGLOBAL DbCopyGlobalMemory(HGLOBAL block);

// ---- Values ----

// Copies the buffer; a null one gives an empty value.
Owned<DbValue> makeValue(std::uint32_t type, const void* buffer);
Owned<DbValue> makeTextValue(std::u16string_view text);
Owned<DbValue> makeListValue(std::uint32_t type, std::vector<Owned<DbValue>> items);
Owned<DbValue> makeRangeValue(std::uint32_t type, Owned<DbRangeValue> range);

// Copies both ends, which must not be ranges or lists. A missing one becomes an empty value of the type.
Owned<DbRangeValue> MakeDbRangeValue(std::uint32_t type, const DbValue* start, bool startInclusive, const DbValue* end,
                                     bool endInclusive);

// These free what the value held. The first takes the buffer over; the others copy the description,
// whose type becomes the value's.
void SetDbValueBuffer(DbValue& value, std::uint32_t type, void* buffer);
void SetDbValueField(DbValue& value, const DbFieldInfo* field);
void SetDbValueParameter(DbValue& value, const DbParameterInfo* parameter);

}  // namespace tv
