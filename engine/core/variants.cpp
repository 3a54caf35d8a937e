/*
 * Reads, compares and builds VARIANTs and SAFEARRAYs. Reading goes through follow and viewValue,
 * which strip references and give a view that borrows its contents, so a view must not be cleared
 * or outlive its source. CompareVariants tries compareAtOnce first and then tells lists, pairs of
 * ranges and single values apart. Lists call it again for their elements, while the ends of ranges
 * go straight to compareScalars. Results are VARCMP codes, and a failed comparison is thrown.
 */
#include "core/variants.h"

#include <tvplatform/unknown.h>

#include <algorithm>
#include <cmath>
#include <compare>
#include <optional>

#include "core/cqe_range_value.h"
#include "core/errors.h"
#include "core/messages.h"
#include "core/numbers.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

constexpr std::uint32_t systemLocale = 0x800;

// Goes from VARIANT to VARIANT until one holds a value. A null reference, or a chain longer than
// mostReferences, such as a VARIANT that refers to itself, ends at a constant empty value, so
// callers need no check for null.
const VARIANT& follow(const VARIANT& value) {
  static constexpr VARIANT nothing{};
  const VARIANT* target = &value;
  // Hosts write a reference to another VARIANT with either type.
  const auto isReference = [&] { return (target->vt & ~VT_BYREF) == VT_VARIANT; };
  for (int references = 0; target && isReference(); ++references)
    target = references < mostReferences ? target->pvarVal : nullptr;
  return target ? *target : nothing;
}

// The value without its references, as a VARIANT that owns nothing.
VARIANT viewValue(const VARIANT& value) {
  const VARIANT& target = follow(value);
  if (!(target.vt & VT_BYREF)) return target;
  const VARTYPE type = target.vt & ~VT_BYREF;
  // A null reference reads as empty. Otherwise the value is read from where the reference points,
  // and text, arrays and objects still belong to their owner.
  return target.byref && type != VT_VARIANT ? viewElement(type, target.byref) : VARIANT{};
}

Variant convert(const VARIANT& value, VARTYPE type) {
  Variant result;
  // Converts the view, so the source stays unchanged and its references are already resolved.
  const VARIANT source = viewValue(value);
  VariantChangeType(&result, &source, 0, type);
  return result;
}

// Lists of 64-bit integers are refused like those whose elements have no known size.
bool isElementType(VARTYPE type) { return elementSize(type) != 0 && type != VT_I8 && type != VT_UI8; }

// In the form that comparison wants. Only numbers change, so the result owns nothing, too.
VARIANT normalize(const VARIANT& value) {
  VARIANT result = viewValue(value);
  const auto setInt32 = [&](std::int32_t number) {
    result.vt = VT_I4;
    result.lVal = number;
  };
  switch (result.vt) {
    case VT_I1:
      result.vt = VT_I2;
      result.iVal = result.cVal;
      break;
    case VT_UI2:
      setInt32(result.uiVal);
      break;
    case VT_INT:
      setInt32(result.intVal);
      break;
    case VT_UI4:
    case VT_UINT:
      // Up to 2147483647 the same bits are a valid signed number. 3000000000 would turn negative,
      // so it becomes a decimal.
      if (result.ulVal <= INT32_MAX) setInt32(result.lVal);
      else setDecimal(result, DECIMAL{.wReserved = 0, .scale = 0, .sign = 0, .Hi32 = 0, .Lo64 = result.ulVal});
      break;
    case VT_R8:
    case VT_DATE:
      // Makes sums that differ in their last bits equal: 0.1 + 0.2 and 0.3 both become 0.3.
      result.dblVal = RoundDoubleToFifteenDigits(result.dblVal);
      break;
    default:
      break;
  }
  return result;
}

HRESULT toComparison(std::weak_ordering order) { return order < 0 ? VARCMP_LT : order > 0 ? VARCMP_GT : VARCMP_EQ; }

