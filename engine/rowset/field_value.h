#pragma once

#include <tvplatform/values.h>
#include <tvqe/fields.h>

namespace tv {

// What a field's values are read as: its data type, but for averages of whole numbers, which have a fraction.
QEValueTypeEnum typeOfValues(IQEField& field);

// Whether the next function would leave the value as it is.
bool HasFieldType(const VARIANT& value, VARTYPE type);

// Turns a source's value into what hosts get for a field whose values are of the type. Texts lose the blanks at their
// end. A value that can't be converted stays as it is.
void ConvertToFieldType(Variant& value, VARTYPE type);

}  // namespace tv
