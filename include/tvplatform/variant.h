#pragma once

#include <tvplatform/result.h>

#include <cstdint>
#include <cstring>

struct IUnknown;
struct IDispatch;

// Text that crosses the surface of an object: UTF-16 with its length in front and a terminator
// behind. A null BSTR is an empty text.
using BSTR = char16_t*;

using VARTYPE = std::uint16_t;
inline constexpr VARTYPE VT_EMPTY = 0;
inline constexpr VARTYPE VT_NULL = 1;
inline constexpr VARTYPE VT_I2 = 2;
inline constexpr VARTYPE VT_I4 = 3;
inline constexpr VARTYPE VT_R4 = 4;
inline constexpr VARTYPE VT_R8 = 5;
inline constexpr VARTYPE VT_CY = 6;
inline constexpr VARTYPE VT_DATE = 7;
inline constexpr VARTYPE VT_BSTR = 8;
inline constexpr VARTYPE VT_DISPATCH = 9;
inline constexpr VARTYPE VT_ERROR = 10;
inline constexpr VARTYPE VT_BOOL = 11;
inline constexpr VARTYPE VT_VARIANT = 12;
inline constexpr VARTYPE VT_UNKNOWN = 13;
inline constexpr VARTYPE VT_DECIMAL = 14;
inline constexpr VARTYPE VT_I1 = 16;
inline constexpr VARTYPE VT_UI1 = 17;
inline constexpr VARTYPE VT_UI2 = 18;
inline constexpr VARTYPE VT_UI4 = 19;
inline constexpr VARTYPE VT_I8 = 20;
inline constexpr VARTYPE VT_UI8 = 21;
inline constexpr VARTYPE VT_INT = 22;
inline constexpr VARTYPE VT_UINT = 23;
inline constexpr VARTYPE VT_VOID = 24;
inline constexpr VARTYPE VT_RECORD = 36;
inline constexpr VARTYPE VT_VECTOR = 0x1000;
inline constexpr VARTYPE VT_ARRAY = 0x2000;
inline constexpr VARTYPE VT_BYREF = 0x4000;

using VARIANT_BOOL = std::int16_t;
inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;

// Days since 30 December 1899. The time of day is the fraction, positive on both sides of zero:
// -1.25 is 06:00 on 29 December 1899.
using DATE = double;

// A count of ten-thousandths.
struct CY {
  std::int64_t int64;
};

// A 96-bit magnitude, a power of ten to divide it by (0 to 28) and a sign.
struct DECIMAL {
  std::uint16_t wReserved;  // the type word when the decimal stands in a VARIANT
  std::uint8_t scale;
  std::uint8_t sign;  // 0x80 for a negative value
  std::uint32_t Hi32;
  std::uint64_t Lo64;
};
static_assert(sizeof(DECIMAL) == 16);

struct SAFEARRAYBOUND {
  std::uint32_t cElements;
  std::int32_t lLbound;
};

// An array that knows its element type. Made and freed only by the SafeArray functions; an array
// owns its texts, VARIANTs and references.
struct SAFEARRAY;

// A typed value of 24 bytes: `vt` says which member holds it. A DECIMAL overlays `vt`: read and write it
// with tv::getDecimal and tv::setDecimal.
struct VARIANT {
  VARTYPE vt;
  std::uint16_t wReserved1;
  std::uint16_t wReserved2;
  std::uint16_t wReserved3;
  union {
    std::int64_t llVal;
    std::int32_t lVal;
    std::int16_t iVal;
    std::int8_t cVal;
    std::uint64_t ullVal;
    std::uint32_t ulVal;
    std::uint16_t uiVal;
    std::uint8_t bVal;
    std::int32_t intVal;
    std::uint32_t uintVal;
    float fltVal;
    double dblVal;
    VARIANT_BOOL boolVal;
    HRESULT scode;
    CY cyVal;
    DATE date;
    BSTR bstrVal;
    IUnknown* punkVal;
    IDispatch* pdispVal;
    SAFEARRAY* parray;
    VARIANT* pvarVal;
    void* byref;
    struct {
      void* first;
      void* second;
    } record;
  };
};
static_assert(sizeof(VARIANT) == 24);

