#pragma once

#include <tvqe/driver_query.h>

#include <string>
#include <vector>

#include "driverkit/records.h"
#include "odbc/sql/dialect.h"
#include "odbc/sql/expression_writer.h"

// The SQL of queries, in the dialect that a source reports of itself. Identifiers always stand in the
// source's quotes, and values travel beside the text.
namespace tv::odbc {

struct SqlStatement {
  std::u16string text;
  std::vector<Owned<DbValue>> parameters;  // one for each question mark
};

// Throw a DriverError for what the source can't do. The maximum number of records isn't part of the text.
SqlStatement writeQuery(const Dialect& dialect, const DbQueryDefinition& query, const DbQueryOptionsBlock* options,
                        ParameterText parameterText = {});
// What to add to that text, so that a source needn't sort more than the maximum of records. Empty for an unsorted
// query, and where the user's own SQL may hold a limit.
std::u16string writeLimit(const DbQueryDefinition& query, const DbQueryOptionsBlock* options);

bool callsProcedure(const DbQueryDefinition& query);
// A procedure's call. `argumentTypes` may have a type for each parameter, to which its value is then cast.
SqlStatement writeCall(const Dialect& dialect, const DbQueryDefinition& query,
                       std::vector<std::u16string> argumentTypes);
// The same without ODBC's escape clause: with `isQuery` a SELECT, whose columns take the place of the output
// parameters, else a CALL.
SqlStatement writePlainCall(const Dialect& dialect, const DbQueryDefinition& query, bool isQuery,
                            std::vector<std::u16string> argumentTypes);
// Whether the first parameter stands for what the procedure returns.
bool returnsValue(const DbQueryDefinition& query);

// With literals in place of the parameters: for people, never for the source.
std::u16string writeQueryForDisplay(const Dialect& dialect, const DbQueryDefinition& query,
                                    const DbQueryOptionsBlock* options);

}  // namespace tv::odbc
