#pragma once

#include <string>

#include "driverkit/records.h"
#include "odbc/sql/dialect.h"

namespace tv::odbc {

// A single value, or a list in parentheses, as a value of the type. Without `quoteStrings`, the quotes
// around a text, but not those around a date, are left to the caller.
std::u16string writeLiteral(const Dialect& dialect, const DbValue& value, std::uint32_t valueType, bool quoteStrings);

// A date, a time or both, as the type says: 2026-12-31 23:59:59.999, without milliseconds that are 0.
std::u16string dateTimeText(std::uint32_t type, const DbDateTime& value);

}  // namespace tv::odbc
