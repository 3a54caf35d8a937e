/*
 * Gives calls one way to report how they went: a signed 32-bit number whose sign parts failure
 * from success. The failure codes are written in hexadecimal with the top bit set, so a
 * compile-time helper turns them into negative numbers, and the two tests need only look at the
 * sign. Everything here is a constant or is worked out from its argument alone, with no state
 * behind it.
 */
#pragma once

#include <cstdint>

// Keeps a symbol reachable from other modules even when the library is built with hidden
// visibility.
#define TVPLATFORM_API __attribute__((visibility("default")))

// The result of every call across an object's surface: negative for a failure.
using HRESULT = std::int32_t;

// S_FALSE (1) passes too, so code that must tell it from S_OK has to compare with S_OK itself.
constexpr bool SUCCEEDED(HRESULT result) { return result >= 0; }
constexpr bool FAILED(HRESULT result) { return result < 0; }

namespace tv {
// 0x80004005 is 2147500037, too large for a signed 32-bit number; the cast wraps it to
// -2147467259, which FAILED recognizes. A code without its top bit would come out as a success.
consteval HRESULT failureCode(std::uint32_t code) { return static_cast<HRESULT>(code); }
}  // namespace tv

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;

inline constexpr HRESULT E_NOTIMPL = tv::failureCode(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = tv::failureCode(0x80004002);
inline constexpr HRESULT E_POINTER = tv::failureCode(0x80004003);
inline constexpr HRESULT E_ABORT = tv::failureCode(0x80004004);
inline constexpr HRESULT E_FAIL = tv::failureCode(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = tv::failureCode(0x8000FFFF);
inline constexpr HRESULT E_OUTOFMEMORY = tv::failureCode(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = tv::failureCode(0x80070057);

inline constexpr HRESULT DISP_E_MEMBERNOTFOUND = tv::failureCode(0x80020003);
inline constexpr HRESULT DISP_E_PARAMNOTFOUND = tv::failureCode(0x80020004);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = tv::failureCode(0x80020005);
inline constexpr HRESULT DISP_E_UNKNOWNNAME = tv::failureCode(0x80020006);
inline constexpr HRESULT DISP_E_NONAMEDARGS = tv::failureCode(0x80020007);
inline constexpr HRESULT DISP_E_BADVARTYPE = tv::failureCode(0x80020008);
inline constexpr HRESULT DISP_E_EXCEPTION = tv::failureCode(0x80020009);
inline constexpr HRESULT DISP_E_OVERFLOW = tv::failureCode(0x8002000A);
inline constexpr HRESULT DISP_E_BADINDEX = tv::failureCode(0x8002000B);
inline constexpr HRESULT DISP_E_ARRAYISLOCKED = tv::failureCode(0x8002000D);
inline constexpr HRESULT DISP_E_BADPARAMCOUNT = tv::failureCode(0x8002000E);

inline constexpr HRESULT CLASS_E_NOAGGREGATION = tv::failureCode(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = tv::failureCode(0x80040111);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = tv::failureCode(0x80040154);
inline constexpr HRESULT CO_E_CLASSSTRING = tv::failureCode(0x800401F3);
inline constexpr HRESULT CO_E_DLLNOTFOUND = tv::failureCode(0x800401F8);

inline constexpr HRESULT CONNECT_E_NOCONNECTION = tv::failureCode(0x80040200);
inline constexpr HRESULT CONNECT_E_ADVISELIMIT = tv::failureCode(0x80040201);
inline constexpr HRESULT CONNECT_E_CANNOTCONNECT = tv::failureCode(0x80040202);
