/*
 * Converts a VARIANT to another type. VariantChangeType resolves references, copies a value that
 * already has the wanted type and sends others to convert, which picks a helper by the target
 * type. Most helpers read the value through Number and throw a ResultError for what doesn't fit,
 * which resultOf turns into the returned HRESULT. The target is cleared only after the conversion
 * has succeeded, so it may be the source itself and keeps its value when the conversion fails.
 */
#include <tvplatform/datetime.h>
#include <tvplatform/dispatch.h>
#include <tvplatform/element.h>
#include <tvplatform/text.h>

#include <cmath>
#include <limits>

#include "ascii.h"
#include "date_text.h"
#include "number.h"
#include "result_of.h"

namespace tv {
namespace {

// Counts the value in units of 10 to the power of -decimals and checks the count against the
// limits of T: 300 overflows an 8-bit type without sign.
template <class T>
T toInteger(const VARIANT& value, int decimals = 0) {
  // True sets every bit of a type without sign, too.
  if (value.vt == VT_BOOL && decimals == 0) return static_cast<T>(value.boolVal ? -1 : 0);
  const int128 count = Number(value).count(decimals);
  if (count < std::numeric_limits<T>::min() || count > std::numeric_limits<T>::max())
    throw ResultError(DISP_E_OVERFLOW);
  return static_cast<T>(count);
}

float toFloat(const VARIANT& value) {
  const double number = Number(value).toDouble();
  // A finite 1e39 is beyond the range of float and is refused, while infinity and NaN pass through
  // as they are.
  if (std::isfinite(number) && std::abs(number) > std::numeric_limits<float>::max()) throw ResultError(DISP_E_OVERFLOW);
  return static_cast<float>(number);
}

VARIANT_BOOL toBool(const VARIANT& value) {
  if (value.vt == VT_BSTR) {
    const std::u16string_view text = trim(view(value.bstrVal));
    if (equalNoCase(text, u"True")) return VARIANT_TRUE;
    if (equalNoCase(text, u"False")) return VARIANT_FALSE;
  }
  // Text other than the two words is read as a number, too, so here the number decides: zero is
  // false and anything else true.
  return Number(value).toDouble() != 0 ? VARIANT_TRUE : VARIANT_FALSE;
}

DATE toDate(const VARIANT& value) {
  if (value.vt == VT_BSTR) return parseAscii(trim(view(value.bstrVal)), parseDate);
  const DATE date = Number(value).toDouble();
  SYSTEMTIME time;
  // Called only for its range check; the split time isn't used.
  if (!VariantTimeToSystemTime(date, &time)) throw ResultError(DISP_E_OVERFLOW);
  return date;
}

Bstr toBstr(const VARIANT& value) {
  if (value.vt == VT_EMPTY) return Bstr(u"");
  if (value.vt == VT_BOOL) return Bstr(value.boolVal ? u"True" : u"False");
  if (value.vt == VT_DATE) return asciiBstr(dateText(value.date));
  return Number(value).text();
}

// Gives a reference that the caller owns, or null for a null object. Reading punkVal also serves
// VT_DISPATCH, as both pointers share their place in the union and IDispatch derives from
// IUnknown.
template <class Interface>
Interface* toInterface(const VARIANT& value) {
  if (value.vt != VT_UNKNOWN && value.vt != VT_DISPATCH) throw ResultError(DISP_E_TYPEMISMATCH);
  ComPtr<Interface> object = query<Interface>(value.punkVal);
  if (value.punkVal && !object) throw ResultError(E_NOINTERFACE);
  return object.detach();
}

// The value must be no reference, and of another type.
Variant convert(const VARIANT& value, VARTYPE type) {
  Variant result;
  result.vt = type;
  switch (type) {
    case VT_I1:
      result.cVal = toInteger<std::int8_t>(value);
      break;
    case VT_I2:
      result.iVal = toInteger<std::int16_t>(value);
      break;
    case VT_I4:
    case VT_INT:
    case VT_ERROR:
      result.lVal = toInteger<std::int32_t>(value);
      break;
    case VT_I8:
      result.llVal = toInteger<std::int64_t>(value);
      break;
    case VT_UI1:
      result.bVal = toInteger<std::uint8_t>(value);
      break;
    case VT_UI2:
      result.uiVal = toInteger<std::uint16_t>(value);
      break;
    case VT_UI4:
    case VT_UINT:
      result.ulVal = toInteger<std::uint32_t>(value);
      break;
    case VT_UI8:
      result.ullVal = toInteger<std::uint64_t>(value);
      break;
    case VT_CY:
      // Currency counts ten-thousandths, so 12.5 is stored as 125000.
      result.cyVal.int64 = toInteger<std::int64_t>(value, 4);
      break;
    case VT_R4:
      result.fltVal = toFloat(value);
      break;
    case VT_R8:
      result.dblVal = Number(value).toDouble();
      break;
    case VT_BOOL:
      result.boolVal = toBool(value);
      break;
    case VT_DATE:
      result.date = toDate(value);
      break;
    case VT_DECIMAL:
      setDecimal(result, Number(value).toDecimal().record());
      break;
    case VT_BSTR:
      result.bstrVal = toBstr(value).detach();
      break;
    case VT_UNKNOWN:
      result.punkVal = toInterface<IUnknown>(value);
      break;
    case VT_DISPATCH:
      result.pdispVal = toInterface<IDispatch>(value);
      break;
    default:
      // Reached for targets such as VT_EMPTY, VT_NULL and arrays.
      throw ResultError(DISP_E_TYPEMISMATCH);
  }
  return result;
}

}  // namespace
}  // namespace tv

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, std::uint16_t, VARTYPE type) {
  if (!target || !source) return E_POINTER;
  return tv::resultOf([&] {
    const VARIANT value = tv::resolveReferences(*source);
    tv::Variant converted = value.vt == type ? tv::Variant(value) : tv::convert(value, type);
    tv::check(VariantClear(target));
    *target = converted.detach();
  });
}

HRESULT VarBstrFromDec(const DECIMAL* value, std::uint32_t, std::uint32_t, BSTR* text) {
  if (!value || !text) return E_POINTER;
  return tv::resultOf([&] { *text = tv::asciiBstr(tv::Decimal::from(*value).text()).detach(); });
}