namespace tv {

inline DECIMAL getDecimal(const VARIANT& value) {
  DECIMAL decimal;
  std::memcpy(&decimal, &value, sizeof decimal);
  decimal.wReserved = 0;
  return decimal;
}

inline void setDecimal(VARIANT& value, const DECIMAL& decimal) {
  std::memcpy(&value, &decimal, sizeof decimal);
  value.vt = VT_DECIMAL;
}

}  // namespace tv

namespace tv {

// Whether a VARIANT of this type has something to free.
constexpr bool ownsContent(VARTYPE type) {
  if (type & VT_BYREF) return false;
  return (type & VT_ARRAY) || type == VT_BSTR || type == VT_UNKNOWN || type == VT_DISPATCH;
}

}  // namespace tv

// Texts. Allocation gives null when memory runs out; every function takes null.
TVPLATFORM_API BSTR SysAllocString(const char16_t* text);
TVPLATFORM_API BSTR SysAllocStringLen(const char16_t* text, std::uint32_t length);  // null text: zeros
// Gives the text this length; the caller then writes all its characters. Allocates only when the text has no room;
// false when memory runs out.
TVPLATFORM_API bool SysResizeString(BSTR* text, std::uint32_t length);
TVPLATFORM_API void SysFreeString(BSTR text);
// The length stands right in front of the characters.
inline std::uint32_t SysStringLen(const char16_t* text) {
  return text ? reinterpret_cast<const std::uint32_t*>(text)[-1] : 0;
}

// Values. VariantCopyInd also resolves references, so that the copy owns what it shows.
inline void VariantInit(VARIANT* value) { *value = VARIANT{}; }
TVPLATFORM_API HRESULT VariantClear(VARIANT* value);
TVPLATFORM_API HRESULT VariantCopy(VARIANT* target, const VARIANT* source);
TVPLATFORM_API HRESULT VariantCopyInd(VARIANT* target, const VARIANT* source);

// Converts a scalar, in place when both pointers are the same. Texts are read and written in one
// fixed locale: decimal point, no thousands separators, dates as YYYY-MM-DD HH:MM:SS. Fractions
// round half to even. Fails with DISP_E_OVERFLOW or DISP_E_TYPEMISMATCH and leaves the target as
// it was.
TVPLATFORM_API HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, std::uint16_t flags, VARTYPE type);

inline constexpr HRESULT VARCMP_LT = 0;
inline constexpr HRESULT VARCMP_EQ = 1;
inline constexpr HRESULT VARCMP_GT = 2;
inline constexpr HRESULT VARCMP_NULL = 3;
inline constexpr std::uint32_t NORM_IGNORECASE = 1;
TVPLATFORM_API HRESULT VarCmp(const VARIANT* left, const VARIANT* right, std::uint32_t locale, std::uint32_t flags);

TVPLATFORM_API HRESULT VarBstrFromDec(const DECIMAL* value, std::uint32_t locale, std::uint32_t flags, BSTR* text);

// Arrays.
TVPLATFORM_API SAFEARRAY* SafeArrayCreate(VARTYPE type, std::uint32_t dimensions, const SAFEARRAYBOUND* bounds);
TVPLATFORM_API SAFEARRAY* SafeArrayCreateVector(VARTYPE type, std::int32_t lowerBound, std::uint32_t count);
TVPLATFORM_API HRESULT SafeArrayDestroy(SAFEARRAY* array);
TVPLATFORM_API HRESULT SafeArrayCopy(const SAFEARRAY* source, SAFEARRAY** copy);
TVPLATFORM_API std::uint32_t SafeArrayGetDim(const SAFEARRAY* array);
TVPLATFORM_API HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type);
TVPLATFORM_API HRESULT SafeArrayGetLBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound);
TVPLATFORM_API HRESULT SafeArrayGetUBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound);
// Locks the array against being destroyed and gives its first element; null for an empty array.
TVPLATFORM_API HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);
TVPLATFORM_API HRESULT SafeArrayUnaccessData(SAFEARRAY* array);
