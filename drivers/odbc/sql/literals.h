#pragma once

#include <string>

#include "driverkit/records.h"
#include "odbc/sql/dialect.h"

namespace tv::odbc {

// A single value, or a list in parentheses, as a value of the type. Without `quoteStrings`, the quotes
// around a text are left to the caller.
std::u16string writeLiteral(const Dialect& dialect, const DbValue& value, std::uint32_t valueType, bool quoteStrings);

}  // namespace tv::odbc
