/*
 * Handles the content of VARIANTs and array elements as bytes whose number follows from the type.
 * elementSize gives that number, viewElement wraps such bytes in a VARIANT, and resolveReferences
 * uses both to turn a reference into a plain value. The VARIANTs returned share strings and
 * objects with their source and hold no reference of their own.
 */
#include <tvplatform/element.h>
#include <tvplatform/values.h>

namespace tv {

std::size_t elementSize(VARTYPE type) {
  if (type & VT_ARRAY) return sizeof(SAFEARRAY*);
  switch (type) {
    case VT_I1:
    case VT_UI1:
      return 1;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      return 2;
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_ERROR:
    case VT_R4:
      return 4;
    case VT_I8:
    case VT_UI8:
    case VT_R8:
    case VT_CY:
    case VT_DATE:
      return 8;
    case VT_BSTR:
    case VT_DISPATCH:
    case VT_UNKNOWN:
      return sizeof(void*);
    case VT_DECIMAL:
      return sizeof(DECIMAL);
    case VT_VARIANT:
      return sizeof(VARIANT);
    default:
      return 0;
  }
}

VARIANT viewElement(VARTYPE type, const void* element) {
  VARIANT view{};
  // A DECIMAL covers the whole VARIANT including vt, which is why vt is written after the copy.
  void* content = type == VT_DECIMAL ? static_cast<void*>(&view) : &view.llVal;
  std::memcpy(content, element, elementSize(type));
  view.vt = type;
  return view;
}

VARIANT resolveReferences(const VARIANT& value) {
  const VARIANT* current = &value;
  for (int references = 0; (current->vt & ~VT_BYREF) == VT_VARIANT; ++references) {
    // The engine's own form of a reference, a plain VT_VARIANT, may lead to nothing.
    if (!current->pvarVal && current->vt == VT_VARIANT) return VARIANT{};
    // The limit ends a chain of Variants that leads back to itself.
    if (!current->pvarVal || references == mostReferences) throw ResultError(E_INVALIDARG);
    current = current->pvarVal;
  }
  if (!(current->vt & VT_BYREF)) return *current;

  const VARTYPE type = current->vt & ~VT_BYREF;
  if (!current->byref || elementSize(type) == 0) throw ResultError(E_INVALIDARG);
  return viewElement(type, current->byref);
}

}  // namespace tv
