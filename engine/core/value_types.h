#pragma once

#include <tvplatform/values.h>
#include <tvqe/value_types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tv {

// VT_EMPTY for a type that no value can have. 64-bit integers travel as decimals.
VARTYPE ValueTypeToVarType(QEValueTypeEnum type);
QEValueTypeEnum VarTypeToValueType(VARTYPE type);
// -1 when the size varies; 0 for a type that no value can have.
std::int32_t ValueTypeByteSize(QEValueTypeEnum type);

// Zero, false, today at midnight or an empty text; empty for other types.
Variant MakeDefaultValue(QEValueTypeEnum type);

// What a host passed, as a value of the type: a single value is converted; a list becomes one of
// converted VARIANTs, unless its elements have the type already; a range object gets its ends converted
// in place. Empty values and other objects stay as they are. Throws ResultError with the code of a
// failed conversion.
Variant ConvertRangeValue(QEValueTypeEnum type, Variant value);
// The same for what values of the type are compared with: a number that the type can't hold unchanged stays as it is.
Variant ConvertComparedValue(QEValueTypeEnum type, Variant value);
// The time that the text of a date at midnight may have or leave out.
inline constexpr std::u16string_view midnightText = u" 00:00:00";
// All texts for the date that this one stands for.
std::vector<std::u16string> textsOfDate(std::u16string_view text);

// Understands one form only, 2003/04/05 06:07:08.09.
std::optional<DATE> ParseDateTimeText(std::u16string_view text);

}  // namespace tv
