#pragma once

#include <tvplatform/unknown.h>
#include <tvplatform/variant.h>

#include <cstdint>

// Calls by name, for scripts and other hosts that know no headers.

inline constexpr std::int32_t DISPID_VALUE = 0;
inline constexpr std::int32_t DISPID_UNKNOWN = -1;
inline constexpr std::int32_t DISPID_PROPERTYPUT = -3;
inline constexpr std::int32_t DISPID_NEWENUM = -4;

inline constexpr std::uint16_t DISPATCH_METHOD = 1;
inline constexpr std::uint16_t DISPATCH_PROPERTYGET = 2;
inline constexpr std::uint16_t DISPATCH_PROPERTYPUT = 4;
inline constexpr std::uint16_t DISPATCH_PROPERTYPUTREF = 8;

// Arguments stand in reverse order: the last one first.
struct DISPPARAMS {
  VARIANT* rgvarg;
  std::int32_t* rgdispidNamedArgs;
  std::uint32_t cArgs;
  std::uint32_t cNamedArgs;
};

namespace tv {

// The members of an interface that can be called by name, listed in it after its methods:
//
//   using Members = tv::Members<&IShelf::get__NewEnum, &IShelf::get_Item, &IShelf::get_Count,
//                               &IShelf::get_Label, &IShelf::put_Label, 10, &IShelf::Sort>;
//
// Names are those of the functions: get_Label and put_Label are the property Label, others are
// methods. Ids count from 1 in the order of the list; _NewEnum has -4 and Item 0, and the two
// functions of a property share one. A number gives the next member its id; counting goes on from
// it unless it is 0 or negative. optional(n) says that callers may leave out the last n arguments
// of the next member, its result apart. The members of Parent belong to the interface too.
template <auto... Items>
struct Members {};

struct Optional {
  std::uint32_t count;
};
consteval Optional optional(std::uint32_t count) { return {count}; }

}  // namespace tv

struct ITypeInfo;
struct EXCEPINFO;

struct IDispatch : IUnknown {
  static constexpr GUID iid = tv::guid("00020400-0000-0000-C000-000000000046");
  using Members = tv::Members<>;

  virtual HRESULT GetTypeInfoCount(std::uint32_t* count) = 0;
  virtual HRESULT GetTypeInfo(std::uint32_t index, std::uint32_t locale, ITypeInfo** info) = 0;
  virtual HRESULT GetIDsOfNames(const GUID& reserved, const char16_t* const* names, std::uint32_t count,
                                std::uint32_t locale, std::int32_t* ids) = 0;
  virtual HRESULT Invoke(std::int32_t member, const GUID& reserved, std::uint32_t locale, std::uint16_t kind,
                         DISPPARAMS* arguments, VARIANT* result, EXCEPINFO* exception, std::uint32_t* badArgument) = 0;
};
