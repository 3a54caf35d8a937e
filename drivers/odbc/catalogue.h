#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "odbc/statement.h"
#include "odbc/table_name.h"
#include "odbc/value_types.h"

namespace tv::odbc {

TableLevels tableLevels(const Source& source);

// SQLite opens a file when it is first read, and its driver tells of no tables or keys where it can't
// read them. Fails with the source's reason.
void checkIsReadable(const std::shared_ptr<Source>& source);

// What a source has of tables and procedures, in the records of the engine. Keys name tables by their
// qualified names.
class Catalogue {
 public:
  explicit Catalogue(std::shared_ptr<Source> source);

  TableLevels levels() const { return levels_; }
  // The outermost catalogues or schemas, or the schemas in the catalogue that `parent` names.
  std::vector<Owned<DbNameList>> qualifiers(const DbNameList* parent) const;

  // `onlyDirect` leaves out the tables that are in a further level below the qualifier.
  std::vector<Owned<DbTableInfo>> tables(const DbFetchTableOptions* options, const DbNameList* qualifier,
                                         bool onlyDirect) const;
  // `type` is QETableTypeEnum, 0 for any.
  std::optional<Owned<DbTableInfo>> findTable(std::u16string_view name, std::uint32_t type) const;

  std::vector<Owned<DbFieldInfo>> fields(const DbTableInfo& table) const;
  // Whether the column is of PostgreSQL's type for texts in any letter case.
  bool ignoresCase(const DbTableInfo& table, std::u16string_view column) const;
  std::vector<Owned<DbParameterInfo>> parameters(const DbTableInfo& table) const;
  std::vector<Owned<DbIndexInfo>> indexes(const DbTableInfo& table) const;
  std::vector<Owned<DbForeignKeyInfo>> foreignKeys(const DbTableInfo* primaryKeyTable,
                                                   const DbTableInfo* foreignKeyTable) const;

 private:
  // Which tables to list. An empty part of a name matches any, and so does an empty pattern.
  struct Wanted {
    TableName name;
    std::u16string_view namePattern;  // patterns match in any letter case, which not every source would do
    std::u16string_view ownerPattern;
    std::uint32_t maximum = 0;
    bool includesType[7] = {false, true, true, true, true, true, true};
  };

  struct Index {
    std::u16string name;
    bool isUnique = true;
    bool isPrimaryKey = false;
    std::vector<std::u16string> columns{};
  };
  struct Column {
    std::u16string name;
    std::int64_t kind = SQL_RESULT_COL;  // or the direction of a procedure's parameter
    SourceType type;
    bool isNullable = true;
    std::u16string description;
  };

  std::u16string currentCatalog() const;  // empty where there is none
  // What a name stands for, as in a command: the first of these that there is.
  std::vector<TableName> fullNames(TableName name) const;
  TableName nameOf(const DbTableInfo& table) const;
  std::vector<Column> columns(const DbTableInfo& table) const;
  std::vector<Index> indexes(const TableName& table) const;
  bool isWanted(const TableName& table, const Wanted& wanted) const;
  void listTables(const Wanted& wanted, std::vector<Owned<DbTableInfo>>& tables) const;
  void listProcedures(const Wanted& wanted, std::vector<Owned<DbTableInfo>>& tables) const;
  std::u16string tableTypes(const Wanted& wanted) const;
  std::vector<std::u16string> schemas() const;
  TableName readName(Statement& statement, SQLUSMALLINT column) const;
  std::u16string patternOf(std::u16string_view name) const;
  TableName patternOf(const TableName& name) const;

  const std::shared_ptr<Source> source_;
  TableLevels levels_;
  std::u16string patternEscape_;
  bool hasProcedures_ = false;
};

}  // namespace tv::odbc