HRESULT compareScalars(const VARIANT& a, const VARIANT& b, QEValueTypeEnum type, bool isCaseSensitive) {
  // One object is equal to itself, whatever it is, and needs no comparison of values.
  if (VariantIsInterface(a) && isSameObject(VariantGetInterface(a), VariantGetInterface(b))) return VARCMP_EQ;
  const VARIANT left = normalize(a);
  const VARIANT right = normalize(b);
  const bool hasNull = left.vt == VT_NULL || right.vt == VT_NULL;
  // Empty sorts before anything but null, and two empty values are equal. Null is left to VarCmp,
  // which answers VARCMP_NULL; that is no failure, so callers can get it as a fourth result.
  if (!hasNull && (left.vt == VT_EMPTY || right.vt == VT_EMPTY))
    return toComparison((left.vt != VT_EMPTY) <=> (right.vt != VT_EMPTY));
  if (left.vt == VT_DATE && right.vt == VT_DATE) {
    // Times are compared without their days, so 08:00 on one day equals 08:00 on another.
    if (type != QETimeValue) return CompareDates(left.date, right.date);
    return toComparison(VariantDateToDbDate(left.date).time <=> VariantDateToDbDate(right.date).time);
  }
  const HRESULT result = VarCmp(&left, &right, systemLocale, isCaseSensitive ? 0 : NORM_IGNORECASE);
  if (FAILED(result)) throw ResultError(result);
  return result;
}

// Most numbers are told apart without rounding them, which takes far longer. Nothing for the others.
std::optional<HRESULT> compareAtOnce(const VARIANT& left, const VARIANT& right, QEValueTypeEnum type) {
  // Looks at the raw types, so a reference doesn't match below and takes the long way, where it is
  // followed.
  if (left.vt != right.vt) return std::nullopt;
  if (left.vt == VT_I4) return toComparison(left.lVal <=> right.lVal);
  // Times need their day removed, and dates before day 0 need the special order of CompareDates.
  if (left.vt == VT_DATE && (type == QETimeValue || left.date < 0 || right.date < 0)) return std::nullopt;
  if (left.vt != VT_R8 && left.vt != VT_DATE) return std::nullopt;
  const double a = left.dblVal;
  const double b = right.dblVal;
  if (a == b) return VARCMP_EQ;
  // Rounding to 15 digits moves a number by far less than this margin, so it can't change the
  // order of numbers further apart. 1 and 1.001 are decided here; 0.3 and 0.1 + 0.2 are too close
  // and get rounded first.
  if (std::abs(a - b) > 1e-13 * std::max(std::abs(a), std::abs(b))) return a < b ? VARCMP_LT : VARCMP_GT;
  return std::nullopt;
}

HRESULT compareRanges(IQERangeValue* left, IQERangeValue* right, QEValueTypeEnum type, bool isCaseSensitive) {
  // The starts decide before the ends. Where the values are equal, an exclusive end sorts before
  // an inclusive one.
  for (const auto endpoint : {startOf, endOf}) {
    const RangeEnd a = endpoint(left);
    const RangeEnd b = endpoint(right);
    // Not as ranges of their own, which could lead back here.
    const HRESULT result = compareScalars(a.value, b.value, type, isCaseSensitive);
    if (result != VARCMP_EQ) return result;
    if (a.isInclusive != b.isInclusive) return toComparison(a.isInclusive <=> b.isInclusive);
  }
  return VARCMP_EQ;
}

HRESULT compareArrays(SAFEARRAY* a, SAFEARRAY* b, QEValueTypeEnum type, bool isCaseSensitive) {
  if (a == b) return VARCMP_EQ;
  if (!a || !b) return a ? VARCMP_GT : VARCMP_LT;
  const SafeArrayElements left(a);
  const SafeArrayElements right(b);
  // The first elements that differ decide, as with words in a dictionary. If one list begins with
  // the whole of the other, the shorter sorts first: {1, 2} comes before {1, 2, 3}, but {2} after
  // both.
  for (std::size_t i = 0; i < std::min(left.size(), right.size()); ++i) {
    const HRESULT result = CompareVariants(left[i], right[i], type, isCaseSensitive);
    if (result != VARCMP_EQ) return result;
  }
  return toComparison(left.size() <=> right.size());
}

}  // namespace

// Drops the reference from the type, so a VT_I4 passed by reference reports VT_I4.
VARTYPE VariantGetType(const VARIANT& value) { return follow(value).vt & ~VT_BYREF; }

