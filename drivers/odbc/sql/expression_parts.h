#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tv::odbc {

// What the SQL text of an expression is made of, as far as the clauses of a query have to know.
struct ExpressionParts {
  bool namesColumns = false;
  bool callsFunctions = false;
  bool isSummary = false;                    // calls a function that takes the values of many records
  std::vector<std::u16string> qualifiers{};  // whatever stands before a dot, in lower case and without quotes
};

ExpressionParts partsOf(std::u16string_view expression);

}  // namespace tv::odbc
