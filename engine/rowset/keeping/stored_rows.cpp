/*
 * Writes each row as one record into a spool and finds it again by its byte offset, the place. A
 * record starts with its own size, followed by a type and the content for each value, with no
 * count of values and no column types. Reading therefore has to ask for the values in the order in
 * which they were appended, and for no more than there were.
 */
#include "rowset/keeping/stored_rows.h"

#include <tvplatform/files.h>

#include <cstring>

#include "core/variants.h"

namespace tv {
namespace {

using Size = std::uint32_t;

template <class T>
void put(std::vector<std::byte>& row, const T* data, std::size_t count = 1) {
  const auto* const bytes = reinterpret_cast<const std::byte*>(data);
  row.insert(row.end(), bytes, bytes + count * sizeof(T));
}

// Moves the span behind what it has copied, so that calls in a row read one field after another.
// The size is not checked against what is left.
template <class T>
void take(Bytes& row, T* data, std::size_t count = 1) {
  std::memcpy(data, row.data(), count * sizeof(T));
  row = row.subspan(count * sizeof(T));
}
template <class T>
T take(Bytes& row) {
  T value;
  take(row, &value);
  return value;
}

void putBytes(std::vector<std::byte>& row, SAFEARRAY* array) {
  const ArrayAccess<std::byte> bytes(array);
  const auto size = static_cast<Size>(bytes ? std::max(SafeArrayGetElementCount(array), 0) : 0);
  put(row, &size);
  if (size > 0) put(row, bytes.data(), size);
  // Three bytes take 4 + 3 + 1. All other parts have even sizes, and takeValue() reads texts in
  // place as char16_t.
  if (size % 2 != 0) row.push_back({});  // keeps later texts aligned
}

Variant takeBytes(Bytes& row) {
  const auto size = take<Size>(row);
  SafeArray array(VT_UI1, size);
  if (size > 0) take(row, ArrayAccess<std::byte>(array.get()).data(), size);
  row = row.subspan(size % 2);
  return Variant(std::move(array), VT_UI1);
}

void putValue(std::vector<std::byte>& row, const VARIANT& value) {
  put(row, &value.vt);
  if (value.vt == VT_BSTR) {
    const std::u16string_view text = view(value.bstrVal);
    const auto size = static_cast<Size>(text.size());
    put(row, &size);
    put(row, text.data(), size);
  } else if (value.vt == VT_DECIMAL) {
    // A DECIMAL fills the whole VARIANT, including the space beside the type, so the 8 bytes of
    // llVal would not be enough.
    put(row, &value);
  } else if (VariantIsByteArray(value)) {
    putBytes(row, value.parray);
  } else if (!VariantIsNull(value)) {
    // For these only a pointer could be stored, which would not keep its object alive.
    if (VariantIsArray(value) || VariantIsInterface(value)) throw ResultError(DISP_E_TYPEMISMATCH);
    put(row, &value.llVal);
  }
}

void takeValue(Bytes& row, Variant& value) {
  // Releases the old content before it is overwritten. For empty and null values nothing more is
  // stored than the type, so the cleared value stays.
  value.clear();
  const auto type = take<VARTYPE>(row);
  if (type == VT_BSTR) {
    const auto size = take<Size>(row);
    value = Variant(std::u16string_view(reinterpret_cast<const char16_t*>(row.data()), size));
    row = row.subspan(size * sizeof(char16_t));
  } else if (type == VT_DECIMAL) {
    take(row, static_cast<VARIANT*>(&value));
  } else if (type == (VT_ARRAY | VT_UI1)) {
    value = takeBytes(row);
  } else if (type != VT_EMPTY && type != VT_NULL) {
    take(row, &value.llVal);
    // Set only after the content is there, as until then the value has to count as empty.
    value.vt = type;
  }
}

}  // namespace

StoredRows::StoredRows(std::size_t memoryLimit) : spool_(toNativePath(temporaryDirectory()), memoryLimit) {}

StoredRows::Place StoredRows::append(std::span<const Variant> values) {
  // Leaves room for the record's size, which is known only when all values are in, and drops the
  // previous row.
  row_.resize(sizeof(Size));
  for (const Variant& value : values) putValue(row_, value);
  const auto size = static_cast<Size>(row_.size());
  std::memcpy(row_.data(), &size, sizeof size);
  const Place place = spool_.size();
  spool_.write(row_);
  return place;
}

void StoredRows::read(Place place, std::span<Variant> values) {
  Bytes row = spool_.read(place, sizeof(Size));
  // The size includes its own four bytes, so it covers the whole record, and next() only has to
  // add it to the place.
  row = spool_.read(place, take<Size>(row)).subspan(sizeof(Size));
  for (Variant& value : values) takeValue(row, value);
}

StoredRows::Place StoredRows::next(Place place) {
  Bytes row = spool_.read(place, sizeof(Size));
  return place + take<Size>(row);
}

}  // namespace tv