bool VariantIsInteger(const VARIANT& value) {
  constexpr VARTYPE types[] = {VT_I1, VT_UI1, VT_I2, VT_UI2, VT_I4, VT_UI4, VT_I8, VT_UI8, VT_INT, VT_UINT};
  return std::ranges::find(types, VariantGetType(value)) != std::end(types);
}

std::u16string_view VariantGetString(const VARIANT& value) {
  const VARIANT held = viewValue(value);
  return held.vt == VT_BSTR ? view(held.bstrVal) : std::u16string_view();
}

IUnknown* VariantGetInterface(const VARIANT& value) {
  return VariantIsInterface(value) ? viewValue(value).punkVal : nullptr;
}

SAFEARRAY* VariantGetArray(const VARIANT& value) { return VariantIsArray(value) ? viewValue(value).parray : nullptr; }

std::int32_t VariantGetInt32(const VARIANT& value) { return convert(value, VT_I4).lVal; }
std::uint32_t VariantGetUInt32(const VARIANT& value) { return convert(value, VT_UI4).ulVal; }
double VariantGetDouble(const VARIANT& value) { return convert(value, VT_R8).dblVal; }
DATE VariantGetDate(const VARIANT& value) { return convert(value, VT_DATE).date; }

std::u16string VariantToString(const VARIANT& value) {
  Variant text;
  VariantChangeType(&text, &value, 0, VT_BSTR);
  return std::u16string(VariantGetString(text));
}

std::int32_t SafeArrayGetElementCount(const SAFEARRAY* array) {
  std::int32_t lower = 0;
  std::int32_t upper = 0;
  if (SafeArrayGetDim(array) != 1 || FAILED(SafeArrayGetLBound(array, 1, &lower)) ||
      FAILED(SafeArrayGetUBound(array, 1, &upper)))
    return -1;
  // Both bounds are inclusive, so 0 and -1 mean no elements. Counted in 64 bits, as the full range
  // of bounds would overflow 32; a count that doesn't fit the result gives -1, like an array that
  // isn't one-dimensional.
  const std::int64_t count = std::int64_t{upper} - lower + 1;
  return count <= INT32_MAX ? static_cast<std::int32_t>(count) : -1;
}

SafeArrayElements::SafeArrayElements(SAFEARRAY* array) : array_(array) {
  // No array is an empty list, not an error.
  if (!array) return;
  const std::int32_t count = SafeArrayGetElementCount(array);
  // The array knows its elements; what the VARIANT around it says may be wrong.
  if (count < 0 || FAILED(SafeArrayGetVartype(array, &type_)) || !isElementType(type_))
    throw QEException(E_UNEXPECTED, message::unreadableList);
  void* data = nullptr;
  // Access is taken last, so a constructor that throws leaves nothing to undo. The destructor ends
  // it.
  if (const HRESULT result = SafeArrayAccessData(array, &data); FAILED(result)) throw ResultError(result);
  data_ = static_cast<const std::byte*>(data);
  count_ = static_cast<std::size_t>(count);
}

SafeArrayElements::~SafeArrayElements() {
  if (array_) SafeArrayUnaccessData(array_);
}

// The result points into the array and holds no copy, so it is good for as long as this object and
// the array live. The index must be below the count.
VARIANT SafeArrayElements::operator[](std::size_t index) const {
  const std::byte* element = data_ + index * elementSize(type_);
  return type_ == VT_VARIANT ? *reinterpret_cast<const VARIANT*>(element) : viewElement(type_, element);
}

// The first element with a definite type decides, and later ones aren't looked at. Empty and null
// elements are passed over, and lists of VARIANTs are searched in turn. VT_VARIANT means that no
// element told.
VARTYPE VariantArrayCommonType(SAFEARRAY* array) {
  for (const VARIANT element : SafeArrayElements(array)) {
    VARTYPE type = VariantGetArrayElementType(element);
    if (VariantIsArray(element) && (type == VT_VARIANT || type == VT_EMPTY))
      type = VariantArrayCommonType(VariantGetArray(element));
    if (type != VT_VARIANT && type != VT_EMPTY && type != VT_NULL) return type;
  }
  return VT_VARIANT;
}

