/*
 * Opens and closes the connection to an ODBC source and answers the engine's questions about its
 * tables, fields, procedures, indexes and functions. The logon must come first, since it makes the
 * shared source, the catalogue over it and the dialect that the other methods use. Most questions
 * go straight to the catalogue; fields take more work, because SQLite's are read from a described
 * SELECT and a procedure's from a prepared call. Statements made here hold the source's lock while
 * they work, and what the source says about its comparisons is remembered for later commands.
 */
#include "odbc/connection.h"

#include <tvplatform/object.h>
#include <tvplatform/text.h>
#include <tvqe/odbc_connection.h>

#include <algorithm>
#include <map>

#include "odbc/capabilities.h"
#include "odbc/logon.h"
#include "odbc/overloads.h"
#include "odbc/server_functions.h"
#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

class NativeConnection final : public ComObject<IOdbcConnection> {
 public:
  // Shares ownership of the source, so the object stays usable if the host keeps it longer than
  // the connection.
  explicit NativeConnection(std::shared_ptr<Source> source) : source_(std::move(source)) {}
  HRESULT get_Handle(void** handle) override {
    // After logoff() the call still succeeds but gives a null handle, so a host has to test the
    // handle and not just the result.
    if (!handle) return E_POINTER;
    *handle = source_->isOpen() ? source_->handle() : nullptr;
    return S_OK;
  }

 private:
  const std::shared_ptr<Source> source_;
};

}  // namespace

// ---- Logon ----

bool Connection::logon(const DbLogonInfo& logon, bool, std::u16string_view currentDirectory,
                       std::optional<Owned<DbLogonInfo>>& returned) {
  // Filled before the source is contacted, so it is set even when the logon throws.
  returned = withMarkedPasswords(logon);
  const Logon target(logon, currentDirectory);
  try {
    source_ = std::make_shared<Source>(target.connectionString());
    // Stands inside the try, so a source that connects but fails this check is reported as a
    // failed logon as well.
    checkIsReadable(source_);
  } catch (const DriverError& error) {
    std::vector<std::u16string> details;
    // A driver's message may repeat parts of the connection string, so passwords are taken out
    // before the text reaches the host.
    for (const std::u16string& text : error.texts()) details.push_back(target.withoutPasswords(text));
    // The hint about a missing source goes ahead of the driver's own texts.
    if (std::u16string text = target.missingSource(); !text.empty()) details.insert(details.begin(), std::move(text));
    const std::u16string source = target.sourceName().empty() ? u"" : u" to " + target.sourceName();
    throw DriverError(error.status(), u"The logon" + source + u" failed.", details);
  }
  catalogue_.emplace(source_);
  serverName_ = target.sourceName();
  dialect_ = describeDialect(source_);
  // StoredValues needs its table before executeQuery() can hand a command's parameters to SQLite
  // through it.
  if (dialect_.isSqlite) {
    StoredValues::makeTable(source_);
    dialect_.isIndexed = askedOnce([this](const DbTableInfo& table, std::u16string_view column) {
      // Only the first field of an index counts: one on (a, b) gives true for a and false for b,
      // because a search by b alone can't use its order.
      return std::ranges::any_of(catalogue_->indexes(table), [&](const Owned<DbIndexInfo>& index) {
        return index->fieldCount && equalNoCase(textOf(index->fieldNames[0]), column);
      });
    });
  }
  if (dialect_.infersTypes) {
    dialect_.ignoresCase = askedOnce([this](const DbTableInfo& table, std::u16string_view column) {
      return catalogue_->ignoresCase(table, column);
    });
  }
  return true;
}

void Connection::logoff() { source_->close(); }

// ---- Catalogue ----

std::vector<Owned<DbNameList>> Connection::fetchTableQualifiers(const DbFetchTableOptions*, const DbNameList* parent) {
  return catalogue_->qualifiers(parent);
}

std::vector<Owned<DbTableInfo>> Connection::fetchTableList(const DbFetchTableOptions* options,
                                                           const DbNameList* qualifier, bool onlyDirect) {
  return catalogue_->tables(options, qualifier, onlyDirect);
}

std::optional<Owned<DbTableInfo>> Connection::fetchTableInfo(std::u16string_view name,
                                                             const DbFetchTableInfoOptions& options) {
  // An unknown name ends in an exception, never in an empty result; fetchTableFields() relies on
  // this to notice a table that is gone.
  auto table = catalogue_->findTable(name, options.value);
  if (!table) throw DriverError(DbErr_NoSuchTable, u"The data source has no table " + std::u16string(name) + u".");
  return table;
}

std::vector<Owned<DbFieldInfo>> Connection::fetchTableFields(const DbTableInfo& table,
                                                             std::span<DbParameterInfo* const>, DbValue* const*) {
  if (source_->isSqlite()) return fieldsOfLooseTypes(table);
  auto fields = catalogue_->fields(table);
  if (!fields.empty()) return fields;
  // The catalogue comes first, and the procedure is prepared only if it lists no fields.
  if (table.tableType == QETableType_StoredProc) return describeResult(table);
  // A table that is gone isn't taken for one without fields: it may be made anew.
  fetchTableInfo(textOf(table.qualifiedName), {.value = table.tableType});
  return {};
}

