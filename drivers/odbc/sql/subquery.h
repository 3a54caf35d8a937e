#pragma once

#include <string>
#include <string_view>

namespace tv::odbc {

// A query of what a command gives: of `values`, which are expressions of the columns that are called `names` here. What
// is no query becomes one that no source takes.
std::u16string selectFrom(std::u16string_view command, std::u16string_view names, std::u16string_view values);

}  // namespace tv::odbc
