// How a connection runs queries, commands and procedures.

#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <algorithm>
#include <deque>
#include <ranges>
#include <set>

#include "driverkit/values.h"
#include "odbc/connection.h"
#include "odbc/overloads.h"
#include "odbc/parameter.h"
#include "odbc/sql/expression_writer.h"
#include "odbc/sql/literals.h"
#include "odbc/sql/subquery.h"

namespace tv::odbc {
namespace {

bool hasOutput(const DbQueryDefinition& query) {
  return std::ranges::any_of(std::span(query.parameters, query.parameterCount),
                             [](const DbParameterInfo* parameter) { return isOutput(*parameter); });
}

// Sources may give a procedure's output as a row behind all others, whose columns are called like the parameters.
bool isNamedLikeOutput(Rowset& rows, const DbQueryDefinition& query) {
  const std::vector<Owned<DbFieldInfo>> fields = rows.fetchRowsetFields();
  std::size_t column = 0;
  for (const DbParameterInfo* parameter : std::span(query.parameters, query.parameterCount)) {
    if (!isOutput(*parameter)) continue;
    if (column == fields.size()) return false;
    const bool isReturned = parameter == query.parameters[0] && returnsValue(query);
    if (!isReturned && !equalNoCase(textOf(parameter->name), textOf(fields[column]->name))) return false;
    ++column;
  }
  return column == fields.size();
}

bool hasConditionOn(const DbFieldInfo& field, const DbRangeInfoNode& criteria) {
  if (const DbFieldInfo* const tested = criteria.condition ? criteria.condition->field : nullptr)
    return tested->table == field.table && textOf(tested->name) == textOf(field.name);
  return std::ranges::any_of(std::span(criteria.children, criteria.childCount),
                             [&](const DbRangeInfoNode* child) { return child && hasConditionOn(field, *child); });
}

// Conditions on a column that has changed from numbers to texts find wrong rows: for MariaDB 'many' equals 0, and a
// join looks up no key that isn't a number.
void refuseConditionsOnFormerNumbers(const Rowset& rows, const DbQueryDefinition& query) {
  for (std::size_t i = 0; query.recordSelection && i < std::min<std::size_t>(query.fieldCount, rows.fields().size());
       ++i) {
    const DbFieldInfo& field = *query.fields[i];
    if (field.fieldKind == DbFieldKind_Database && isNumber(field.valueType) &&
        isText(valueTypeOf(rows.fields()[i].type())) && hasConditionOn(field, *query.recordSelection))
      throw DriverError(queryFailed, u"The field " + std::u16string(textOf(field.name)) +
                                         u" holds texts now, but is compared as a number. Update its table's fields.");
  }
}

// The expression that selects the whole value of the column called `name`. Some values lose a part on their way, unless
// the source itself writes them as texts. SQLite's last digit isn't always right, so it writes more than a number has.
std::u16string wholeValueOf(const Source& source, const Column& column, const std::u16string& name) {
  const SQLSMALLINT type = column.type().type;
  if (source.isSqlite() && column.valueType() == QENumberValue)
    return u"CASE typeof(" + name + u") WHEN 'real' THEN printf('%!.19g', " + name + u") ELSE " + name + u" END";
  if (source.isPostgres() && type == SQL_TYPE_DATE) return u"CAST(" + name + u" AS VARCHAR)";
  if (source.isPostgres() && type == SQL_TYPE_TIMESTAMP)
    return u"CAST(CAST(" + name + u" AS TIMESTAMP) AS VARCHAR)";  // without its zone
  return name;
}

// The command within another one, for which MariaDB announces the rows.
std::u16string withAnnouncedRows(const Dialect& dialect, std::u16string_view command) {
  return u"BEGIN NOT ATOMIC EXECUTE IMMEDIATE " + writeLiteral(dialect, *makeTextValue(command), QEStringValue, true) +
         u"; END";
}

// Takes the output parameters' values from their row: what sources write to the bound parameters may have another type.
void takeOutput(Rowset& row, const DriverQuery& query) {
  row.readRecord(DbRead_First, 0, true);
  DbHandle column = 0;
  for (std::size_t i = 0; query.parameterOutput && i < query.definition->parameterCount; ++i) {
    const DbParameterInfo& description = *query.definition->parameters[i];
    if (!isOutput(description)) continue;
    Variant read;
    row.readColumnValue(++column, description.valueType, 0, read);
    Owned<DbValue> value = outputOf(read);
    Owned<DbValue>::destroy(std::exchange(query.parameterOutput[i], value.release()));
  }
}

}  // namespace

std::u16string Connection::buildCommand(const DbQueryDefinition& query, const DbQueryOptionsBlock* options,
                                        bool forDisplay) {
  if (forDisplay) return writeQueryForDisplay(dialect_, query, options);
  SqlStatement sql = writeQuery(dialect_, query, options);
  const std::lock_guard lock(builtCommandMutex_);
  builtCommand_ = sql.parameters.empty() ? sql.text : std::u16string();
  return std::move(sql.text);
}

bool Connection::takeBuiltCommand(std::u16string_view text) {
  const std::lock_guard lock(builtCommandMutex_);
  return std::exchange(builtCommand_, {}) == text;
}

std::unique_ptr<DriverRowset> Connection::executeQuery(const DriverQuery& query) {
  const Execution execution(*this);
  const std::shared_ptr<Statement>& statement = execution.statement;
  // The engine may bring back the command that it had built for the definition.
  const bool hasDefinition = query.definition && query.type != QueryType_CommandText;
  SqlStatement sql;
  const std::u16string_view commandText = textOf(query.commandText);
  const bool isBuilt = hasDefinition && !commandText.empty() && takeBuiltCommand(commandText);
  if (hasDefinition && !isBuilt) sql = writeQuery(dialect_, *query.definition, query.options);
  const bool isOwn = isBuilt || commandText.empty() || commandText == sql.text;  // no text of the host's
  // The command's last line may be a comment, and PostgreSQL's driver writes more behind the command.
  if (isBuilt || !isOwn) sql = {std::u16string(commandText) + u'\n', {}};

  const auto lock = source_->lock();  // until the rowset has registered its rows as pending

  Rowset::Options options;
  options.scrolls = query.options && (query.options->scrollableCursorRequired || query.options->bookmarksRequired);
  options.maximumRecords = query.options ? query.options->maximumRecords : 0;
  if (options.maximumRecords) statement->trySetAttribute(SQL_ATTR_MAX_ROWS, options.maximumRecords);
  if (!sql.parameters.empty() && source_->isSqlite()) {
    options.values = std::make_shared<StoredValues>(source_, sql.parameters);
    const auto reference = [&](std::size_t first, std::size_t count) {
      return options.values->reference(first, count);
    };
    sql = {writeQuery(dialect_, *query.definition, query.options, reference).text, {}};
  }
  if (!hasDefinition) {
    if (source_->isSqlite()) sql.text = askForTypes(*statement, sql.text, options.untyped);
    if (source_->hidesRowsOf(sql.text)) sql.text = withAnnouncedRows(dialect_, sql.text);
  } else if (!callsProcedure(*query.definition)) {  // which gives all of its columns, in its own order
    for (const DbFieldInfo* field : std::span(query.definition->fields, query.definition->fieldCount)) {
      options.types.push_back(resultTypeOf(*field));
    }
    // Where only the driver knows of the limit, all rows are sorted. MariaDB's tells the server.
    if (isOwn && (source_->isSqlite() || source_->isPostgres()))
      sql.text += writeLimit(*query.definition, query.options);
  }
  std::unique_ptr<Rowset> rows = runCommand(statement, std::move(sql), query, options);
  if (!rows) rows = std::make_unique<Rowset>(statement, options);
  if (hasDefinition && query.type == QueryType_Tables && !source_->isSqlite())
    refuseConditionsOnFormerNumbers(*rows, *query.definition);
  return rows;
}

Connection::Execution::Execution(Connection& connection)
    : statement(std::make_shared<Statement>(connection.source_)), connection_(connection) {
  const std::lock_guard lock(connection_.executingMutex_);
  connection_.executing_.push_back(statement.get());
}

Connection::Execution::~Execution() {
  const std::lock_guard lock(connection_.executingMutex_);
  std::erase(connection_.executing_, statement.get());
}

std::unique_ptr<Rowset> Connection::run(const std::shared_ptr<Statement>& shared, const SqlStatement& sql,
                                        const DriverQuery& query, Rowset::Options& options) {
  Statement& statement = *shared;
  const bool isCall = query.definition && callsProcedure(*query.definition);
  const bool givesOutput = isCall && hasOutput(*query.definition);
  const bool hasDescriptions = isCall && query.definition->parameterCount == sql.parameters.size();
  std::deque<Parameter> parameters;
  for (const Owned<DbValue>& value : sql.parameters) {
    const std::size_t index = parameters.size();
    parameters.emplace_back(*source_, *value, hasDescriptions ? query.definition->parameters[index] : nullptr);
    parameters.back().bind(statement, static_cast<SQLUSMALLINT>(index + 1));
  }
  if (statement.parameterCount() > parameters.size())  // PostgreSQL's driver may run it all the same
    throw DriverError(queryFailed, u"The command has a parameter without a value. Give each of them one.");
  if (source_->isPostgres() || source_->isSqlite()) executeForTexts(statement, sql.text, options);
  else statement.execute();
  // The first result has the rows, and the last one may be the output.
  std::unique_ptr<Rowset> rows, last;
  bool endsWithOutput = false;
  for (bool hasResult = givesOutput && statement.columnCount(); hasResult; hasResult = statement.nextResult()) {
    if (!rows) rows = std::move(last);
    last = std::make_unique<Rowset>(shared, rows ? Rowset::Options() : options);
    const bool mayBeOutput = isNamedLikeOutput(*last, *query.definition);
    if (!rows || mayBeOutput) last->detach();
    endsWithOutput = mayBeOutput && last->getNRecords() == 1;
  }
  statement.call(SQLFreeStmt, SQLUSMALLINT{SQL_RESET_PARAMS});
  for (std::size_t i = 0; query.parameterOutput && i < parameters.size(); ++i) {
    if (parameters[i].isOutput()) query.parameterOutput[i] = parameters[i].result().release();
  }
  if (endsWithOutput) takeOutput(*last, query);
  if (rows || !last) return rows;
  return endsWithOutput ? std::make_unique<Rowset>(std::make_shared<Statement>(source_), Rowset::Options())
                        : std::move(last);
}

// PostgreSQL's driver loses infinity, years before Christ and long ones, and takes long for other dates. SQLite's gives
// 15 digits of a floating number, which then isn't the same to another source.
void Connection::executeForTexts(Statement& statement, const std::u16string& text, Rowset::Options& options) {
  const auto mayNeedText = [&](std::uint32_t type) {
    return source_->isSqlite() ? type == QENumberValue : isDateOrTime(type);
  };
  if (!options.types.empty() && std::ranges::none_of(options.types, mayNeedText))
    return statement.executeInPortions(text);
  statement.describe();
  std::vector<Column> columns = columnsOf(statement, options.types);
  std::u16string names, values;
  bool hasTexts = false;
  for (const Column& column : columns) {
    const std::u16string_view comma = names.empty() ? u"" : u", ";
    const std::u16string name = u"c" + toText(static_cast<std::int64_t>(&column - columns.data()));
    const std::u16string value = wholeValueOf(*source_, column, name);
    hasTexts |= value != name;
    names.append(comma).append(name);
    values.append(comma).append(value);
  }
  if (!hasTexts) return statement.executeInPortions(text);
  bool mayHaveRun = false;
  try {
    const std::u16string query = selectFrom(text, names, values);
    statement.prepare(query);
    mayHaveRun = true;
    if (text.starts_with(u"{call ")) statement.executeWithoutCursor();  // what it writes is there at once
    else statement.executeInPortions(query);
    options.columns = std::move(columns);
  } catch (const DriverError&) {
    if (mayHaveRun && !statement.wasNotUnderstood() && !statement.wasNotSupported()) throw;
    statement.prepare(text);  // the command can't stand in a subquery: run it as it is
    statement.executeInPortions(text);
  }
}

std::unique_ptr<Rowset> Connection::runCommand(const std::shared_ptr<Statement>& statement, SqlStatement sql,
                                               const DriverQuery& query, Rowset::Options& options) {
  const bool isCall = query.definition && callsProcedure(*query.definition);
  // PostgreSQL's driver finds no function with output, and loses dates of it.
  if (isCall && source_->isPostgres() && hasOutput(*query.definition))
    return runPlainCall(statement, query, options, {}, false);
  if (isCall && !sql.parameters.empty())
    sql = writeCall(dialect_, *query.definition, argumentTypes(source_, dialect_, *query.definition));
  bool mayHaveRun = false;
  try {
    statement->prepare(sql.text);
    if (isCall) statement->describe();
    mayHaveRun = true;
    return run(statement, sql, query, options);
  } catch (const DriverError& error) {
    if (!isCall || !statement->wasNotUnderstood()) throw;
    return runPlainCall(statement, query, options, error, mayHaveRun);
  }
}

// Not every source knows ODBC's call for all that it can call. So a SELECT is tried, which only runs functions, and
// then a CALL. The CALL is left out if the procedure may have run already, and failed at a command of its own.
std::unique_ptr<Rowset> Connection::runPlainCall(const std::shared_ptr<Statement>& statement, const DriverQuery& query,
                                                 Rowset::Options& options, std::optional<DriverError> failure,
                                                 bool mayHaveRun) {
  const std::vector<std::u16string> types = argumentTypes(source_, dialect_, *query.definition);
  // With a cursor, an argument has the type of its value, whatever the procedure takes.
  const Source::ChangedSetting withoutCursors(*source_, Source::UseDeclareFetch, false);
  for (const bool isQuery : {true, false}) {
    statement->restart();
    bool isKnown = !isQuery || returnsValue(*query.definition);
    try {
      const SqlStatement sql = writePlainCall(dialect_, *query.definition, isQuery, types);
      statement->prepare(sql.text);
      if (!isKnown) statement->describe();
      isKnown = true;
      return run(statement, sql, query, options);
    } catch (const DriverError& error) {
      const bool isNoFunction = !isKnown && statement->wasNotUnderstood();
      if (isNoFunction && mayHaveRun) throw *failure;
      if (!isNoFunction && !failure) throw;
      if (!isNoFunction) throw DriverError(error.status(), error.texts()[0], failure->texts());
      if (!failure) failure = error;
    }
  }
  return nullptr;
}

// SQLite knows the type of an expression's value, but none of the column. Its driver doesn't tell either.
std::u16string Connection::askForTypes(Statement& statement, const std::u16string& text,
                                       std::vector<std::size_t>& untyped) const {
  statement.prepare(text);
  statement.describe();
  std::u16string names, columns, types;
  for (std::size_t i = 0; i < statement.columnCount(); ++i) {
    const auto ordinal = static_cast<SQLUSMALLINT>(i + 1);
    const std::u16string name = u"c" + toText(static_cast<std::int64_t>(i));
    const std::u16string_view comma = i ? u", " : u"";
    names.append(comma).append(name);
    columns.append(comma).append(name) +=
        u" AS " + quoteIdentifier(dialect_, statement.attributeText(ordinal, SQL_DESC_LABEL));
    if (!statement.attributeText(ordinal, SQL_DESC_TABLE_NAME).empty()) continue;
    untyped.push_back(i);
    types += u", typeof(" + name + u")";
  }
  if (untyped.empty()) return text;

  std::u16string typed = selectFrom(text, names, columns + types);
  try {
    statement.prepare(typed);
    return typed;
  } catch (const DriverError&) {  // it is no query, but something like a PRAGMA
    untyped.clear();
    return text;
  }
}

void Connection::cancelQuery(DriverRowset* rowset) {
  if (rowset) return static_cast<Rowset*>(rowset)->cancel();
  const std::lock_guard lock(executingMutex_);  // statements that begin later aren't canceled
  // The latest first: statements that wait for the running one must not begin when it ends.
  for (Statement* const statement : executing_ | std::views::reverse) statement->cancel();
}

void Connection::parseExpressionOnServer(DbFieldInfo& field, std::span<DbTableInfo* const> tables) {
  std::u16string text = u"SELECT " + std::u16string(textOf(field.expressionText));
  std::set<std::u16string> named;  // hosts may have several objects for one table
  for (const DbTableInfo* table : tables) {
    std::u16string name = quoteTable(dialect_, *table);
    const std::u16string_view alias = textOf(table->alias);
    if (!alias.empty()) name += u" " + quoteIdentifier(dialect_, alias);
    if (named.insert(name).second) text += (named.size() == 1 ? u" FROM " : u", ") + name;
  }
  const Execution execution(*this);
  const std::shared_ptr<Statement>& statement = execution.statement;
  const auto lock = source_->lock();
  Rowset::Options options;
  if (source_->isSqlite()) {
    text = askForTypes(*statement, text, options.untyped);
    statement->prepare(text);
    run(statement, {text, {}}, {}, options);
  } else {
    statement->prepare(text);
    statement->describe();
  }
  const std::vector<Owned<DbFieldInfo>> fields = Rowset(statement, options).fetchRowsetFields();
  if (fields.size() != 1) throw DriverError(queryFailed, u"The expression doesn't give one value.");
  const Owned<DbFieldInfo>& description = fields[0];
  field.valueType = description->valueType;
  field.fieldSize = description->fieldSize;
  field.attributes = description->attributes;
  field.precision = description->precision;
}

}  // namespace tv::odbc
