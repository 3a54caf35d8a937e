#pragma once

#include <tvplatform/element.h>
#include <tvplatform/values.h>
#include <tvqe/value_types.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Reads VARIANTs however they are wrapped. A plain VT_VARIANT is the engine's own form of a
// reference to another VARIANT and is followed everywhere; one to nothing is an empty value.
namespace tv {

// Without VT_BYREF.
VARTYPE VariantGetType(const VARIANT& value);
inline bool VariantIsArray(const VARIANT& value) { return VariantGetType(value) & VT_ARRAY; }
inline VARTYPE VariantGetArrayElementType(const VARIANT& value) { return VariantGetType(value) & ~VT_ARRAY; }
inline bool VariantIsByteArray(const VARIANT& value) { return VariantGetType(value) == (VT_ARRAY | VT_UI1); }
inline bool VariantIsList(const VARIANT& value) { return VariantIsArray(value) && !VariantIsByteArray(value); }
inline bool VariantIsNull(const VARIANT& value) { return value.vt == VT_EMPTY || value.vt == VT_NULL; }
inline bool VariantIsString(const VARIANT& value) { return VariantGetType(value) == VT_BSTR; }
bool VariantIsInteger(const VARIANT& value);
inline bool VariantIsInterface(const VARIANT& value) {
  return VariantGetType(value) == VT_UNKNOWN || VariantGetType(value) == VT_DISPATCH;
}

// What the value holds and goes on owning; empty or null when it holds another type.
std::u16string_view VariantGetString(const VARIANT& value);
IUnknown* VariantGetInterface(const VARIANT& value);
SAFEARRAY* VariantGetArray(const VARIANT& value);

// Converted where the type differs; zero when that can't be done.
std::int32_t VariantGetInt32(const VARIANT& value);
std::uint32_t VariantGetUInt32(const VARIANT& value);
double VariantGetDouble(const VARIANT& value);
DATE VariantGetDate(const VARIANT& value);
// Empty for what has no text, such as a list or an object.
std::u16string VariantToString(const VARIANT& value);

// -1 when the array has not exactly one dimension.
std::int32_t SafeArrayGetElementCount(const SAFEARRAY* array);

// The elements of a one-dimensional array as VARIANTs that own nothing, for as long as this object
// keeps the array locked. No array has no elements. Throws ResultError for an array of more
// dimensions and for element types that the engine doesn't know, 64-bit integers among them.
class SafeArrayElements {
 public:
  explicit SafeArrayElements(SAFEARRAY* array);
  SafeArrayElements(const SafeArrayElements&) = delete;
  SafeArrayElements& operator=(const SafeArrayElements&) = delete;
  ~SafeArrayElements();

  std::size_t size() const { return count_; }
  VARIANT operator[](std::size_t index) const;

  class Iterator {
   public:
    Iterator(const SafeArrayElements& elements, std::size_t index) : elements_(elements), index_(index) {}
    VARIANT operator*() const { return elements_[index_]; }
    Iterator& operator++() {
      ++index_;
      return *this;
    }
    bool operator!=(const Iterator& other) const { return index_ != other.index_; }

   private:
    const SafeArrayElements& elements_;
    std::size_t index_;
  };
  Iterator begin() const { return {*this, 0}; }
  Iterator end() const { return {*this, count_}; }

 private:
  SAFEARRAY* array_;
  VARTYPE type_ = VT_EMPTY;
  std::size_t count_ = 0;
  const std::byte* data_ = nullptr;
};

// The type of the first element that has one, looking into nested arrays; VT_VARIANT when none has.
VARTYPE VariantArrayCommonType(SAFEARRAY* array);

// Throws ResultError(E_INVALIDARG) for an empty list.
SafeArray StringVectorToSafeArray(std::span<const std::u16string> texts);
SafeArray InterfaceVectorToSafeArray(std::span<IUnknown* const> objects);

// No bytes make an empty array.
Variant BytesToVariant(std::span<const std::uint8_t> bytes);
// An empty value has no bytes. Throws ResultError(E_INVALIDARG) for all but arrays of bytes.
std::vector<std::uint8_t> VariantToBytes(const VARIANT& value);
// Two upper-case digits a byte. Throws as VariantToBytes does, also for an empty value.
std::u16string ByteArrayToHexString(const VARIANT& value);

// VARCMP_LT, VARCMP_EQ, VARCMP_GT or VARCMP_NULL. Numbers are equal when their first 15 digits are;
// for QETimeValue the days of dates don't count. Lists are compared element by element, and a list
// is greater than any single value; an empty value is less than any other. Ranges are compared by their
// ends. Throws ResultError for values that can't be compared.
HRESULT CompareVariants(const VARIANT& left, const VARIANT& right, QEValueTypeEnum type, bool isCaseSensitive);
HRESULT CompareDates(DATE left, DATE right);

}  // namespace tv
