// A driver over the tables of a script.

#include "driverkit/driver.h"

#include <tvplatform/memory.h>
#include <tvplatform/process_wide.h>
#include <tvplatform/text.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "scripted_driver/script.h"

using namespace tv;

namespace {

Script& script() { return processWide<Script>(); }

const Script::Table& findTable(std::u16string_view name) {
  const auto found = std::ranges::find(script().tables, name, &Script::Table::name);
  if (found == script().tables.end()) throw DriverError(1000, u"There is no table " + std::u16string(name) + u".");
  return *found;
}

Owned<DbTableInfo> describe(const Script::Table& table) {
  Owned<DbTableInfo> info;
  setText(info->name, table.name);
  setText(info->qualifiedName, table.name);
  info->tableType = table.type;
  if (table.path.empty()) return info;
  info->qualifiers = newList<char16_t>(table.path.size());
  for (const std::u16string& qualifier : table.path) info->qualifiers[info->qualifierCount++] = newText(qualifier);
  return info;
}

Owned<DbFieldInfo> describe(const Script::Column& column) {
  Owned<DbFieldInfo> info;
  setText(info->name, column.name);
  info->valueType = column.type;
  info->fieldSize = column.size;
  return info;
}

std::vector<std::u16string> pathTo(const DbNameList* qualifier) {
  std::vector<std::u16string> path;
  for (; qualifier; qualifier = qualifier->parent) path.emplace(path.begin(), textOf(qualifier->name));
  return path;
}

bool isBelow(const Script::Table& table, const std::vector<std::u16string>& path) {
  return table.path.size() >= path.size() && std::equal(path.begin(), path.end(), table.path.begin());
}

std::vector<Owned<DbFieldInfo>> describeColumns(const Script::Table& table) {
  std::vector<Owned<DbFieldInfo>> fields;
  for (const auto& column : table.columns) fields.push_back(describe(column));
  return fields;
}

class Rowset final : public DriverRowset {
 public:
  Rowset(const Script::Table& table, const DbQueryDefinition* query) : table_(table) {
    if (!query) {
      for (std::size_t i = 0; i < table.columns.size(); ++i) columns_.push_back(i);
      return;
    }
    for (const DbFieldInfo* field : std::span(query->fields, query->fieldCount)) {
      columns_.push_back(findColumn(textOf(field->name)));
    }
  }

  bool isExecuted() override {
    if (pending_-- > 0) return false;
    script().failIfTold("execution");
    return true;
  }

  std::vector<Owned<DbFieldInfo>> fetchRowsetFields() override {
    std::vector<Owned<DbFieldInfo>> fields;
    for (const std::size_t column : columns_) fields.push_back(describe(table_.columns[column]));
    return fields;
  }

  // A binding is the number of a column from 1.
  DbHandle bindToField(const DbBindInfo& field) override {
    return field.bindType == DbBindType_ByName ? findColumn(textOf(field.fieldName)) + 1
                                               : columns_.at(field.fieldOrdinal - 1) + 1;
  }
  Owned<DbFieldInfo> describeField(DbHandle binding) override { return describe(table_.columns.at(binding - 1)); }

  DbErr readRecord(std::uint32_t direction, DbHandle bookmark, bool isFirstRead) override {
    if (script().onRead) script().onRead(direction, isFirstRead);
    const auto count = static_cast<std::int64_t>(table_.rows.size());
    if (row_ >= 0 && !script().canGoBack && direction != DbRead_Next) return DbErr_CannotGoBack;
    switch (direction) {
      case DbRead_First:
        row_ = 0;
        break;
      case DbRead_Next:
        row_ = std::min(row_ + 1, count);
        break;
      case DbRead_Previous:
        row_ = std::max<std::int64_t>(row_ - 1, -1);
        break;
      case DbRead_Last:
        row_ = count - 1;
        break;
      case DbRead_Bookmark:
        row_ = static_cast<std::int64_t>(bookmark) - 1;
        break;
      default:
        return DbErr_InvalidArgument;
    }
    const auto failure = table_.failures.find(row_);
    if (failure != table_.failures.end()) throw failure->second;
    return row_ >= 0 && row_ < count ? DbErr_NoError : DbErr_NoMoreRecords;
  }

