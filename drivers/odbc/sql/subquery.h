#pragma once

#include <string>
#include <string_view>

namespace tv::odbc {

// The command in a form that can stand in parentheses.
std::u16string subquery(std::u16string_view command);

// A query that selects `values` from the result of `command`, whose columns it calls `names`. If the command is no
// query, the source will refuse the text.
std::u16string selectFrom(std::u16string_view command, std::u16string_view names, std::u16string_view values);

// Whether the command begins with these words, in any letter case, whatever blanks, comments and parentheses stand
// before each of them.
bool beginsWith(std::u16string_view command, std::u16string_view words);

}  // namespace tv::odbc
