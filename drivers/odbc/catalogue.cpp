/*
 * Asks an ODBC source what it holds and turns the rows of the catalogue functions into records of
 * tables, procedures, fields, parameters, indexes and foreign keys. A name is completed by nameOf
 * or findTable and made a pattern where ODBC takes one. Rows of tables, procedures and columns are
 * then checked with isOf, because a pattern may match more than was meant. fields() and
 * parameters() both pick from columns(), and foreignKeys() may need indexes() to learn a key's
 * columns. What the source can do is asked once, in the constructor, and each query has a
 * Statement of its own.
 */
#include "odbc/catalogue.h"

#include <tvplatform/text.h>
#include <tvqe/tables.h>

#include <algorithm>
#include <set>
#include <tuple>

#include "driverkit/like_pattern.h"
#include "odbc/statement.h"
#include "odbc/value_types.h"

namespace tv::odbc {
namespace {

using Pattern = std::optional<std::u16string_view>;

// A word in a source's name for a type of table, and the type that it means. Names without such a word mean base
// tables.
struct TypeName {
  std::u16string_view part;
  QETableTypeEnum type;
};
// The first match wins, so the order counts: SYSTEM VIEW means a system table, MATERIALIZED VIEW a
// view.
constexpr TypeName typeNames[] = {{u"SYSTEM", QETableType_SystemTable},
                                  {u"VIEW", QETableType_View},
                                  {u"SYNONYM", QETableType_Synonym},
                                  {u"ALIAS", QETableType_Alias}};

QETableTypeEnum tableTypeOf(std::u16string_view name) {
  const auto found =
      std::ranges::find_if(typeNames, [&](const TypeName& known) { return name.find(known.part) != name.npos; });
  return found == std::end(typeNames) ? QETableType_BaseTable : found->type;
}

// For each COLUMN_TYPE of SQLProcedureColumns; 0 for a column of the result.
constexpr std::uint32_t parameterDirections[] = {QEInputParameter,  QEInputParameter,      QEInputOutputParameter, 0,
                                                 QEOutputParameter, QEReturnValueParameter};

// Null, unlike an empty text, tells ODBC not to restrict by this argument. The result is only a
// view of the text, which must outlive the call that it is passed to.
Pattern orAny(const std::u16string& pattern) { return pattern.empty() ? std::nullopt : Pattern(pattern); }
// For arguments that take a plain name and no pattern; null says that the name isn't given.
Pattern orNone(const std::u16string& name) { return orAny(name); }

std::u16string textOr(std::optional<std::u16string> text) { return std::move(text).value_or(std::u16string()); }

enum class LetterCase { Any, Same };

// Whether `found` has the wanted name. Sources take names as patterns, and so may list other tables, too.
bool isOf(const TableName& wanted, const TableName& found, LetterCase letterCase = LetterCase::Any) {
  // An empty wanted part accepts anything. An empty found part doesn't match a wanted one that is
  // filled, except for the catalogue below.
  const auto matches = [&](const std::u16string& name, const std::u16string& other) {
    return name.empty() || (letterCase == LetterCase::Same ? name == other : equalNoCase(name, other));
  };
  // PostgreSQL's driver doesn't tell the catalogue of procedures: there is only one.
  return (found.catalog.empty() || matches(wanted.catalog, found.catalog)) && matches(wanted.schema, found.schema) &&
         matches(wanted.name, found.name);
}

// The record owns each text as soon as it is made.
void setTexts(char16_t**& list, std::uint32_t& count, const std::vector<std::u16string>& texts) {
  if (texts.empty()) return;
  // The list starts with null pointers and the count grows with each text, so a list that is only
  // partly filled when newText throws can still be freed by its count.
  list = new char16_t* [texts.size()] {};
  for (count = 0; count < texts.size(); ++count) list[count] = newText(texts[count]);
}

Owned<DbTableInfo> describe(const TableName& table, std::uint32_t type, std::u16string_view description) {
  Owned<DbTableInfo> info;
  setText(info->name, table.name);
  setText(info->qualifiedName, table.qualifiedName());
  setText(info->description, description);
  info->tableType = type;
  info->isLinkable = type != QETableType_StoredProc;
  setTexts(info->qualifiers, info->qualifierCount, table.qualifiers());
  return info;
}

Owned<DbNameList> makeQualifier(std::u16string_view name) {
  Owned<DbNameList> qualifier;
  setText(qualifier->name, name);
  return qualifier;
}

// Some ODBC drivers describe a column less exactly in their catalogue than in a result.
void correct(SourceType& type) {
  const std::u16string name = toLower(type.name);
  // Replaces what the type said before. PostgreSQL's oid and xid are unsigned, though their names
  // don't say so.
  type.isUnsigned = name.find(u"unsigned") != name.npos || name == u"oid" || name == u"xid";
  // MariaDB's driver takes floating numbers with a limit of digits for decimal ones.
  const bool isFloat = name.starts_with(u"float");
  if (type.type != SQL_DECIMAL || !(isFloat || name.starts_with(u"double"))) return;
  // A float(7,2) that was told as SQL_DECIMAL becomes SQL_REAL here, and its 2 digits are
  // forgotten.
  type.type = isFloat ? SQL_REAL : SQL_DOUBLE;
  type.digits = 0;
}

}  // namespace

// A level counts only if it may stand before a table's name in statements that read or change
// data. readName empties the parts of the other levels, so names made from its rows leave them
// out.
TableLevels tableLevels(const Source& source) {
  return {(source.number(SQL_CATALOG_USAGE) & SQL_CU_DML_STATEMENTS) != 0,
          (source.number(SQL_SCHEMA_USAGE) & SQL_SU_DML_STATEMENTS) != 0};
}

// SQLite opens a file without reading it, so a file that is no database fails only at the first
// query that needs its content. Asking for the schema version brings that error out before
// anything is listed.
void checkIsReadable(const std::shared_ptr<Source>& source) {
  if (!source->isSqlite()) return;
  Statement statement(source);
  statement.prepare(u"PRAGMA schema_version");
  statement.execute();
  statement.fetch();
}

// The other members are initialised from source_, not from the parameter, which has been moved
// from. So source_ must be declared before them in the class.
Catalogue::Catalogue(std::shared_ptr<Source> source)
    : source_(std::move(source)),
      levels_(tableLevels(*source_)),
      patternEscape_(source_->text(SQL_SEARCH_PATTERN_ESCAPE)),
      hasProcedures_(source_->text(SQL_PROCEDURES) == u"Y") {}

std::vector<Owned<DbNameList>> Catalogue::qualifiers(const DbNameList* parent) const {
  std::vector<Owned<DbNameList>> result;
  // 0 is the top, 1 lies below one qualifier, 2 is anything deeper. With both levels, 0 lists the
  // catalogues and 1 the schemas; with schemas alone, 0 lists these. Other depths give an empty
  // list.
  const std::size_t depth = parent ? parent->parent ? 2 : 1 : 0;
  if (depth == 0 && levels_.hasCatalogs) {
    Statement statement(source_);
    // A catalogue of % with empty texts for the rest makes SQLTables list catalogues instead of
    // tables. The empty texts must not become null, as orAny would make them, since null means no
    // restriction.
    statement.callWithTexts(SQLTablesW, SQLTables, Pattern(u"%"), Pattern(u""), Pattern(u""), Pattern(u""));
    while (statement.fetch()) result.push_back(makeQualifier(textOr(statement.text(1))));
  } else if (levels_.hasSchemas && depth == (levels_.hasCatalogs ? 1 : 0)) {
    for (const std::u16string& schema : schemas()) result.push_back(makeQualifier(schema));
  }
  return result;
}

std::vector<std::u16string> Catalogue::schemas() const {
  std::vector<std::u16string> result;
  Statement statement(source_);
  // The same special form for schemas, whose names come in column 2.
  statement.callWithTexts(SQLTablesW, SQLTables, Pattern(u""), Pattern(u"%"), Pattern(u""), Pattern(u""));
  while (statement.fetch()) result.push_back(textOr(statement.text(2)));
  return result;
}

std::vector<Owned<DbTableInfo>> Catalogue::tables(const DbFetchTableOptions* options, const DbNameList* qualifier,
                                                  bool onlyDirect) const {
  std::vector<std::u16string> path;
  for (const DbNameList* level = qualifier; level; level = level->parent) {
    // The chain runs from the innermost qualifier outwards, so each one goes to the front: schema
    // public below catalogue sales gives sales, public.
    path.emplace(path.begin(), textOf(level->name));
  }
  // As long as a level is missing, there are further qualifiers at this place but no tables.
  if (onlyDirect && path.size() < std::size_t{levels_.hasCatalogs} + levels_.hasSchemas) return {};
  Wanted wanted;
  if (levels_.hasCatalogs && !path.empty()) {
    wanted.name.catalog = path.front();
    path.erase(path.begin());
  }
  // With the catalogue taken off, the front is the schema, as it is from the start in a source
  // without catalogues.
  if (!path.empty()) wanted.name.schema = path.front();
  if (options) {
    wanted.namePattern = textOf(options->tableNamePattern);
    if (levels_.hasSchemas) wanted.ownerPattern = textOf(options->ownerNamePattern);
    wanted.maximum = options->maximumTables;
    for (std::size_t i = 0; i < std::size(options->includeType); ++i) {
      // The flags of the options begin with the type numbered 1, whereas includesType has the type
      // itself as its index.
      wanted.includesType[i + 1] = options->includeType[i] == 1;
    }
  }

  std::vector<Owned<DbTableInfo>> result;
  // Both add to the same list, so the maximum holds for tables and procedures together, and tables
  // come first.
  listTables(wanted, result);
  listProcedures(wanted, result);
  return result;
}

// The source's own names of the wanted types of tables, as the list that SQLTables takes.
std::u16string Catalogue::tableTypes(const Wanted& wanted) const {
  std::set<std::u16string> names{u"SYSTEM TABLE"};  // not every source lists it
  Statement statement(source_);
  statement.callWithTexts(SQLTablesW, SQLTables, Pattern(u""), Pattern(u""), Pattern(u""), Pattern(u"%"));
  while (statement.fetch()) names.insert(textOr(statement.text(4)));

  std::u16string result;
  for (const std::u16string& name : names) {
    // For base tables and views the result may be 'TABLE','VIEW'. It is empty when the source has
    // no type that is wanted.
    if (name.empty() || !wanted.includesType[tableTypeOf(name)]) continue;
    if (!result.empty()) result += u',';
    result += u'\'' + name + u'\'';
  }
  return result;
}

// The name that was asked for is compared without regard to case. The patterns from the options
// are not sent to the source but applied here, row by row; an empty one accepts everything.
bool Catalogue::isWanted(const TableName& table, const Wanted& wanted) const {
  const auto matches = [](std::u16string_view name, std::u16string_view pattern) {
    return pattern.empty() || MatchLikePattern(name, pattern, false, sqlWildcards);
  };
  return isOf(wanted.name, table) && matches(table.name, wanted.namePattern) &&
         matches(table.schema, wanted.ownerPattern);
}

void Catalogue::listTables(const Wanted& wanted, std::vector<Owned<DbTableInfo>>& tables) const {
  checkIsReadable(source_);
  const std::u16string types = tableTypes(wanted);
  if (types.empty()) return;
  const TableName pattern = patternOf(wanted.name);
  Statement statement(source_);
  statement.callWithTexts(SQLTablesW, SQLTables, orAny(pattern.catalog), orAny(pattern.schema), orAny(pattern.name),
                          Pattern(types));
  // The limit is tested before the next fetch and counts only the rows that were kept. A maximum
  // of 0 means no limit.
  while ((!wanted.maximum || tables.size() < wanted.maximum) && statement.fetch()) {
    const TableName table = readName(statement, 1);
    if (!isWanted(table, wanted)) continue;
    const QETableTypeEnum type = tableTypeOf(textOr(statement.text(4)));
    tables.push_back(describe(table, type, textOr(statement.text(5))));
  }
}

// Sources list the procedures of their system schemas, too, though they don't list these schemas.
void Catalogue::listProcedures(const Wanted& wanted, std::vector<Owned<DbTableInfo>>& tables) const {
  if (!hasProcedures_ || !wanted.includesType[QETableType_StoredProc]) return;
  const std::vector<std::u16string> userSchemas = levels_.hasSchemas ? schemas() : std::vector<std::u16string>();
  const TableName pattern = patternOf(wanted.name);
  Statement statement(source_);
  // The catalogue goes as it is, since SQLProcedures takes patterns only for the schema and the
  // name. SQLTables takes one for the catalogue, too.
  statement.callWithTexts(SQLProceduresW, SQLProcedures, orAny(wanted.name.catalog), orAny(pattern.schema),
                          orAny(pattern.name));
  std::set<std::u16string> known;
  while ((!wanted.maximum || tables.size() < wanted.maximum) && statement.fetch()) {
    const TableName procedure = readName(statement, 1);
    if (!isWanted(procedure, wanted)) continue;
    if (levels_.hasSchemas && !std::ranges::count(userSchemas, procedure.schema)) continue;
    // Procedures that share a name and differ in their parameters come as one row each; only the
    // first is listed.
    const bool isOverload = !known.insert(procedure.qualifiedName()).second;
    if (!isOverload) tables.push_back(describe(procedure, QETableType_StoredProc, textOr(statement.text(7))));
  }
}

// Expects the catalogue, the schema and the name in three columns side by side, beginning with the
// given one. This holds for all catalogue functions used here.
TableName Catalogue::readName(Statement& statement, SQLUSMALLINT column) const {
  TableName name{textOr(statement.text(column)), textOr(statement.text(column + 1)),
                 textOr(statement.text(column + 2))};
  if (!levels_.hasCatalogs) name.catalog.clear();
  if (!levels_.hasSchemas) name.schema.clear();
  return name;
}

// Sources differ in how an escape character within a name is escaped, so the pattern matches any character there.
std::u16string Catalogue::patternOf(std::u16string_view name) const {
  // With a backslash as the escape character, a_b\c becomes a\_b_c: the underscore is escaped and
  // the backslash turns into a wildcard. A source without an escape character gets underscores as
  // wildcards, too. The surplus matches are sorted out by isOf.
  std::u16string result;
  for (const char16_t character : name) {
    const bool isEscape = patternEscape_ == std::u16string_view(&character, 1);
    if (character == u'_' || character == u'%') result += patternEscape_;
    result += isEscape ? u'_' : character;
  }
  return result;
}

TableName Catalogue::patternOf(const TableName& name) const {
  return {patternOf(name.catalog), patternOf(name.schema), patternOf(name.name)};
}

std::u16string Catalogue::currentCatalog() const {
  if (!levels_.hasCatalogs) return {};
  if (!source_->isMariaDbOrMySql()) return source_->text(SQL_DATABASE_NAME);
  Statement statement(source_);  // where there is none, its driver has a name for it
  statement.prepare(u"SELECT DATABASE()");
  statement.execute();
  return statement.fetch() ? textOr(statement.text(1)) : std::u16string();
}

// Gives the places where a table may lie. Mostly that is the one name with its catalogue filled
// in; for a plain name in PostgreSQL it is one name for each schema of the search path, in the
// order of the search.
std::vector<TableName> Catalogue::fullNames(TableName name) const {
  if (name.catalog.empty()) name.catalog = currentCatalog();
  if (!source_->isPostgres() || !name.schema.empty()) return {std::move(name)};
  // A name like pg_class is looked for in pg_catalog, too, but one like orders is not.
  const bool mayBeOfSystem = toLower(name.name).starts_with(u"pg_");
  std::vector<TableName> names;
  // In a single round trip: neither prepared nor read through a cursor.
  const auto lock = source_->lock();
  const Source::ChangedSetting withoutCursors(*source_, Source::UseDeclareFetch, false);
  Statement statement(source_);
  statement.callWithTexts(SQLExecDirectW, SQLExecDirect, Pattern(u"SELECT unnest(current_schemas(true))"));
  while (statement.fetch()) {
    std::u16string schema = textOr(statement.text(1));
    if (mayBeOfSystem || schema != u"pg_catalog") names.push_back({name.catalog, std::move(schema), name.name});
  }
  return names;
}

// Type 0 looks for everything; the type of a procedure finds only procedures, and other types find
// whatever is not a procedure. The type that was asked for matters once more when several matches
// are equally close.
std::optional<Owned<DbTableInfo>> Catalogue::findTable(std::u16string_view name, std::uint32_t type) const {
  Wanted wanted;
  // A view may have taken the place of a table since, but procedures have names of their own.
  for (std::size_t i = 1; i < std::size(wanted.includesType); ++i)
    wanted.includesType[i] = type == 0 || (type == QETableType_StoredProc) == (i == QETableType_StoredProc);
  const TableName parsed = TableName::parse(name, levels_);
  std::vector<TableName> tables{parsed};
  // What looks like a qualified name may be a plain one with dots.
  if (const TableName plain{{}, {}, std::u16string(name)}; plain != parsed) tables.push_back(plain);
  for (const TableName& table : tables) {
    if (table.name.empty()) continue;  // an empty name would match every table
    const std::vector<TableName> names = fullNames(table);
    // All places are searched for tables before any is searched for procedures, and the parsed
    // name goes before the plain one. The first list with a match ends the search, so an earlier
    // schema hides a later one.
    for (const auto list : {&Catalogue::listTables, &Catalogue::listProcedures}) {
      for (const TableName& fullName : names) {
        wanted.name = fullName;
        std::vector<Owned<DbTableInfo>> found;
        (this->*list)(wanted, found);
        const auto closeness = [&](const Owned<DbTableInfo>& info) {
          const bool isExact = isOf(fullName, TableName::of(*info, levels_), LetterCase::Same);
          // Compared from left to right: the whole name in the same letter case, then the table's
          // own name in it, then the type. Of orders and Orders, a search for Orders takes the
          // second, whichever comes first.
          return std::tuple(isExact, textOf(info->name) == table.name, info->tableType == type);
        };
        if (!found.empty()) return std::move(*std::ranges::max_element(found, {}, closeness));
      }
    }
  }
  return std::nullopt;
}

TableName Catalogue::nameOf(const DbTableInfo& table) const {
  TableName name = TableName::of(table, levels_);
  // PostgreSQL's driver looks for a plain name in the first schema only.
  if (!source_->isPostgres() || !name.schema.empty()) return name;
  const auto found = findTable(name.qualifiedName(), table.tableType);
  // When nothing is found, the plain name is used after all, and the caller's query decides.
  return found ? TableName::of(**found, levels_) : name;
}

std::vector<Catalogue::Column> Catalogue::columns(const DbTableInfo& table) const {
  const TableName name = nameOf(table);
  const TableName pattern = patternOf(name);  // ODBC takes the catalogue's name as it is, not as a pattern
  const bool isProcedure = table.tableType == QETableType_StoredProc;
  Statement statement(source_);
  if (isProcedure) {
    statement.callWithTexts(SQLProcedureColumnsW, SQLProcedureColumns, orAny(name.catalog), orAny(pattern.schema),
                            Pattern(pattern.name), Pattern());
  } else {
    statement.callWithTexts(SQLColumnsW, SQLColumns, orAny(name.catalog), orAny(pattern.schema), Pattern(pattern.name),
                            Pattern());
  }

  std::vector<Column> result;
  bool isExact = false;  // the table's name matches in letter case, too; not every source tells cases apart
  std::int64_t lastOrdinal = -1;
  while (statement.fetch()) {
    const TableName found = readName(statement, 1);
    const bool isSame = isOf(name, found, LetterCase::Same);
    // Rows of tables that differ only in case are taken until the first exact one comes, which
    // throws them out. Asked for Orders, a source may send the columns of orders first; from the
    // first row of Orders on, only its rows count. Without an exact match the others stay.
    if (!isExact && isSame) {
      result.clear();
      isExact = true;
    }
    if (!isOf(name, found) || (isExact && !isSame)) continue;
    Column column;
    // Columns 1 to 3 held the name. Procedures have one column more, the kind, which moves all
    // later ones to the right; so the number runs along instead of being fixed.
    SQLUSMALLINT next = 4;
    column.name = textOr(statement.text(next++));
    if (isProcedure) column.kind = statement.number(next++).value_or(SQL_PARAM_TYPE_UNKNOWN);
    column.type.type = static_cast<SQLSMALLINT>(statement.number(next++).value_or(SQL_UNKNOWN_TYPE));
    column.type.name = textOr(statement.text(next++));
    column.type.size = statement.number(next++).value_or(0);
    ++next;  // the length in bytes
    column.type.digits = statement.number(next++).value_or(0);
    ++next;  // the radix
    // A source that doesn't know, or gives no answer, is taken to allow nulls.
    column.isNullable = statement.number(next++) != SQL_NO_NULLS;
    column.description = textOr(statement.text(next));
    if (isProcedure) {
      // The ordinals start again at the next procedure of that name, which has other parameters. Columns of the result
      // may have no ordinals.
      const bool isOfResult = column.kind == SQL_RESULT_COL;
      const bool isBehindResult = !result.empty() && result.back().kind == SQL_RESULT_COL;
      const std::int64_t ordinal = statement.number(18).value_or(lastOrdinal + 1);
      // Ordinals 1, 2, 1 mean that the third row belongs to the next procedure, and so does a
      // parameter that follows a column of the result. lastOrdinal starts at -1, so that a return
      // value with the ordinal 0 gets through. A missing ordinal counts as the next one.
      if (!isOfResult && (isBehindResult || ordinal <= lastOrdinal)) break;
      if (!isOfResult) lastOrdinal = ordinal;
    }
    correct(column.type);
    result.push_back(std::move(column));
  }
  return result;
}

// citext is PostgreSQL's type for texts that are compared without regard to case. The column's
// name has to match exactly. Each call queries the source for all columns of the table.
bool Catalogue::ignoresCase(const DbTableInfo& table, std::u16string_view column) const {
  return std::ranges::any_of(columns(table),
                             [&](const Column& known) { return known.name == column && known.type.name == u"citext"; });
}

std::vector<Owned<DbFieldInfo>> Catalogue::fields(const DbTableInfo& table) const {
  std::vector<Owned<DbFieldInfo>> result;
  for (const Column& column : columns(table)) {
    if (column.kind != SQL_RESULT_COL) continue;
    // A single nameless column empties the whole list, so callers never get a part of the fields.
    if (column.name.empty()) return {};  // PostgreSQL's driver gives it the type of a parameter
    Owned<DbFieldInfo>& field = result.emplace_back();
    setText(field->name, column.name);
    setText(field->description, column.description);
    describeType(*field, column.type);
  }
  return result;
}

std::vector<Owned<DbParameterInfo>> Catalogue::parameters(const DbTableInfo& table) const {
  std::vector<Owned<DbParameterInfo>> result;
  if (table.tableType != QETableType_StoredProc) return result;
  for (const Column& column : columns(table)) {
    // The kind comes from the source, so its range is checked before it serves as an index. The 0
    // in the table keeps columns of the result out.
    const bool isParameter =
        column.kind >= 0 && column.kind < std::ssize(parameterDirections) && parameterDirections[column.kind];
    if (!isParameter) continue;
    Owned<DbParameterInfo>& parameter = result.emplace_back();
    setText(parameter->name, column.name);
    setText(parameter->description, column.description);
    describeType(*parameter, column.type);
    parameter->direction = parameterDirections[column.kind];
    parameter->isNullable = column.isNullable;
    parameter->allowsDiscreteValues = 1;
  }
  return result;
}

std::vector<Catalogue::Index> Catalogue::indexes(const TableName& table) const {
  // This name stays if the source has none for the key.
  Index primaryKey{u"PRIMARY KEY"};
  {
    Statement statement(source_);
    statement.callWithTexts(SQLPrimaryKeysW, SQLPrimaryKeys, orNone(table.catalog), orNone(table.schema),
                            orNone(table.name));
    while (statement.fetch()) {
      primaryKey.columns.push_back(textOr(statement.text(4)));
      const std::u16string keyName = textOr(statement.text(6));
      if (!keyName.empty()) primaryKey.name = keyName;
    }
  }

  std::vector<Index> indexes;
  {
    Statement statement(source_);
    statement.callWithTexts(SQLStatisticsW, SQLStatistics, orNone(table.catalog), orNone(table.schema),
                            orNone(table.name), SQL_INDEX_ALL, SQL_QUICK);
    while (statement.fetch()) {
      // The source tells whether values may repeat, so SQL_FALSE means unique.
      const bool isUnique = statement.number(4) == SQL_FALSE;
      std::u16string indexName = textOr(statement.text(6));
      // Such a row has statistics of the table as a whole and belongs to no index.
      if (statement.number(7) == SQL_TABLE_STAT) continue;
      // Each row is one column of an index. Position 1 begins a new index, and so does a change of
      // name; other rows add their column to the last index.
      const bool isNext = statement.number(8) == 1 || indexes.empty() || indexes.back().name != indexName;
      if (isNext) indexes.push_back({std::move(indexName), isUnique});
      indexes.back().columns.push_back(textOr(statement.text(9)));
    }
  }

  // Some sources list the primary key's columns in the table's order; the key's index has them in the key's order.
  for (Index& index : indexes) {
    // The order of the columns is ignored here, so a unique index on b, a is that of a key listed
    // as a, b, and keeps its own order. Without a primary key nothing matches, because each index
    // has at least one column.
    index.isPrimaryKey = index.isUnique && std::ranges::is_permutation(index.columns, primaryKey.columns);
  }
  // A key may have no index in the list, as with SQLite's INTEGER PRIMARY KEY, which is the row's
  // own number. Then the key itself is put in front as an index.
  if (!primaryKey.columns.empty() && std::ranges::none_of(indexes, &Index::isPrimaryKey)) {
    primaryKey.isPrimaryKey = true;
    indexes.insert(indexes.begin(), primaryKey);
  }
  return indexes;
}

std::vector<Owned<DbIndexInfo>> Catalogue::indexes(const DbTableInfo& table) const {
  checkIsReadable(source_);
  std::vector<Owned<DbIndexInfo>> result;
  for (const Index& index : indexes(nameOf(table))) {
    Owned<DbIndexInfo>& info = result.emplace_back();
    setText(info->name, index.name);
    setTexts(info->fieldNames, info->fieldCount, index.columns);
    info->isPrimaryKey = index.isPrimaryKey;
    info->hasUniqueValues = index.isUnique;
  }
  return result;
}

std::vector<Owned<DbForeignKeyInfo>> Catalogue::foreignKeys(const DbTableInfo* primaryKeyTable,
                                                            const DbTableInfo* foreignKeyTable) const {
  struct Key {
    std::u16string primaryKeyName;
    std::u16string foreignKeyName;
    TableName primaryKeyTable;
    TableName foreignKeyTable;
    std::vector<std::u16string> primaryKeyColumns;
    std::vector<std::u16string> foreignKeyColumns;
  };
  if (!primaryKeyTable && !foreignKeyTable) return {};  // no source tells all of its keys at once
  checkIsReadable(source_);
  // With only the first table, the source lists the keys of other tables that refer to it; with
  // only the second, that table's own keys; with both, the keys between them.
  const TableName primary = primaryKeyTable ? nameOf(*primaryKeyTable) : TableName();
  const TableName foreign = foreignKeyTable ? nameOf(*foreignKeyTable) : TableName();
  Statement statement(source_);
  statement.callWithTexts(SQLForeignKeysW, SQLForeignKeys, orNone(primary.catalog), orNone(primary.schema),
                          orNone(primary.name), orNone(foreign.catalog), orNone(foreign.schema), orNone(foreign.name));

  std::vector<Key> keys;
  while (statement.fetch()) {
    Key row;
    row.primaryKeyTable = readName(statement, 1);
    std::u16string primaryKeyColumn = textOr(statement.text(4));
    row.foreignKeyTable = readName(statement, 5);
    std::u16string foreignKeyColumn = textOr(statement.text(8));
    const bool isFirstColumn = statement.number(9) == 1;
    row.foreignKeyName = textOr(statement.text(12));
    row.primaryKeyName = textOr(statement.text(13));

    // The columns of several keys between two tables come mixed, unless the keys have no names.
    const auto isSameKey = [&](const Key& key) {
      return key.foreignKeyName == row.foreignKeyName && key.foreignKeyTable == row.foreignKeyTable &&
             key.primaryKeyTable == row.primaryKeyTable;
    };
    // Searched from the newest key backwards. Rows A1, B1, A2, B2 of two named keys find their own
    // key by name. Keys without names all look the same, so their further columns go to the newest
    // one.
    auto key = std::ranges::find_if(keys.rbegin(), keys.rend(), isSameKey);
    // Position 1 begins a key even if one like it exists, which keeps two nameless keys between
    // the same tables apart.
    if (isFirstColumn || key == keys.rend()) {
      keys.push_back(std::move(row));
      // Adding to the vector makes the old iterator invalid, so it is set again.
      key = keys.rbegin();
    }
    key->primaryKeyColumns.push_back(std::move(primaryKeyColumn));
    key->foreignKeyColumns.push_back(std::move(foreignKeyColumn));
  }

  // To SQLite, a key that names no columns of the other table means that one's primary key.
  for (Key& key : keys) {
    // Every key was made together with its first column, so front() exists.
    if (!key.primaryKeyColumns.front().empty()) continue;
    // The local variable hides the method of the same name, hence the this. The nameless columns
    // are replaced by those of the primary key, or by none if the table has no such key.
    const std::vector<Index> indexes = this->indexes(key.primaryKeyTable);
    const auto primaryKey = std::ranges::find_if(indexes, &Index::isPrimaryKey);
    key.primaryKeyColumns = primaryKey == indexes.end() ? std::vector<std::u16string>() : primaryKey->columns;
  }
  // Columns are paired by position, so a key whose sides differ in length can't be described. This
  // also drops the keys for which no primary key was found above.
  std::erase_if(keys, [](const Key& key) { return key.primaryKeyColumns.size() != key.foreignKeyColumns.size(); });

  std::vector<Owned<DbForeignKeyInfo>> result;
  for (const Key& key : keys) {
    Owned<DbForeignKeyInfo>& info = result.emplace_back();
    setText(info->primaryKeyName, key.primaryKeyName);
    setText(info->foreignKeyName, key.foreignKeyName);
    info->preferredJoinType = QEInnerJoin;
    info->preferredLinkOperator = QEEqualLink;
    DbForeignKeyColumns& columns = *info->columns;
    setText(columns.primaryKeyTable, key.primaryKeyTable.qualifiedName());
    setText(columns.foreignKeyTable, key.foreignKeyTable.qualifiedName());
    // The record has one count for both lists, which the second call sets. The first call only
    // needs a place to count; the lengths are equal since the others were erased.
    std::uint32_t count = 0;
    setTexts(columns.foreignKeyColumns, count, key.foreignKeyColumns);
    setTexts(columns.primaryKeyColumns, columns.columnCount, key.primaryKeyColumns);
  }
  return result;
}

}  // namespace tv::odbc
