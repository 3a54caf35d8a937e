#include <tvplatform/dispatch.h>
#include <tvplatform/element.h>

#include <utility>

#include "result_of.h"

namespace {

// Gives the value that follows a bitwise copy what it must own itself.
HRESULT ownContent(VARIANT& copy) {
  if (copy.vt & VT_BYREF) return S_OK;
  if (copy.vt & VT_ARRAY) return copy.parray ? SafeArrayCopy(copy.parray, &copy.parray) : S_OK;
  switch (copy.vt) {
    case VT_BSTR:
      if (!copy.bstrVal) return S_OK;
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
    tv::check(VariantCopy(target, &view));
  });
}
