#pragma once

#include <tvplatform/variant.h>
#include <tvqe/driver_records.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "odbc/odbc_api.h"

// From what a source gives to empty VARIANTs.
namespace tv::odbc {

void setText(VARIANT& value, std::u16string_view text);
void setText(VARIANT& value, std::string_view utf8);
void setBlob(VARIANT& value, std::string_view bytes);
void setInteger(VARIANT& value, std::int64_t number);    // as a decimal
void setUnsigned(VARIANT& value, std::uint64_t number);  // as a decimal
void setDateTime(VARIANT& value, const DbDateTime& dateTime);

// In whole milliseconds, since the engine gives no more back when it looks for the value.
// None for what no date of a VARIANT can be: it has the years from 100 to 9999.
std::optional<DbDateTime> dateTimeOf(const SQL_DATE_STRUCT& date);
std::optional<DbDateTime> dateTimeOf(const SQL_TIMESTAMP_STRUCT& timestamp);
// Of a date, a time or both, as in 2026-12-31 23:59:59.999.
std::optional<DbDateTime> parseDateTime(std::string_view text);

std::u16string textOf(const SQL_DATE_STRUCT& date);
std::u16string textOf(const SQL_TIMESTAMP_STRUCT& timestamp);

// A text as a value of the type, which is none of dates or times. What is none of that type stays a text.
void setParsed(VARIANT& value, std::string_view text, std::uint32_t valueType);

// Converts in place, if the value can be one of the type.
void convertTo(VARIANT& value, std::uint32_t valueType);

}  // namespace tv::odbc