// SQLColumns of SQLite's driver looks through all tables, and leaves out computed columns. So the types come from a
// SELECT. That cuts names at a point and invents lengths for texts, so PRAGMA table_xinfo tells names and which have a
// length.
std::vector<Owned<DbFieldInfo>> Connection::fieldsOfLooseTypes(const DbTableInfo& table) {
  // Made before the lock is taken, so cancelQuery(nullptr) already finds the statement while this
  // call waits for the source.
  const Execution execution(*this);
  const std::shared_ptr<Statement>& result = execution.statement;
  const auto lock = source_->lock();
  const std::u16string name = quoteTable(dialect_, table);
  std::vector<Owned<DbFieldInfo>> fields;
  result->prepare(u"SELECT * FROM " + name);
  // The SELECT is only described and never executed, so the size of the table doesn't matter.
  result->describe();
  const std::vector<Column> columns = columnsOf(*result, {});

  Statement list(source_);
  list.prepare(u"PRAGMA table_xinfo(" + name + u")");
  list.execute();
  // Walks both lists in step: the number of fields made so far is the index of the SELECT's
  // column. With rows a, h (hidden) and b, a takes column 0, h is skipped without advancing, and b
  // takes column 1.
  while (fields.size() < columns.size() && list.fetch()) {
    const std::u16string fieldName = list.text(2).value_or(u"");
    // A declared type such as VARCHAR(20) keeps its size, while TEXT has no parenthesis and gets
    // size 0.
    const bool hasLength = list.text(3).value_or(u"").find(u'(') != std::u16string::npos;
    // Only 1 marks a column that SELECT * leaves out. Computed columns have 2 or 3 and must stay,
    // or the later names would shift to wrong types.
    if (list.number(7) == 1) continue;  // hidden
    SourceType type = columns[fields.size()].type();
    if (!hasLength) type.size = 0;
    Owned<DbFieldInfo>& field = fields.emplace_back();
    setText(field->name, fieldName);
    describeType(*field, type);
  }
  return fields;
}

// Many sources list no columns for what a procedure gives, but know them of a prepared call.
std::vector<Owned<DbFieldInfo>> Connection::describeResult(const DbTableInfo& procedure) {
  Owned<DbQueryDefinition> query;
  std::vector<Owned<DbTableInfo>> tables;
  tables.emplace_back(&procedure);
  query->tables = releaseList(std::move(tables), query->nTables);
  query->parameters = releaseList(catalogue_->parameters(procedure), query->parameterCount);
  // A procedure that returns a value is not prepared here, and is reported without fields.
  if (returnsValue(*query)) return {};
  const Execution execution(*this);
  const std::shared_ptr<Statement>& statement = execution.statement;
  const auto lock = source_->lock();
  try {
    statement->prepare(writeCall(dialect_, *query, argumentTypes(source_, dialect_, *query)).text);
    statement->describe();
  } catch (const DriverError&) {
    return {};  // it needs a plain call, whose columns are known only once it has run
  }
  return Rowset(statement, {}).fetchRowsetFields();
}

std::vector<Owned<DbParameterInfo>> Connection::fetchTableParameters(const DbTableInfo& table) {
  return catalogue_->parameters(table);
}

std::vector<Owned<DbIndexInfo>> Connection::fetchTableIndexes(const DbTableInfo& table) {
  return catalogue_->indexes(table);
}

std::vector<Owned<DbForeignKeyInfo>> Connection::getForeignKeyInfo(const DbTableInfo* primaryKeyTable,
                                                                   const DbTableInfo* foreignKeyTable) {
  return catalogue_->foreignKeys(primaryKeyTable, foreignKeyTable);
}

bool Connection::comparesTextsByLetter() {
  const auto lock = source_->lock();
  // The optional tells "not asked yet" from a remembered false, so a negative answer isn't asked
  // for again. The lock also guards this member.
  if (!comparesTextsByLetter_) comparesTextsByLetter_ = odbc::comparesTextsByLetter(source_);
  return *comparesTextsByLetter_;
}

// Remembers the answer for each column: the engine may bring back a command that was written by that answer.
Dialect::ColumnQuestion Connection::askedOnce(Dialect::ColumnQuestion ask) const {
  std::map<std::pair<std::u16string, std::u16string>, bool> answers;  // by table and column
  // The map lives in the returned function, so the questions about indexes and about case keep
  // separate answers.
  return [this, ask = std::move(ask), answers](const DbTableInfo& table, std::u16string_view column) mutable {
    const auto lock = source_->lock();
    // Column names are compared exactly here, so "Name" and "name" are asked separately.
    const std::pair key(quoteTable(dialect_, table), std::u16string(column));
    const auto known = answers.find(key);
    // If the question throws, nothing is stored and the next call asks again.
    return known != answers.end() ? known->second : answers.emplace(key, ask(table, column)).first->second;
  };
}

// ---- The rest ----

Owned<DbServerFunctionInfoList> Connection::getServerFunctionInfo(std::uint32_t flags) {
  constexpr std::uint32_t scalarFunctions = 1;
  constexpr std::uint32_t aggregateFunctions = 2;
  // The flags combine: 3 asks for both kinds, 2 for aggregates alone, and 0 for neither.
  return serverFunctions(*source_, flags & scalarFunctions, flags & aggregateFunctions);
}

std::u16string Connection::convertValueToString(const DbValue& value, std::uint32_t type, std::uint32_t,
                                                bool quoteStrings) {
  return writeLiteral(dialect_, value, type, quoteStrings);
}

ComPtr<IUnknown> Connection::getNativeConnectionPtr() { return make<NativeConnection>(source_); }

}  // namespace tv::odbc
