#pragma once

#include <tvqe/tables.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "odbc/table_name.h"

namespace tv::odbc {

// What a source says of its SQL.
struct Dialect {
  using ColumnQuestion = std::function<bool(const DbTableInfo& table, std::u16string_view column)>;

  std::u16string identifierQuote;  // empty when the source has none
  std::u16string catalogSeparator;
  bool hasCatalogAtEnd = false;
  TableLevels levels;
  std::uint32_t joinTypes = QEInnerJoin;      // bits of QEJoinTypeEnum
  std::uint32_t maximumIdentifierLength = 0;  // 0: unknown
  bool hasColumnAliases = false;
  // In SQLite any column holds values of any type. Dates are texts there (see date_texts.h), and numbers are read with
  // 15 digits, except from columns of floating ones. Other sources take ODBC's escape clauses, as in {d '2026-12-31'}.
  bool isSqlite = false;
  bool readsJson = false;  // as SQLite does, which gives a list of many values in one text
  // Where dates are texts: whether an index begins with the column. May be empty.
  ColumnQuestion isIndexed;
  // Whether a backslash in a text takes the meaning from the character after it.
  bool hasBackslashEscapes = false;
  // Whether conditions, ranks and DISTINCT need help with groups, as in MariaDB.
  bool losesGroups = false;
  bool hasStatistics = true;  // standard deviations and variances
  // Whether a text takes the type of what it is compared with, as in PostgreSQL. Numbers of all kinds meet so.
  bool infersTypes = false;
  // With `infersTypes`: whether the column ignores the letter case also in patterns. May be empty.
  ColumnQuestion ignoresCase;
};

// A source without quotes takes only letters, digits and underscores; any other name is a DriverError.
std::u16string quoteIdentifier(const Dialect& dialect, std::u16string_view name);
// The table's quoted name with its schema and catalogue, unless the table's record says to omit them.
std::u16string quoteTable(const Dialect& dialect, const DbTableInfo& table);

}  // namespace tv::odbc
