#pragma once

#include "session/tables/table_source.h"

namespace tv {

class CQEConnection;
class DbDll;

// What a connection's driver says of tables and parameters.
class DriverTableSource final : public TableSource {
 public:
  explicit DriverTableSource(CQEConnection& connection) : connection_(connection) {}

  std::vector<Owned<DbTableInfo>> fetchTableList() override;
  Owned<DbTableInfo> fetchTableInfo(const std::u16string& name, const DbFetchTableInfoOptions& options) override;
  std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo& table,
                                                   IQEParameterValues* parameterValues) override;
  std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo& table) override;
  std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo& table) override;
  std::optional<std::vector<ChildTable>> fetchChildTables(const DbTableInfo& table) override;
  std::vector<Owned<DbForeignKeyInfo>> fetchForeignKeys(const DbTableInfo* primaryKeyTable,
                                                        const DbTableInfo* foreignKeyTable) override;
  void parseExpression(DbFieldInfo& expression, std::vector<Owned<DbTableInfo>> tables) override;
  std::optional<std::u16string> checkAlias(const DbTableInfo& table) override;
  void completeAliases(std::span<Owned<DbTableInfo>> tables) override;

  std::vector<Owned<DbParameterInfo>> fetchConnectionParameters();
  void setConnectionParameterValues(IQEParameterValues* values);  // null for none

 private:
  DbDll& openDriver();
  template <class Operation, class... Arguments>
  bool callIfKnown(Operation operation, Arguments&&... arguments);
  template <class Operation, class... Arguments>
  void call(Operation operation, Arguments&&... arguments);

  CQEConnection& connection_;
};

}  // namespace tv
