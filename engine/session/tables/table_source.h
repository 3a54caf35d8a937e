#pragma once

#include <tvqe/parameters.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "driverkit/records.h"

namespace tv {

class CQEConnection;
class DbDll;

struct ChildTable {
  Owned<DbTableInfo> table;
  std::vector<Owned<DbFieldInfo>> fields;
};

// What a connection's driver says of tables and parameters. Failures are reported and thrown. A driver need not know
// parameters, indexes and tables below tables; fields and parameters all have names.
class TableSource {
 public:
  explicit TableSource(CQEConnection& connection) : connection_(connection) {}

  std::vector<Owned<DbTableInfo>> fetchTableList();
  Owned<DbTableInfo> fetchTableInfo(const std::u16string& name, const DbFetchTableInfoOptions& options = {});
  std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo& table, IQEParameterValues* parameterValues);
  std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo& table);
  std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo& table);
  std::vector<Owned<DbParameterInfo>> fetchConnectionParameters();
  void setConnectionParameterValues(IQEParameterValues* values);  // null for none
  std::optional<std::vector<ChildTable>> fetchChildTables(const DbTableInfo& table);
  // Either table may be null.
  std::vector<Owned<DbForeignKeyInfo>> fetchForeignKeys(const DbTableInfo* primaryKeyTable,
                                                        const DbTableInfo* foreignKeyTable);
  // Fills in the type of an expression over the tables.
  void parseExpression(DbFieldInfo& expression, std::vector<Owned<DbTableInfo>> tables);

  // The alias that the driver wants for the table: the one in the record when that will do. Nothing when
  // the driver can't tell.
  std::optional<std::u16string> checkAliasWithDriver(const DbTableInfo& table);
  // Gives the record a valid alias made of the text.
  void makeValidAlias(DbTableInfo& table, const std::u16string& text);
  // Makes an alias of the name of each table that has none.
  void completeAliases(std::span<Owned<DbTableInfo>> tables);

 private:
  DbDll& openDriver();
  template <class Operation, class... Arguments>
  bool callIfKnown(Operation operation, Arguments&&... arguments);
  template <class Operation, class... Arguments>
  void call(Operation operation, Arguments&&... arguments);

  CQEConnection& connection_;
};

}  // namespace tv
