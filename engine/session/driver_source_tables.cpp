#include <algorithm>
#include <functional>

#include "core/messages.h"
#include "session/cqe_connection.h"
#include "session/driver_source.h"
#include "session/tables/aliases.h"
#include "session/tables/cqe_parameter_values.h"
#include "session/tables/driver_names.h"

namespace tv {

DbDll& DriverSource::openDriver() const {
  if (!dbDll_) throw QEException(QE_E_NO_DATABASE_DLL, message::noDatabaseDll);
  if (!connection_.isOpenNow()) throw QEException(QE_E_CONNECTION_CLOSED, message::connectionIsClosed);
  return *dbDll_;
}

// False when the driver has no such operation.
template <class Operation, class... Arguments>
bool DriverSource::callIfKnown(Operation operation, Arguments&&... arguments) const {
  DbDll& driver = openDriver();
  Owned<DbErrorInfo> error;
  const DbErr status = std::invoke(operation, driver, logonHandle_, arguments..., &error);
  if (status == DbErr_NotImplemented) return false;
  require(status, error);
  return true;
}

template <class Operation, class... Arguments>
void DriverSource::call(Operation operation, Arguments&&... arguments) const {
  if (!callIfKnown(operation, arguments...))
    throw QEException(ReportDriverError(connection_.session(), DbErr_NotImplemented, nullptr));
}

std::vector<Owned<DbTableInfo>> DriverSource::fetchTableList() { return fetchTables({}, {}, false); }

std::vector<Owned<DbNameList>> DriverSource::fetchQualifiers(const DbFetchTableOptions& options,
                                                             std::span<const std::u16string> path) {
  std::vector<Owned<DbNameList>> qualifiers;
  callIfKnown(&DbDll::DbFetchTableQualifiersAsList, &options, path, qualifiers);
  return qualifiers;
}

std::vector<Owned<DbTableInfo>> DriverSource::fetchTables(const DbFetchTableOptions& options,
                                                          std::span<const std::u16string> path, bool onlyDirect) {
  std::vector<Owned<DbTableInfo>> tables;
  call(&DbDll::DbFetchTableListAsNames, &options, path, onlyDirect, tables);
  return tables;
}

Owned<DbTableInfo> DriverSource::fetchTableInfo(const std::u16string& name, const DbFetchTableInfoOptions& options) {
  DbDll& driver = openDriver();
  std::optional<Owned<DbTableInfo>> table;
  Owned<DbErrorInfo> error;
  const DbErr status = driver.DbFetchTableInfo(logonHandle_, name, options, table, &error);
  if (status == DbErr_NoSuchTable || (status == DbErr_NoError && !table)) throw QEException(DISP_E_BADINDEX);
  require(status, error);
  return *std::move(table);
}

std::vector<Owned<DbFieldInfo>> DriverSource::fetchTableFields(const DbTableInfo& table,
                                                               IQEParameterValues* parameterValues) {
  DriverParameterValues values = ParameterValuesToDriver(parameterValues, connection_.session());
  std::vector<Owned<DbFieldInfo>> fields;
  call(&DbDll::DbFetchTableFields, table, values.count(), pointersTo(values.parameters).data(),
       pointersTo(values.values).data(), fields);
  NameUnnamedDriverFields(fields);
  MakeDriverFieldNamesUnique(fields);
  return fields;
}

std::vector<Owned<DbParameterInfo>> DriverSource::fetchTableParameters(const DbTableInfo& table) {
  std::vector<Owned<DbParameterInfo>> parameters;
  callIfKnown(&DbDll::DbFetchTableParameters, table, parameters);
  NameUnnamedDriverParameters(parameters);
  return parameters;
}

std::vector<ParameterDescription> DriverSource::connectionParameters() {
  requireLogon();
  std::vector<Owned<DbParameterInfo>> records;
  callIfKnown(&DbDll::DbGetConnectionParameters, records);
  NameUnnamedDriverParameters(records);
  std::vector<ParameterDescription> parameters;
  for (const auto& record : records) parameters.push_back(describe(*record, connection_.session()));
  return parameters;
}

void DriverSource::setConnectionParameterValues(IQEParameterValues* parameterValues) {
  requireLogon();
  DriverParameterValues values = ParameterValuesToDriver(parameterValues, connection_.session());
  callIfKnown(&DbDll::DbSetConnectionParameterValues, values.count(), pointersTo(values.parameters).data(),
              pointersTo(values.values).data());
}

std::vector<Owned<DbIndexInfo>> DriverSource::fetchTableIndexes(const DbTableInfo& table) {
  std::vector<Owned<DbIndexInfo>> indexes;
  callIfKnown(&DbDll::DbFetchTableIndexes, table, indexes);
  return indexes;
}

std::optional<std::vector<ChildTable>> DriverSource::fetchChildTables(const DbTableInfo& table) {
  std::vector<Owned<DbTableInfo>> tables;
  std::vector<std::vector<Owned<DbFieldInfo>>> fields;
  if (!callIfKnown(&DbDll::DbFetchChildTableAndFieldList, table, tables, fields)) return std::nullopt;
  std::vector<ChildTable> children;
  for (std::size_t i = 0; i < std::min(tables.size(), fields.size()); ++i) {
    NameUnnamedDriverFields(fields[i]);
    MakeDriverFieldNamesUnique(fields[i]);
    children.push_back({std::move(tables[i]), std::move(fields[i])});
  }
  return children;
}

std::vector<Owned<DbForeignKeyInfo>> DriverSource::fetchForeignKeys(const DbTableInfo* primaryKeyTable,
                                                                    const DbTableInfo* foreignKeyTable) {
  std::vector<Owned<DbForeignKeyInfo>> keys;
  call(&DbDll::DbGetForeignKeyInfo, primaryKeyTable, foreignKeyTable, keys);
  return keys;
}

void DriverSource::parseExpression(DbFieldInfo& expression, std::vector<Owned<DbTableInfo>> tables) {
  if (!dbDll_) throw QEException(connection_.report(E_UNEXPECTED));
  std::vector<DbTableInfo*> pointers = pointersTo(tables);
  call(&DbDll::DbParseExpressionOnServer, expression, pointers);
}

// Needs no logon.
std::optional<std::u16string> DriverSource::checkAlias(const DbTableInfo& table) {
  std::u16string suggestion;
  if (!dbDll_ || dbDll_->DbCheckValidAlias(table, suggestion) != DbErr_NoError) return std::nullopt;
  return suggestion.empty() ? std::u16string(textOf(table.alias)) : suggestion;
}

void DriverSource::completeAliases(std::span<Owned<DbTableInfo>> tables) {
  if (!dbDll_) return;
  HRESULT result = S_OK;
  const auto complete = [&] {
    for (Owned<DbTableInfo>& table : tables)
      if (textOf(table->alias).empty()) makeValidAlias(*this, *table, std::u16string(textOf(table->name)));
    return S_OK;
  };
  dbDll_->MarshalCallback(complete, result);
}

}  // namespace tv
