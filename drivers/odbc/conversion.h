#pragma once

#include <tvplatform/variant.h>
#include <tvqe/driver_records.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "odbc/odbc_api.h"

// Turns what a source delivers into VARIANTs, which must be empty before.
namespace tv::odbc {

void setText(VARIANT& value, std::u16string_view text);
void setText(VARIANT& value, std::string_view utf8);
void setBlob(VARIANT& value, std::string_view bytes);
void setInteger(VARIANT& value, std::int64_t number);    // as a decimal
void setUnsigned(VARIANT& value, std::uint64_t number);  // as a decimal
void setDateTime(VARIANT& value, const DbDateTime& dateTime);

// Times are cut to whole milliseconds, since the engine's criteria have no finer ones to find the row again by.
// None for what no date of a VARIANT can be: it has the years from 100 to 9999.
std::optional<DbDateTime> dateTimeOf(const SQL_DATE_STRUCT& date);
std::optional<DbDateTime> dateTimeOf(const SQL_TIMESTAMP_STRUCT& timestamp);
// Of a date, a time or both, as in 2026-12-31 23:59:59.999.
std::optional<DbDateTime> parseDateTime(std::string_view text);

std::u16string textOf(const SQL_DATE_STRUCT& date);
std::u16string textOf(const SQL_TIMESTAMP_STRUCT& timestamp);

// Parses a text as a number or truth value of the type; not for dates and times. A number that the type can't hold
// becomes a decimal or a floating one, and any other text stays a text.
void setParsed(VARIANT& value, std::string_view text, std::uint32_t valueType);

// Converts in place, if the value can be one of the type.
void convertTo(VARIANT& value, std::uint32_t valueType);

}  // namespace tv::odbc
