/*
 * Copies, frees and builds database values, each a tagged record: its kind says what the data
 * pointer leads to, and for a single value the type says how that buffer is laid out. Copying goes
 * from copyRecord through copyData to the copy function for the kind, freeing from freeRecord
 * through freeData, and the two switches must agree on what a value owns. The setters and the
 * functions that return a DbValue end in setData, which frees the old data and puts the new in.
 * Data handed to it belongs to the value from then on.
 */
#include "driverkit/values.h"

#include <tvplatform/unknown.h>

#include <cstring>
#include <iterator>
#include <memory>
#include <new>

namespace tv {
namespace {

// What the value points to, copied. An unknown kind has nothing that could be copied.
void* copyData(const DbValue& value) {
  if (!value.data) return nullptr;
  switch (value.valueKind) {
    case DbValueKind_Single:
      return DbCopyValueBuffer(value.data, value.valueType);
    // copyRecord calls copyData again for each end. It stops there, since ends are neither ranges
    // nor lists. A flag counts as inclusive only when it is exactly 1.
    case DbValueKind_Range: {
      const auto& range = *static_cast<const DbRangeValue*>(value.data);
      return MakeDbRangeValue(value.valueType, range.startValue, range.startInclusive == 1, range.endValue,
                              range.endInclusive == 1)
          .release();
    }
    case DbValueKind_List:
      return Owned(static_cast<const DbValueList*>(value.data)).release();
    case DbValueKind_Field:
      return Owned(static_cast<const DbFieldInfo*>(value.data)).release();
    case DbValueKind_Parameter:
      return Owned(static_cast<const DbParameterInfo*>(value.data)).release();
    default:
      return nullptr;
  }
}

// Must release just what copyData makes for the same kind. For other kinds, such as that of an
// empty value, nothing is freed.
void freeData(const DbValue& value) noexcept {
  switch (value.valueKind) {
    case DbValueKind_Single:
      return DbFreeValueBuffer(value.data, value.valueType);
    case DbValueKind_Range:
      return Owned<DbRangeValue>::destroy(static_cast<DbRangeValue*>(value.data));
    case DbValueKind_List:
      return Owned<DbValueList>::destroy(static_cast<DbValueList*>(value.data));
    case DbValueKind_Field:
      return Owned<DbFieldInfo>::destroy(static_cast<DbFieldInfo*>(value.data));
    case DbValueKind_Parameter:
      return Owned<DbParameterInfo>::destroy(static_cast<DbParameterInfo*>(value.data));
  }
}

// The old data is freed first, while the value still has the kind and type that tell how. So the
// new data must not be what the value already holds.
void setData(DbValue& value, DbValueKind kind, std::uint32_t type, void* data) noexcept {
  freeData(value);
  value.valueKind = kind;
  value.valueType = type;
  value.data = data;
}

template <class R>
void setDescription(DbValue& value, DbValueKind kind, const R* description) {
  // The value still gets the kind, keeps its type and points to nothing.
  if (!description) return setData(value, kind, value.valueType, nullptr);
  // Copied before setData frees the old data, so the description may be the one that this value
  // holds.
  R* copy = Owned(description).release();
  setData(value, kind, copy->valueType, copy);
}

}  // namespace

// The type's number is the index, so the table must follow the order of the types. Handles and
// pointers take 8 bytes, as in a 64-bit process.
std::size_t DbGetValueTypeSize(std::uint32_t type) {
  // By value type, from QEInt8sValue to QEInt64uValue.
  static constexpr std::uint8_t sizes[] = {1, 1, 2, 2, 4, 4, 8, 8, 2, 12, 12, 0, 0, 0, 8, 12, 16, 8, 8};
  if (type < std::size(sizes)) return sizes[type];
  return type == QEPointerValue || type == QEInterfacePtrValue ? 8 : 0;
}

// Runs parallel to the table in DbGetValueTypeSize: type 0 is VT_I1 here and 1 byte there. A type
// added to one needs its entry in the other.
VARTYPE variantTypeOf(std::uint32_t valueType) {
  // By value type, from QEInt8sValue to QEInt64uValue.
  static constexpr VARTYPE types[] = {VT_I1,   VT_UI1,     VT_I2,      VT_UI2,    VT_I4,
                                      VT_UI4,  VT_R8,      VT_CY,      VT_BOOL,   VT_DATE,
                                      VT_DATE, VT_BSTR,    VT_EMPTY,   VT_BSTR,   VT_ARRAY | VT_UI1,
                                      VT_DATE, VT_DECIMAL, VT_DECIMAL, VT_DECIMAL};
  if (valueType < std::size(types)) return types[valueType];
  return valueType == QEPointerValue ? VT_VOID : valueType == QEInterfacePtrValue ? VT_UNKNOWN : VT_EMPTY;
}

// Relies on the order of the types, in which those up to QECurrencyValue are all numbers.
// isWholeNumber adds the 64-bit ones.
bool isNumber(std::uint32_t type) { return type <= QECurrencyValue || type == QEDecimalValue || isWholeNumber(type); }

bool isWholeNumber(std::uint32_t type) {
  return type <= QEInt32uValue || type == QEInt64sValue || type == QEInt64uValue;
}

bool isDateOrTime(std::uint32_t type) { return type == QEDateValue || type == QETimeValue || type == QEDatetimeValue; }

bool isText(std::uint32_t type) { return type == QEStringValue || type == QEMemoValue; }

void* DbCopyValueBuffer(const void* buffer, std::uint32_t type) {
  if (!buffer) return nullptr;
  if (isText(type)) return DbCopyString(static_cast<const char16_t*>(buffer));
  const std::size_t size = DbGetValueTypeSize(type);
  if (size == 0) return nullptr;

  auto copy = std::make_unique<std::uint8_t[]>(size);
  // For a blob or an interface this copies only the handle or pointer, which the lines below turn
  // into a share of its own. If copying the blob throws, the unique_ptr frees these bytes.
  std::memcpy(copy.get(), buffer, size);
  if (type == QEBlobValue) {
    auto& block = *reinterpret_cast<HGLOBAL*>(copy.get());
    block = DbCopyGlobalMemory(block);
  } else if (type == QEInterfacePtrValue) {
    // The copy is one more owner of the object; DbFreeValueBuffer gives this reference back.
    if (auto* object = *reinterpret_cast<IUnknown**>(copy.get())) object->AddRef();
  }
  return copy.release();
}

// The type must be the one that the buffer was made with: it decides which kind of array is
// deleted and whether a block or an object has to be released before.
void DbFreeValueBuffer(void* buffer, std::uint32_t type) noexcept {
  if (!buffer) return;
  if (isText(type)) {
    delete[] static_cast<char16_t*>(buffer);
    return;
  }
  if (DbGetValueTypeSize(type) == 0) return;
  if (type == QEBlobValue) {
    if (HGLOBAL block = *static_cast<HGLOBAL*>(buffer)) GlobalFree(block);
  } else if (type == QEInterfacePtrValue) {
    if (auto* object = *static_cast<IUnknown**>(buffer)) object->Release();
  }
  delete[] static_cast<std::uint8_t*>(buffer);
}

HGLOBAL DbCopyGlobalMemory(HGLOBAL block) {
  const void* source = block ? GlobalLock(block) : nullptr;
  if (!source) return nullptr;
  const std::size_t size = GlobalSize(block);
  HGLOBAL copy = size ? GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT | GMEM_DDESHARE, size) : nullptr;
  if (copy) {
    std::memcpy(GlobalLock(copy), source, size);
    GlobalUnlock(copy);
  }
  GlobalUnlock(block);
  // Thrown only after the source is unlocked. An empty block is no failure and gives null.
  if (size && !copy) throw std::bad_alloc();
  return copy;
}

