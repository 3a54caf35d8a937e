#pragma once

#include <tvplatform/unknown.h>
#include <tvplatform/values.h>

#include <vector>

struct IEnumVARIANT : IUnknown {
  static constexpr GUID iid = tv::guid("00020404-0000-0000-C000-000000000046");
  // S_FALSE when fewer than asked for were left.
  virtual HRESULT Next(std::uint32_t count, VARIANT* values, std::uint32_t* fetched) = 0;
  virtual HRESULT Skip(std::uint32_t count) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumVARIANT** copy) = 0;
};

namespace tv {
// An enumerator over these values, which it keeps.
TVPLATFORM_API ComPtr<IEnumVARIANT> enumerate(std::vector<Variant> values);
}  // namespace tv
