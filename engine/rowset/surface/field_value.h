#pragma once

#include <tvplatform/values.h>
#include <tvqe/fields.h>

#include "core/variants.h"

namespace tv {

// What a field's values are read as: its data type, but for averages of whole numbers, which have a fraction.
QEValueTypeEnum typeOfValues(IQEField& field);

// Whether ConvertToFieldType would leave the value as it is.
inline bool HasFieldType(const VARIANT& value, VARTYPE type) {
  if (value.vt != type) return VariantIsNull(value) || type == VT_EMPTY || (value.vt == VT_DECIMAL && type == VT_DATE);
  if (type != VT_BSTR) return true;
  const std::u16string_view text = view(value.bstrVal);
  const char16_t last = text.empty() ? u'.' : text.back();
  return last != u' ' && (last < u'\t' || last > u'\r');  // no blank that trimRight() takes away
}

// Turns a source's value into what hosts get for a field whose values are of the type. Texts lose the blanks at their
// end. A value that can't be converted stays as it is, and so does a number with a fraction in a field of whole ones.
void ConvertToFieldType(Variant& value, VARTYPE type);

}  // namespace tv