  void readColumnValue(DbHandle binding, std::uint32_t, std::uint32_t, VARIANT& value) override {
    value = Variant(table_.rows.at(row_).at(binding - 1)).detach();
  }

  DbHandle getBookmark() override { return row_ + 1; }
  std::uint32_t getNRecords() override { return static_cast<std::uint32_t>(table_.rows.size()); }
  void updateFilter(const DbRangeInfoNode*) override {}

 private:
  std::size_t findColumn(std::u16string_view name) const {
    const auto found = std::ranges::find(table_.columns, name, &Script::Column::name);
    if (found == table_.columns.end()) throw DriverError(1001, u"There is no field " + std::u16string(name) + u".");
    return found - table_.columns.begin();
  }

  const Script::Table& table_;
  std::vector<std::size_t> columns_;
  std::int64_t row_ = -1;
  int pending_ = script().pendingExecutions;
};

class Connection final : public DriverConnection {
 public:
  bool logon(const DbLogonInfo& logon, bool, std::u16string_view,
             std::optional<Owned<DbLogonInfo>>& returned) override {
    if (script().onLogon) script().onLogon(logon);
    returned = script().returnedLogon;
    script().failIfTold("logon");
    return pending_-- <= 0;
  }
  void logoff() override {}
  void cancelLogon() override {}
  void cancelQuery(DriverRowset*) override {}
  std::u16string fetchServerName() override { return script().serverName; }

  std::vector<Owned<DbNameList>> fetchTableQualifiers(const DbFetchTableOptions* options,
                                                      const DbNameList* parent) override {
    if (script().onListing) script().onListing(options, parent);
    const auto path = pathTo(parent);
    std::set<std::u16string> names;
    for (const auto& table : script().tables)
      if (isBelow(table, path) && table.path.size() > path.size()) names.insert(table.path[path.size()]);
    auto qualifiers = script().qualifiers;
    for (const std::u16string& name : names) setText(qualifiers.emplace_back()->name, name);
    return qualifiers;
  }
  std::vector<Owned<DbTableInfo>> fetchTableList(const DbFetchTableOptions* options, const DbNameList* qualifier,
                                                 bool onlyDirect) override {
    if (script().onListing) script().onListing(options, qualifier);
    const auto path = pathTo(qualifier);
    std::vector<Owned<DbTableInfo>> tables;
    for (const auto& table : script().tables)
      if (isBelow(table, path) && (!onlyDirect || table.path.size() == path.size())) tables.push_back(describe(table));
    return tables;
  }
  std::optional<Owned<DbTableInfo>> fetchTableInfo(std::u16string_view name, const DbFetchTableInfoOptions&) override {
    const auto plain = script().plainNames.find(name);
    return describe(findTable(plain == script().plainNames.end() ? name : plain->second));
  }
  std::vector<TableAndFields> fetchChildTableAndFieldList(const DbTableInfo& parent) override {
    std::vector<TableAndFields> children;
    for (const auto& name : findTable(textOf(parent.name)).children) {
      children.push_back({describe(findTable(name)), describeColumns(findTable(name))});
    }
    return children;
  }
  std::vector<Owned<DbFieldInfo>> fetchTableFields(const DbTableInfo& table,
                                                   std::span<DbParameterInfo* const> parameters,
                                                   DbValue* const* values) override {
    if (script().onParameterValues) script().onParameterValues(parameters, values);
    return describeColumns(findTable(textOf(table.name)));
  }
  std::vector<Owned<DbParameterInfo>> fetchTableParameters(const DbTableInfo& table) override {
    return findTable(textOf(table.name)).parameters;
  }
  std::vector<Owned<DbIndexInfo>> fetchTableIndexes(const DbTableInfo& table) override {
    return findTable(textOf(table.name)).indexes;
  }
  std::vector<Owned<DbForeignKeyInfo>> getForeignKeyInfo(const DbTableInfo* primaryKeyTable,
                                                         const DbTableInfo* foreignKeyTable) override {
    if (script().onForeignKeys) script().onForeignKeys(primaryKeyTable, foreignKeyTable);
    return script().foreignKeys;
  }

