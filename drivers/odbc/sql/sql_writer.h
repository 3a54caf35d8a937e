#pragma once

#include <tvqe/driver_query.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "driverkit/records.h"
#include "odbc/table_name.h"

// The SQL of queries, in the dialect that a source reports of itself. Identifiers always stand in the
// source's quotes, and values travel beside the text.
namespace tv::odbc {

// By the names of SQLGetInfo, whose bits and values the numbers are.
struct Dialect {
  std::u16string identifierQuote;  // empty when the source has none
  std::u16string catalogSeparator;
  bool hasCatalogAtEnd = false;
  TableLevels levels;
  std::uint32_t outerJoins = 0;          // SQL_OJ_CAPABILITIES
  std::uint32_t nullCollation = 0;       // SQL_NULL_COLLATION
  std::uint32_t aggregateFunctions = 0;  // SQL_AGGREGATE_FUNCTIONS
  std::uint32_t stringFunctions = 0;     // SQL_STRING_FUNCTIONS
  std::uint32_t maximumIdentifierLength = 0;
  bool hasColumnAliases = false;
  bool hasLikeEscape = false;
  // Whether the source takes ODBC's escape clauses, as in {d '2026-12-31'}. Where it doesn't, dates are
  // texts.
  bool hasDateLiterals = true;
};

struct SqlStatement {
  std::u16string text;
  std::vector<Owned<DbValue>> parameters;  // one for each question mark
};

// Throw a DriverError for what the source can't do.
SqlStatement writeQuery(const Dialect& dialect, const DbQueryDefinition& query, const DbQueryOptionsBlock* options);
// With literals in place of the parameters: for people, never for the source.
std::u16string writeQueryForDisplay(const Dialect& dialect, const DbQueryDefinition& query,
                                    const DbQueryOptionsBlock* options);

// A single value, or a list in parentheses. Without `quoteStrings`, the quotes around a text are left to
// the caller.
std::u16string writeLiteral(const Dialect& dialect, const DbValue& value, std::uint32_t valueType, bool quoteStrings);

std::u16string quoteIdentifier(const Dialect& dialect, std::u16string_view name);
std::u16string quoteTable(const Dialect& dialect, const TableName& table);

}  // namespace tv::odbc
