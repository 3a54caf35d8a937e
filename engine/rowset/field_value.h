#pragma once

#include <tvplatform/values.h>

namespace tv {

// Turns a source's value into what hosts get for a field whose values are of the type. Texts lose the blanks at their
// end. A value that can't be converted stays as it is.
void ConvertToFieldType(Variant& value, VARTYPE type);

}  // namespace tv
