#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "driverkit/records.h"

namespace tv::odbc {

// Whether a source keeps its tables in catalogues, and whether in schemas.
struct TableLevels {
  bool hasCatalogs = false;
  bool hasSchemas = false;
};

// A table or procedure. Levels that the source hasn't are empty.
struct TableName {
  std::u16string catalog;
  std::u16string schema;
  std::u16string name;

  // The levels that aren't empty, outermost first.
  std::vector<std::u16string> qualifiers() const;
  // Parts that hold a dot or a quote, or begin or end with a blank, stand in quotes.
  std::u16string qualifiedName() const;

  // Reads what qualifiedName() gives; outer levels may be missing.
  static TableName parse(std::u16string_view text, TableLevels levels);
  // The engine names a table by its parts or, when the user overrides them, by one text.
  static TableName of(const DbTableInfo& table, TableLevels levels);

  friend bool operator==(const TableName&, const TableName&) = default;
};

}  // namespace tv::odbc
