#pragma once

#include <tvqe/driver_records.h>

#include <span>
#include <string>
#include <string_view>

// SQLite has no dates. Columns declared as such hold texts, and 2026-01-05, 2026-01-05 00:00 and
// 2026-01-05T00:00:00.000Z are all read as the same. These conditions hold for what is read. They begin
// with a comparison of the plain texts, which all start with the same date, so that an index is of use.
//
// Operands are SQL texts; types are QEDateValue, QETimeValue or QEDatetimeValue.
namespace tv::odbc {

// An expression that gives one text for all forms of a date or time, and sorts by time. Other values stay as they are.
std::u16string dateKey(std::u16string_view operand, std::uint32_t type);

// `comparison` is one of < >= > <=.
std::u16string compareDate(std::u16string_view operand, std::uint32_t type, std::u16string_view comparison,
                           const DbDateTime& value);
std::u16string isAmongDates(std::u16string_view operand, std::uint32_t type, std::span<const DbDateTime> values);
// With another column of dates; any comparison.
std::u16string compareDates(std::u16string_view first, std::uint32_t firstType, std::u16string_view comparison,
                            std::u16string_view second, std::uint32_t secondType);

}  // namespace tv::odbc
