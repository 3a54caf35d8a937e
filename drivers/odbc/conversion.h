#pragma once

#include <tvplatform/variant.h>

#include <cstdint>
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
void setDate(VARIANT& value, const SQL_DATE_STRUCT& date);
void setTime(VARIANT& value, const SQL_TIME_STRUCT& time);
void setTimestamp(VARIANT& value, const SQL_TIMESTAMP_STRUCT& timestamp);

// A text as a value of the type. What is none of that type stays a text.
void setParsed(VARIANT& value, std::string_view text, std::uint32_t valueType);

// Converts in place, if the value can be one of the type.
void convertTo(VARIANT& value, std::uint32_t valueType);

}  // namespace tv::odbc
