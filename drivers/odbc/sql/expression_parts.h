#pragma once

#include <string_view>

namespace tv::odbc {

// What the SQL text of an expression is made of, as far as the clauses of a query have to know.
struct ExpressionParts {
  bool namesColumns = false;
  bool callsFunctions = false;
  bool isSummary = false;  // calls a function that takes the values of many records
};

ExpressionParts partsOf(std::u16string_view expression);

}  // namespace tv::odbc