  std::u16string buildCommand(const DbQueryDefinition& query, const DbQueryOptionsBlock* options, bool) override {
    if (script().onQuery) script().onQuery({.definition = &query, .options = options});
    return query.nTables == 0 ? u"" : std::u16string(textOf(query.tables[0]->name));
  }
  std::unique_ptr<DriverRowset> executeQuery(const DriverQuery& query) override {
    if (script().onQuery) script().onQuery(query);
    if (script().forgets == "rowset") return nullptr;
    if (query.type != QueryType_CommandText && query.definition && query.definition->nTables > 0) {
      return std::make_unique<Rowset>(findTable(textOf(query.definition->tables[0]->name)), query.definition);
    }
    // A command reads a table of its name.
    std::u16string_view name = textOf(query.commandText);
    if (name.starts_with(u"SELECT ")) name.remove_prefix(7);
    return std::make_unique<Rowset>(findTable(name), nullptr);
  }

  Owned<DbServerFunctionInfoList> getServerFunctionInfo(std::uint32_t) override { return script().serverFunctions; }
  void parseExpressionOnServer(DbFieldInfo& field, std::span<DbTableInfo* const> tables) override {
    if (script().onExpression) script().onExpression(field, tables);
    field.valueType = QENumberValue;
  }
  std::u16string convertValueToString(const DbValue& value, std::uint32_t type, std::uint32_t, bool quotes) override {
    if (type != QEStringValue) return u"";
    const std::u16string text(textOf(static_cast<const char16_t*>(value.data)));
    return quotes ? u"'" + text + u"'" : text;
  }
  std::vector<Owned<DbParameterInfo>> getConnectionParameters() override { return script().connectionParameters; }
  void setConnectionParameterValues(std::span<DbParameterInfo* const> parameters, DbValue* const* values) override {
    if (script().onParameterValues) script().onParameterValues(parameters, values);
  }

 private:
  int pending_ = script().pendingLogons;
};

class ScriptedDriver final : public Driver {
 public:
  void enter(const char* entryPoint) override { script().enter(entryPoint); }

  bool isThreadSafe() override { return script().isThreadSafe; }
  void initialize(const DbDriverInfo& info, std::u16string_view) override {
    if (script().onInitialize) script().onInitialize(info);
  }
  std::uint32_t getInfo(DriverConnection*, std::uint32_t code) override {
    const auto answer = script().info.find(code);
    return answer == script().info.end() ? 0 : answer->second;
  }
  std::u16string fetchDatabaseType() override { return u"Scripted"; }
  std::shared_ptr<DriverConnection> makeConnection() override {
    return script().forgets == "connection" ? nullptr : std::make_shared<Connection>();
  }
  bool canMakeThreadSafeConnection(const DbLogonInfo&, std::u16string_view) override {
    return script().isThreadSafeConnection.value_or(script().isThreadSafe);
  }
  // Two logons match when they have the same number of properties.
  bool matchLogonInfo(const DbLogonInfo& logon, const DbLogonInfo& other, std::u16string_view, std::u16string_view,
                      bool) override {
    return script().matches.value_or(logon.logonProperties->count == other.logonProperties->count);
  }
  Owned<DbLogonInfo> fetchLogonUIInfo(DriverConnection*, const DbLogonInfo& logon, std::u16string_view) override {
    return script().returnedLogon.value_or(Owned<DbLogonInfo>(&logon));
  }
  Owned<DbLogonInfo> updateLogonInfo(DriverConnection*, const DbLogonInfo& logon, std::u16string_view) override {
    return script().returnedLogon.value_or(Owned<DbLogonInfo>(&logon));
  }
  std::optional<Owned<DbPropertyCollection>> handleUIPropertyRequest(DriverConnection*, std::uint32_t request,
                                                                     std::u16string_view, std::u16string_view,
                                                                     const DbPropertyCollection* properties) override {
    script().uiRequest = request;
    if (!properties) return std::nullopt;
    return Owned<DbPropertyCollection>(properties);
  }
  std::u16string checkValidAlias(const DbTableInfo& table) override {
    return textOf(table.alias).find(u' ') == std::u16string_view::npos ? u"" : u"Suggested";
  }
  std::uint32_t canOpenDataFile(std::u16string_view, std::u16string_view) override { return script().score; }
  std::uint32_t canAttachToRowset(const VARIANT&) override { return script().score; }
  AttachedRowset attachToRowset(const VARIANT&) override {
    return {std::make_unique<Rowset>(script().tables.at(0), nullptr), {}, script().tables.at(0).name, u"Attached"};
  }
};

}  // namespace

