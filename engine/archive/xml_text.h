#pragma once

#include <tvplatform/values.h>
#include <tvqe/value_types.h>

#include <string>
#include <string_view>

// How XML shows values.
namespace tv {

// At least six digits behind the point, and as many as the number needs to be read back: "1.234560E+002".
std::u16string DoubleToText(double value);
std::u16string CurrencyToText(const CY& value);
std::u16string DecimalToText(const DECIMAL& value);
// Of a driver's date and time.
std::u16string DateToText(std::int32_t date);
std::u16string TimeToText(std::int32_t time, std::uint32_t nanoseconds);

// By the VARIANT's own type; empty for what has no text. Dates have their time behind a blank, unless it is midnight.
std::u16string VariantToText(const VARIANT& value);
// The value converted to the type and shown as its XML Schema type wants it. Throws QEException.
std::u16string ValueToText(QEValueTypeEnum type, Variant value);
std::u16string_view GetXsdTypeName(QEValueTypeEnum type);  // throws QEException for a type that no value has

// With U+FFFD for what no XML document may hold: most control characters, halves of characters.
std::u16string ReadableXmlText(std::u16string text);

// Only letters that parsers of every edition of XML know.
bool canBeginTagName(char16_t character);
bool canBeInTagName(char16_t character);
// Without a colon, or with one between a prefix and a name.
bool IsValidTagName(std::u16string_view name);

}  // namespace tv