template <>
void copyRecord(DbValue& to, const DbValue* from) {
  // Built aside, so that the target stays as it was if copying throws. The target's old data is
  // overwritten and not freed, so it must own nothing.
  DbValue copy;
  if (from) {
    copy.data = copyData(*from);
    copy.valueType = from->valueType;
    // An unknown kind is not taken over, in step with copyData, which gives no data for it.
    if (from->valueKind <= DbValueKind_Parameter) copy.valueKind = from->valueKind;
  }
  to = copy;
}

template <>
void freeRecord(DbValue& record) noexcept {
  freeData(record);
  record = DbValue{};
}

Owned<DbValue> makeValue(std::uint32_t type, const void* buffer) {
  Owned<DbValue> value;
  // When there is nothing to copy, this leaves an empty value that still has the type.
  SetDbValueBuffer(*value, type, DbCopyValueBuffer(buffer, type));
  return value;
}

Owned<DbValue> makeTextValue(std::u16string_view text) {
  Owned<DbValue> value;
  SetDbValueBuffer(*value, QEStringValue, newText(text));
  return value;
}

Owned<DbValue> makeListValue(std::uint32_t type, std::vector<Owned<DbValue>> items) {
  Owned<DbValueList> list;
  list->items = releaseList(std::move(items), list->count);
  Owned<DbValue> value;
  setData(*value, DbValueKind_List, type, list.release());
  return value;
}

Owned<DbValue> makeRangeValue(std::uint32_t type, Owned<DbRangeValue> range) {
  Owned<DbValue> value;
  setData(*value, DbValueKind_Range, type, range.release());
  return value;
}

Owned<DbRangeValue> MakeDbRangeValue(std::uint32_t type, const DbValue* start, bool startInclusive, const DbValue* end,
                                     bool endInclusive) {
  DbValue empty;
  empty.valueType = type;
  Owned<DbRangeValue> range;
  copyRecord(*range->startValue, start ? start : &empty);
  copyRecord(*range->endValue, end ? end : &empty);
  range->startInclusive = startInclusive;
  range->endInclusive = endInclusive;
  return range;
}

void SetDbValueBuffer(DbValue& value, std::uint32_t type, void* buffer) {
  setData(value, buffer ? DbValueKind_Single : DbValueKind_None, type, buffer);
}

void SetDbValueField(DbValue& value, const DbFieldInfo* field) { setDescription(value, DbValueKind_Field, field); }

void SetDbValueParameter(DbValue& value, const DbParameterInfo* parameter) {
  setDescription(value, DbValueKind_Parameter, parameter);
}

}  // namespace tv
