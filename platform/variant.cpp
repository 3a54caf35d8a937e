/*
 * Clears VARIANTs and copies them together with the string, array or object reference that they
 * own. A copy starts out bitwise, and ownContent then gives it a string or array of its own or one
 * more reference. VariantCopyInd also removes references, going through arrays of variants with
 * resolvedCopy. The copying functions finish the new value before they clear the target, so a
 * failed copy leaves the target as it was.
 */
#include <tvplatform/dispatch.h>
#include <tvplatform/element.h>

#include <utility>
#include <vector>

#include "result_of.h"

namespace {

// Gives the value that follows a bitwise copy what it must own itself.
HRESULT ownContent(VARIANT& copy) {
  // A reference owns nothing, so its pointer is shared as it is. This test must come first, since
  // a referenced array carries VT_ARRAY as well.
  if (copy.vt & VT_BYREF) return S_OK;
  if (copy.vt & VT_ARRAY) return copy.parray ? SafeArrayCopy(copy.parray, &copy.parray) : S_OK;
  switch (copy.vt) {
    case VT_BSTR:
      if (!copy.bstrVal) return S_OK;
      // SysStringLen counts characters past an embedded zero, which a copy up to the first zero
      // would lose.
      copy.bstrVal = SysAllocStringLen(copy.bstrVal, SysStringLen(copy.bstrVal));
      return copy.bstrVal ? S_OK : E_OUTOFMEMORY;
    case VT_UNKNOWN:
      if (copy.punkVal) copy.punkVal->AddRef();
      return S_OK;
    case VT_DISPATCH:
      if (copy.pdispVal) copy.pdispVal->AddRef();
      return S_OK;
    default:
      return S_OK;
  }
}

// An array that lies within more arrays than this holds itself.
constexpr int mostNestedArrays = 1000;

bool isArrayOfVariants(const VARIANT& value) {
  VARTYPE type = VT_EMPTY;
  return (value.vt & VT_ARRAY) && SUCCEEDED(SafeArrayGetVartype(value.parray, &type)) && type == VT_VARIANT;
}

// A copy in which no reference is left, at any depth.
tv::Variant resolvedCopy(const VARIANT& value, int level) {
  const VARIANT view = tv::resolveReferences(value);
  if (!isArrayOfVariants(view)) return view;
  // Levels start at 0, so arrays at levels 0 to 999 are copied and one at level 1000 ends the
  // recursion.
  if (level == mostNestedArrays) throw tv::ResultError(E_INVALIDARG);

  std::vector<SAFEARRAYBOUND> bounds;
  std::size_t count = 1;
  for (std::uint32_t dimension = 1; dimension <= SafeArrayGetDim(view.parray); ++dimension) {
    std::int32_t lower = 0;
    std::int32_t upper = 0;
    tv::check(SafeArrayGetLBound(view.parray, dimension, &lower));
    tv::check(SafeArrayGetUBound(view.parray, dimension, &upper));
    // Both bounds are inclusive: -2 to 3 gives 6 elements, and 0 to -1 gives none. The 64-bit sum
    // keeps wide bounds from overflowing.
    bounds.push_back({static_cast<std::uint32_t>(std::int64_t{upper} - lower + 1), lower});
    count *= bounds.back().cElements;
  }
  tv::SafeArray array(SafeArrayCreate(VT_VARIANT, SafeArrayGetDim(view.parray), bounds.data()));
  if (!array) throw std::bad_alloc();
  const tv::ArrayAccess<const VARIANT> elements(view.parray);
  const tv::ArrayAccess<VARIANT> copies(array.get());
  for (std::size_t i = 0; i < count; ++i) copies[i] = resolvedCopy(elements[i], level + 1).detach();
  return {std::move(array), view.vt};
}

}  // namespace

HRESULT VariantClear(VARIANT* value) {
  if (!value) return E_POINTER;
  if (value->vt == VT_BSTR) {  // as in most calls
    const BSTR text = value->bstrVal;
    *value = {};
    SysFreeString(text);
    return S_OK;
  }
  // Emptied first: a last reference may run code that looks at the value.
  const VARIANT old = std::exchange(*value, VARIANT{});
  if ((old.vt & VT_ARRAY) && !(old.vt & VT_BYREF)) {
    const HRESULT result = SafeArrayDestroy(old.parray);
    // SafeArrayDestroy refuses a locked array, for example; the caller then gets the value back
    // and still owns it.
    if (FAILED(result)) *value = old;
    return result;
  }
  switch (old.vt) {
    case VT_UNKNOWN:
      if (old.punkVal) old.punkVal->Release();
      break;
    case VT_DISPATCH:
      if (old.pdispVal) old.pdispVal->Release();
      break;
    default:
      break;
  }
  return S_OK;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source) {
  if (!target || !source) return E_POINTER;
  if (target == source) return S_OK;
  // A target that owns nothing can be overwritten without clearing it first.
  if (source->vt == VT_BSTR && source->bstrVal && !tv::ownsContent(target->vt)) {  // as in most calls
    const BSTR text = SysAllocStringLen(source->bstrVal, SysStringLen(source->bstrVal));
    if (!text) return E_OUTOFMEMORY;
    *target = {};
    target->vt = VT_BSTR;
    target->bstrVal = text;
    return S_OK;
  }
  // Copied before the target is cleared, which may own the source.
  VARIANT copy = *source;
  if (const HRESULT result = ownContent(copy); FAILED(result)) return result;
  if (tv::ownsContent(target->vt)) {
    if (const HRESULT result = VariantClear(target); FAILED(result)) {
      // The target kept its old value, so the new copy has no other owner and is released here.
      VariantClear(&copy);
      return result;
    }
  }
  *target = copy;
  return S_OK;
}

HRESULT VariantCopyInd(VARIANT* target, const VARIANT* source) {
  if (!target || !source) return E_POINTER;
  return tv::resultOf([&] {
    const VARIANT view = tv::resolveReferences(*source);
    if (!isArrayOfVariants(view)) return tv::check(VariantCopy(target, &view));
    tv::Variant copy = resolvedCopy(view, 0);
    tv::check(VariantClear(target));
    *target = copy.detach();
  });
}