SafeArray StringVectorToSafeArray(std::span<const std::u16string> texts) {
  if (texts.empty()) throw ResultError(E_INVALIDARG);
  SafeArray array(VT_BSTR, texts.size());
  const ArrayAccess<BSTR> elements(array.get());
  // Detached, because the array owns its elements and frees them when it is destroyed.
  for (std::size_t i = 0; i < texts.size(); ++i) elements[i] = Bstr(texts[i]).detach();
  return array;
}

SafeArray InterfaceVectorToSafeArray(std::span<IUnknown* const> objects) {
  if (objects.empty()) throw ResultError(E_INVALIDARG);
  SafeArray array(VT_UNKNOWN, objects.size());
  const ArrayAccess<IUnknown*> elements(array.get());
  // The array releases its objects when it is destroyed, so it is given a reference of its own to
  // each.
  for (std::size_t i = 0; i < objects.size(); ++i) elements[i] = ComPtr(objects[i]).detach();
  return array;
}

Variant BytesToVariant(std::span<const std::uint8_t> bytes) {
  SafeArray array(VT_UI1, bytes.size());
  // The access is a temporary that ends with this statement, before the array is moved into the
  // VARIANT.
  std::ranges::copy(bytes, ArrayAccess<std::uint8_t>(array.get()).data());
  return Variant(std::move(array), VT_UI1);
}

std::vector<std::uint8_t> VariantToBytes(const VARIANT& value) {
  const VARTYPE type = VariantGetType(value);
  if (type == VT_EMPTY || type == VT_NULL) return {};
  if (!VariantIsByteArray(value)) throw ResultError(E_INVALIDARG);
  SAFEARRAY* array = VariantGetArray(value);
  const std::int32_t count = SafeArrayGetElementCount(array);
  // Also covers -1, so an array that can't be counted gives no bytes.
  if (count < 1) return {};
  const ArrayAccess<const std::uint8_t> bytes(array);
  return {bytes.data(), bytes.data() + count};
}

std::u16string ByteArrayToHexString(const VARIANT& value) {
  constexpr char16_t digits[] = u"0123456789ABCDEF";
  if (!VariantIsByteArray(value)) throw ResultError(E_INVALIDARG);
  std::u16string text;
  for (const std::uint8_t byte : VariantToBytes(value)) {
    // The high half of the byte comes first: 0x3F gives 3F, and 10 gives 0A.
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

HRESULT CompareVariants(const VARIANT& left, const VARIANT& right, QEValueTypeEnum type, bool isCaseSensitive) {
  if (const auto result = compareAtOnce(left, right, type)) return *result;
  const bool isLeftArray = VariantIsArray(left);
  const bool isRightArray = VariantIsArray(right);
  if (isLeftArray && isRightArray)
    return compareArrays(VariantGetArray(left), VariantGetArray(right), type, isCaseSensitive);
  // A list sorts after whatever isn't one, even if it is empty.
  if (isLeftArray || isRightArray) return isLeftArray ? VARCMP_GT : VARCMP_LT;
  if (VariantIsInterface(left) && VariantIsInterface(right)) {
    const auto leftRange = query<IQERangeValue>(VariantGetInterface(left));
    const auto rightRange = query<IQERangeValue>(VariantGetInterface(right));
    if (leftRange && rightRange) return compareRanges(leftRange.get(), rightRange.get(), type, isCaseSensitive);
  }
  return compareScalars(left, right, type, isCaseSensitive);
}

// Day -1 is 29 December 1899, with -1.25 at 06:00 and -1.75 at 18:00. Both have the ceiling -1, so
// they are swapped, and 06:00 comes out as the earlier. On different days the plain order is
// right.
HRESULT CompareDates(DATE left, DATE right) {
  // Before 30 December 1899 the fraction still counts forwards within its day.
  if (left < 0 && right < 0 && std::ceil(left) == std::ceil(right)) std::swap(left, right);
  return left < right ? VARCMP_LT : left > right ? VARCMP_GT : VARCMP_EQ;
}

}  // namespace tv