std::unique_ptr<Driver> tv::makeDriver() {
  return script().forgets == "driver" ? nullptr : std::make_unique<ScriptedDriver>();
}

extern "C" {

__attribute__((visibility("default"))) Script* scriptOfDriver() { return &script(); }
__attribute__((visibility("default"))) int handedOutResultsOfDriver() { return handedOutResults(); }

// ---- What older drivers export ----

DbErr DbFetchTableInfo(DbHandle connection, const char16_t* name, DbTableInfo** table, DbErrorInfo** error) {
  script().record(__func__);
  const DbFetchTableInfoOptions options;
  return DbFetchTableInfoEx(connection, name, &options, table, error);
}

DbErr DbExecuteQuery(DbHandle connection, std::uint32_t queryType, const DbQueryDefinition* query,
                     const DbQueryOptionsBlock* options, const char16_t* commandText, std::uint32_t reserved,
                     DbHandle* rowset, DbValue** parameterOutput, DbErrorInfo** error) {
  script().record(__func__);
  script().executionArguments.push_back({query, options, commandText, parameterOutput});
  if (script().forgets == "rowset") return DbErr_NoError;  // the kit would tell
  return DbExecuteQueryEx(connection, queryType, query, options, commandText, reserved, 0, nullptr, rowset,
                          parameterOutput, error);
}

DbErr DbBindToField(DbHandle rowset, const DbBindInfo* field, DbHandle* binding, DbErrorInfo** error) {
  script().record(__func__);
  std::uint16_t usesClientBuffer = 0;
  return DbBindToFieldEx(rowset, field, &usesClientBuffer, binding, error);
}

DbErr DbReadFieldValue(DbHandle rowset, DbHandle binding, std::uint32_t type, std::uint32_t size, void** buffer,
                       std::uint32_t bufferSize, std::uint16_t* isNull, std::uint32_t* returnedType, std::uint32_t*,
                       DbErrorInfo** error) {
  script().record(__func__);
  Variant value;
  const DbErr status = DbReadVariantColumnValue(rowset, binding, type, size, &value, error);
  if (status != DbErr_NoError) return status;
  *isNull = value.vt == VT_EMPTY;
  *returnedType = type;
  if (value.vt == VT_BSTR && (SysStringLen(value.bstrVal) + 1) * sizeof(char16_t) > bufferSize) {
    *buffer = newText(value.bstrVal);
  } else if (value.vt == VT_BSTR) {
    std::memcpy(*buffer, value.bstrVal, (SysStringLen(value.bstrVal) + 1) * sizeof(char16_t));
  } else if (value.vt != VT_EMPTY) {  // a number
    std::memcpy(*buffer, &value.llVal, value.vt == VT_I2 ? 2 : value.vt == VT_I4 ? 4 : 8);
  }
  return DbErr_NoError;
}

DbErr DbFreeFieldValue(void* buffer) {
  script().record(__func__);
  const std::unique_ptr<char16_t[]> text(static_cast<char16_t*>(buffer));
  return DbErr_NoError;
}

DbErr DbFreeBlob(void* block) {
  script().record(__func__);
  GlobalFree(block);
  return DbErr_NoError;
}
}
