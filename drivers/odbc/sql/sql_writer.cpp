/*
 * Turns a query definition into one SQL statement and the values of its parameters, as a SELECT, a
 * procedure call or a text for display. The functions at the end each make a QueryWriter, which
 * builds the text clause by clause. Fields and values go through one ExpressionWriter, which the
 * conditions share, and which collects values in the order of writing. So a clause has to be
 * written when its place in the text is reached, and text that is written must not be dropped. The
 * user's modifications are put around the clauses or replace them.
 */
#include "odbc/sql/sql_writer.h"

#include <tvplatform/text.h>
#include <tvqe/tables.h>

#include <algorithm>
#include <map>
#include <set>
#include <span>

#include "driverkit/driver.h"
#include "driverkit/values.h"
#include "odbc/sql/condition_writer.h"
#include "odbc/sql/date_texts.h"
#include "odbc/sql/expression_parts.h"

namespace tv::odbc {
namespace {

// The name has spaces, so it must be quoted wherever it is used. tableWithKey() makes the column
// and join() compares it.
constexpr std::u16string_view keyColumn = u"date of the link";

bool isOnlyOutput(const DbParameterInfo* parameter) { return parameter->direction == QEOutputParameter; }

template <class R>
std::span<R* const> listOf(R* const* records, std::uint32_t count) {
  // A null array counts as empty whatever the count says. The records in it aren't checked for
  // null.
  return {records, records ? count : 0};
}

void addItem(std::u16string& list, std::u16string_view item, std::u16string_view separator = u", ") {
  // An empty item isn't skipped and would leave a bare separator, so callers must not pass one.
  if (!list.empty()) list += separator;
  list += item;
}

void addClause(std::u16string& text, std::u16string_view keyword, std::u16string_view content) {
  // Optional clauses can be passed without a test, since an empty one leaves no keyword behind.
  if (content.empty()) return;
  text += u'\n';
  text += keyword;
  text += content;
}

// Puts the user's texts around what the clause holds, or in its place.
std::u16string modified(const DbClauseModification& modification, std::u16string content) {
  std::u16string result(textOf(modification.prefix));
  // With the prefix "a = 1 AND" and the content "b = 2" this gives "a = 1 AND b = 2". An override
  // drops the content but keeps both texts.
  if (modification.isOverridden != 1 && !content.empty()) addItem(result, content, u" ");
  if (const std::u16string_view suffix = textOf(modification.suffix); !suffix.empty()) addItem(result, suffix, u" ");
  return result;
}

// A join with one side stands for that side.
const DbJoinTreeNode& essential(const DbJoinTreeNode& node) {
  // True when exactly one child is there. A join with no child is returned as it is, so callers
  // still have to check for that.
  const bool isHalf = node.nodeKind == DbJoinNode_Join && !node.firstChild != !node.secondChild;
  return isHalf ? essential(node.firstChild ? *node.firstChild : *node.secondChild) : node;
}

// The two sides of a date link that a key column can speed up. Both are null when there is no such
// link.
struct DateLink {
  const DbFieldInfo* field = nullptr;  // of the table asked for
  const DbFieldInfo* other = nullptr;
};

// Counts the links by equality that lead to the table. `dates` gets the fields of the last one, if they are dates.
int findEqualDates(const DbLinkTreeNode& node, const DbTableInfo* table, DateLink& dates) {
  if (!node.from || !node.to) return 0;
  // Only links joined by AND are searched. Any other operator except equality counts as 0, along
  // with all that is below it.
  if (node.linkOperator == QEAndLink)
    return findEqualDates(*node.from, table, dates) + findEqualDates(*node.to, table, dates);
  const DbFieldInfo* field = fieldIn(node.from->operand);
  const DbFieldInfo* other = fieldIn(node.to->operand);
  if (node.linkOperator != QEEqualLink || !field || !other) return 0;
  // The link may be written either way round, so the sides are swapped until `field` belongs to
  // the table. Links between other tables, or within this one, don't count.
  if (field->table != table) std::swap(field, other);
  if (field->table != table || other->table == table) return 0;
  const bool areDates =
      field->fieldKind == DbFieldKind_Database && isDateOrTime(field->valueType) && isDateOrTime(other->valueType);
  // A further link overwrites what an earlier one stored. That does no harm, as
  // datesWithoutIndex() uses the fields only when the count is 1.
  dates = areDates ? DateLink{field, other} : DateLink();
  return 1;
}

bool isModified(const DbClauseModification& modification) {
  // Only the texts count: a clause that is overridden without any text is not modified in this
  // sense.
  return !textOf(modification.prefix).empty() || !textOf(modification.suffix).empty();
}

// As a clause's item, a number would mean a column of the result.
bool isConstant(const DbFieldInfo& field) {
  if (field.fieldKind != DbFieldKind_Expression || field.summaryOperation) return false;
  const ExpressionParts parts = partsOf(textOf(field.expressionText));
  // An expression that calls a function isn't taken for a constant, even if it names no column.
  return !parts.namesColumns && !parts.callsFunctions;
}

// Writes the clauses of one query.
class QueryWriter {
 public:
  // `options` may be null. `argumentTypes` is used only for calls.
  QueryWriter(const Dialect& dialect, const DbQueryDefinition& query, const DbQueryOptionsBlock* options,
              bool forDisplay, ParameterText parameterText, std::vector<std::u16string> argumentTypes = {});

  SqlStatement write();
  SqlStatement writePlainCall(bool isQuery);

 private:
  std::u16string call(bool withoutOutput = false);
  std::u16string parameter(std::size_t index);
  bool mustNestGroups();
  std::u16string select();
  std::u16string asName(const DbFieldInfo& field) const;
  std::u16string selectNamed(std::u16string& shown, std::u16string& order);
  std::u16string from();
  std::u16string where();
  std::u16string groupBy();
  std::u16string having(std::span<const DbFieldInfo* const> shown);
  std::u16string orderBy();

  void listJoined(const DbJoinTreeNode& root, std::u16string& list);
  std::u16string join(const DbJoinTreeNode& node);
  std::u16string table(const DbTableInfo& table);
  DateLink datesWithoutIndex(const DbLinkTreeNode& links, const DbTableInfo* table) const;
  std::u16string tableWithKey(const DbFieldInfo& date);
  std::u16string isInTopGroups(const DbTopNInfo& top);

  // Dialect and query are kept by reference and must outlive the writer.
  const Dialect& dialect_;
  const DbQueryDefinition& query_;
  const bool forDisplay_;
  // Counted like the query's parameters, return value included. An empty or missing entry means
  // that the argument isn't cast.
  const std::vector<std::u16string> argumentTypes_;
  DbQueryModifications modifications_;  // owned by the options
  // Must be declared before conditions_, which is constructed with it.
  ExpressionWriter expressions_;
  ConditionWriter conditions_;
  // The tables that from() has written so far, so that none is listed twice.
  std::vector<const DbTableInfo*> joined_;
};

QueryWriter::QueryWriter(const Dialect& dialect, const DbQueryDefinition& query, const DbQueryOptionsBlock* options,
                         bool forDisplay, ParameterText parameterText, std::vector<std::u16string> argumentTypes)
    : dialect_(dialect),
      query_(query),
      forDisplay_(forDisplay),
      argumentTypes_(std::move(argumentTypes)),
      expressions_(dialect, query, forDisplay, std::move(parameterText)),
      conditions_(dialect, expressions_, forDisplay) {
  if (options && options->modifications) modifications_ = *options->modifications;
}

SqlStatement QueryWriter::write() {
  std::u16string text;
  if (callsProcedure(query_)) {
    // The return value is the first parameter in the text, as in {? = call p(?, ?)}, so it is
    // written before the arguments.
    text = returnsValue(query_) ? u"{" + parameter(0) + u" = call " : std::u16string(u"{call ");
    text += call() + u"}";
  } else {
    const bool isNested = mustNestGroups();
    std::u16string names, order;
    const std::u16string list = isNested ? selectNamed(names, order) : select();
    text = query_.selectDistinct == 1 ? u"SELECT DISTINCT " : u"SELECT ";
    // The nested form is SELECT DISTINCT report.c1, report.c2 FROM (SELECT ... AS c1, ... AS c2
    // ...) report. Grouping happens inside, DISTINCT and ORDER BY outside.
    if (isNested) text += names + u"\nFROM (SELECT ";
    text += list;
    addClause(text, u"FROM ", from());
    std::u16string conditions = where();
    for (const DbTopNInfo* top : listOf(query_.topNs, query_.topNCount)) {
      // These settings don't restrict the records. A number of 0 does: ranks start at 1, so no
      // group is left.
      if (!top || top->numberToDo < 0 || top->includeOthers == 1) continue;
      addItem(conditions, isInTopGroups(*top), u" AND ");
    }
    addClause(text, u"WHERE ", conditions);
    addClause(text, u"GROUP BY ", groupBy());
    addClause(text, u"HAVING ", having(listOf(query_.fields, query_.fieldCount)));
    // selectNamed() refers to the subquery by this name.
    if (isNested) text += u") report";
    // mustNestGroups() has ruled out the user's texts for the nested form, but an override can
    // still drop the order.
    addClause(text, u"ORDER BY ", isNested ? modified(modifications_.orderBy, std::move(order)) : orderBy());
  }
  // The values are moved out, so a writer serves for one statement only.
  return {std::move(text), expressions_.takeValues()};
}

SqlStatement QueryWriter::writePlainCall(bool isQuery) {
  // returnsValue() is used as a number here: 1 skips the return value, 0 skips nothing.
  const auto parameters = listOf(query_.parameters, query_.parameterCount).subspan(returnsValue(query_));
  const bool isRow = isQuery && std::ranges::any_of(parameters, isOnlyOutput);
  // A query with output parameters gets its results as columns, and call() then leaves these
  // parameters out. Otherwise the call is a single expression behind SELECT, or a CALL with all
  // arguments.
  std::u16string text = isRow ? u"SELECT * FROM " : isQuery ? u"SELECT " : u"CALL ";
  text += call(isRow);
  return {std::move(text), expressions_.takeValues()};
}

std::u16string QueryWriter::parameter(std::size_t index) {
  static const DbValue nothing;
  const DbValue* value = query_.parameterValues ? query_.parameterValues[index] : nullptr;
  // A parameter without a value is still written, as an empty value, so that the arguments after
  // it keep their positions.
  return expressions_.value(value ? *value : nothing);
}

std::u16string QueryWriter::call(bool withoutOutput) {
  std::u16string arguments;
  const std::size_t count = listOf(query_.parameters, query_.parameterCount).size();
  for (std::size_t i = returnsValue(query_); i < count; ++i) {
    if (withoutOutput && isOnlyOutput(query_.parameters[i])) continue;
    const bool isCast = i < argumentTypes_.size() && !argumentTypes_[i].empty();
    // With the type "integer" an argument becomes CAST(? AS integer).
    addItem(arguments, isCast ? u"CAST(" + parameter(i) + u" AS " + argumentTypes_[i] + u")" : parameter(i));
  }
  // Relies on the query having a table, which must be the procedure.
  return quoteTable(dialect_, *query_.tables[0]) + u"(" + arguments + u")";
}

// To MariaDB, equal averages of a distinct query differ, and it loses some groups, unless DISTINCT stands around them.
bool QueryWriter::mustNestGroups() {
  // groupBy() is asked, not the list of groups, because shown fields alone can make groups. The
  // user's texts in ORDER BY prevent nesting, as the outer query knows only the columns of the
  // subquery, not the tables.
  return dialect_.losesGroups && query_.selectDistinct == 1 && query_.fieldCount && !groupBy().empty() &&
         !isModified(modifications_.orderBy);
}

std::u16string QueryWriter::select() {
  std::u16string list;
  for (const DbFieldInfo* field : listOf(query_.fields, query_.fieldCount)) {
    const std::u16string text = expressions_.field(*field);
    // DISTINCT compares what is selected. With key(), dates that are equal but stored as different
    // texts become one row.
    const std::u16string key = query_.selectDistinct == 1 ? expressions_.key(*field) : text;
    addItem(list, key);
    // The key is an expression even where the field is a column, so the name has to be given
    // again.
    if (field->fieldKind == DbFieldKind_Expression || key != text) list += asName(*field);
  }
  // Without fields, a constant still gives the rows.
  return list.empty() ? u"1" : list;
}

std::u16string QueryWriter::asName(const DbFieldInfo& field) const {
  const std::u16string_view name = textOf(field.name);
  // A maximum of 0 means no limit. A name that is too long is left out, not cut.
  const bool fits = !dialect_.maximumIdentifierLength || name.size() <= dialect_.maximumIdentifierLength;
  const bool hasName = fits && !name.empty() && !field.summaryOperation && dialect_.hasColumnAliases;
  return hasName ? u" AS " + quoteIdentifier(dialect_, name) : std::u16string();
}

// Gives each column a name, for a query around this one to show and to sort by.
std::u16string QueryWriter::selectNamed(std::u16string& shown, std::u16string& order) {
  std::u16string list;
  std::int64_t count = 0;
  const auto add = [&](const DbFieldInfo& field) {
    // The numbers run on from the shown fields to the sort fields: with two shown and one to sort
    // by, the latter is c3. A field that is both shown and sorted by is selected twice.
    const std::u16string name = u"c" + toText(++count);
    addItem(list, expressions_.field(field) + u" AS " + name);
    return u"report." + name;
  };
  for (const DbFieldInfo* field : listOf(query_.fields, query_.fieldCount))
    addItem(shown, add(*field) + asName(*field));
  for (const DbSortField* sort : listOf(query_.sorts, query_.sortCount))
    addItem(order, add(*sort->field) + (sort->ascending == 1 ? u"" : u" DESC"));
  return list;
}

// ---- Tables and joins ----

std::u16string QueryWriter::from() {
  // isInTopGroups() writes the tables again for its subqueries, and each of these needs the full
  // list.
  joined_.clear();
  std::u16string list;
  if (modifications_.from.isOverridden != 1) {
    if (query_.joinTree) listJoined(*query_.joinTree, list);
    for (const DbTableInfo* info : listOf(query_.tables, query_.nTables)) {
      // Tables that the join tree lacks stand beside it. They are compared by address, so the tree
      // must point to the same records as the query's list.
      if (!std::ranges::count(joined_, info)) addItem(list, table(*info));
    }
  }
  return modified(modifications_.from, std::move(list));
}

// Tables without a link stand side by side, so that the source is free to choose its way through them.
void QueryWriter::listJoined(const DbJoinTreeNode& root, std::u16string& list) {
  const DbJoinTreeNode& node = essential(root);
  if (node.table) return addItem(list, table(*node.table));
  // A join with no tables is passed over here, while join() reports it as an error.
  if (!node.firstChild) return;
  if (node.joinType != QECrossJoin) {
    // Not every source joins before it puts tables side by side.
    const std::u16string text = join(node);
    return addItem(list, list.empty() ? text : u"(" + text + u")");
  }
  // A cross join becomes a comma in the list. Its sides are listed in turn, so several cross joins
  // on top of each other give one flat list.
  listJoined(*node.firstChild, list);
  listJoined(*node.secondChild, list);
}

std::u16string QueryWriter::join(const DbJoinTreeNode& node) {
  if (node.table) return table(*node.table);
  // essential() has removed joins with one side, save for a node passed in directly; those that
  // come from listJoined() have both sides or none.
  if (!node.firstChild) throw DriverError(DbErr_JoinTreeMisuse, u"A join of the query has no tables.");
  struct Join {
    std::uint32_t type;
    std::u16string_view text;
  };
  static constexpr Join joins[] = {{QEInnerJoin, u" INNER JOIN "},
                                   {QELeftOuterJoin, u" LEFT OUTER JOIN "},
                                   {QERightOuterJoin, u" RIGHT OUTER JOIN "},
                                   {QEFullOuterJoin, u" FULL OUTER JOIN "},
                                   {QECrossJoin, u" CROSS JOIN "}};
  const DbJoinTreeNode* first = &essential(*node.firstChild);
  const DbJoinTreeNode* second = &essential(*node.secondChild);
  std::uint32_t type = node.joinType;
  // Where the source lacks it, a RIGHT OUTER JOIN b is written as b LEFT OUTER JOIN a, which keeps
  // the same records.
  if (type == QERightOuterJoin && !(dialect_.joinTypes & QERightOuterJoin)) {
    std::swap(first, second);
    type = QELeftOuterJoin;
  }
  const auto found = std::ranges::find(joins, type, &Join::type);
  // A cross join is let through without asking the dialect.
  if (found == std::end(joins) || (type != QECrossJoin && !(dialect_.joinTypes & type))) {
    throw DriverError(DbErr_InvalidArgument,
                      u"The data source has no such type of join. Choose another type for the links of the query.");
  }
  std::u16string text = join(*first);
  text += found->text;
  const DateLink dates = node.linkTree ? datesWithoutIndex(*node.linkTree, second->table) : DateLink();
  // Parentheses keep a join on the right side together with its own ON. dates.field is set only if
  // that side is a single table.
  text += dates.field ? tableWithKey(*dates.field) : second->table ? join(*second) : u"(" + join(*second) + u")";
  if (type == QECrossJoin) return text;
  const std::u16string links = node.linkTree ? conditions_.links(*node.linkTree) : std::u16string();
  // These joins need an ON, so a join without links gets a condition that is true for all pairs.
  if (!dates.field) return text + u" ON " + (links.empty() ? u"1 = 1" : links);
  const std::u16string alias = quoteIdentifier(dialect_, expressions_.aliasOf(*second->table));
  // The comparison of keys gives SQLite a column to index. The links follow in full, in
  // parentheses because they may contain an OR.
  return text + u" ON " + alias + u"." + quoteIdentifier(dialect_, keyColumn) + u" = " +
         expressions_.key(*dates.other) + u" AND (" + links + u")";
}

// SQLite makes an index where tables without one are joined, but only on a column that must equal
// something. Dates that are texts of many forms are compared by an expression, so the table gets a column with their
// dateKey().
DateLink QueryWriter::datesWithoutIndex(const DbLinkTreeNode& links, const DbTableInfo* table) const {
  DateLink dates;
  // Any second equality link makes the count 2, and the table is then written plainly. So it is
  // for display, and for dialects that can't tell what is indexed.
  if (!table || forDisplay_ || !dialect_.isIndexed || findEqualDates(links, table, dates) != 1 || !dates.field)
    return {};
  // An index that the table already has on the column makes the key column needless.
  return dialect_.isIndexed(*table, textOf(dates.field->name)) ? DateLink() : dates;
}

// The LIMIT cuts no rows. It keeps SQLite from flattening the subquery, which would put the expression back in the
// place of the key column.
std::u16string QueryWriter::tableWithKey(const DbFieldInfo& date) {
  // As in table(), the table has to be noted here, or from() would list it once more.
  joined_.push_back(date.table);
  return u"(SELECT *, " + dateKey(quoteIdentifier(dialect_, textOf(date.name)), date.valueType) + u" AS " +
         quoteIdentifier(dialect_, keyColumn) + u" FROM " + quoteTable(dialect_, *date.table) + u" LIMIT -1) " +
         quoteIdentifier(dialect_, expressions_.aliasOf(*date.table));
}

std::u16string QueryWriter::table(const DbTableInfo& table) {
  joined_.push_back(&table);
  std::u16string text = quoteTable(dialect_, table);
  const std::u16string alias = expressions_.aliasOf(table);
  // The alias is left out where it is just the table's own name.
  return alias == TableName::of(table, dialect_.levels).name ? text : text + u" " + quoteIdentifier(dialect_, alias);
}

// ---- Conditions ----

std::u16string QueryWriter::where() {
  std::u16string conditions;
  // An overridden condition must not even be written: modified() would drop its text, but its
  // values would stay collected and no longer match the parameters.
  if (query_.recordSelection && modifications_.where.isOverridden != 1) {
    conditions = conditions_.criteria(*query_.recordSelection);
  }
  // Whatever follows with AND must not split an OR: a = 1 OR b = 2 becomes (a = 1 OR b = 2) before
  // a Top-N condition or the user's texts are added.
  const bool standsAlone = !isModified(modifications_.where) && !query_.topNCount;
  if (!conditions.empty() && !standsAlone) conditions = u"(" + conditions + u")";
  std::u16string text = modified(modifications_.where, std::move(conditions));
  // The user's texts may hold an OR as well, so they get parentheses of their own before Top-N
  // conditions.
  return isModified(modifications_.where) && query_.topNCount ? u"(" + text + u")" : text;
}

std::u16string QueryWriter::having(std::span<const DbFieldInfo* const> shown) {
  if (!query_.groupSelection) return {};
  if (dialect_.losesGroups && !groupBy().empty()) {
    // Here MariaDB finds each column that the query shows, and can use its index. One that isn't shown may be missed,
    // or taken for another of its name, and so may columns that share a name. Those are summarized.
    const auto isColumn = [](const DbFieldInfo* field) {
      return field->fieldKind == DbFieldKind_Database && !field->summaryOperation;
    };
    std::vector<const DbFieldInfo*> fields(shown.begin(), shown.end());
    // Group fields needn't be shown, but they can still share a name with a shown column.
    for (const DbGroupField* group : listOf(query_.groups, query_.groupCount)) fields.push_back(group->field);
    std::map<std::u16string, std::set<std::u16string>> columnsByName;
    // The set holds the different columns of one name, without regard to case. With a.id and b.id
    // there are two under "id", so neither stays plain below.
    for (const DbFieldInfo* field : fields)
      if (isColumn(field)) columnsByName[toLower(textOf(field->name))].insert(expressions_.field(*field));
    std::vector<std::u16string> columns;
    for (const DbFieldInfo* field : shown)
      if (isColumn(field) && columnsByName[toLower(textOf(field->name))].size() == 1)
        columns.push_back(expressions_.field(*field));
    expressions_.summarizeAllBut(std::move(columns));
  }
  std::u16string conditions = conditions_.criteria(*query_.groupSelection);
  // Must be undone before the next clause is written. Null ends the summarizing, whereas an empty
  // list would summarize every column.
  expressions_.summarizeAllBut(std::nullopt);
  return conditions;
}

// A subquery ranks the groups, once, from the same records as the query. The group of NULL may be among the top ones,
// too, but IN never finds it.
std::u16string QueryWriter::isInTopGroups(const DbTopNInfo& top) {
  if (!top.groupField) throw DriverError(DbErr_InvalidArgument, u"A Top-N setting of the query has no group field.");
  const std::u16string group = expressions_.key(*top.groupField);
  // Without a summary, the groups are ranked by their own values.
  const std::u16string value = top.summaryField ? expressions_.field(*top.summaryField) : group;
  const std::u16string ranks = quoteIdentifier(dialect_, expressions_.newAlias(u"Ranks"));
  const std::u16string groupName = quoteIdentifier(dialect_, u"GroupValue");
  const std::u16string valueName = quoteIdentifier(dialect_, u"GroupSummary");
  const std::u16string rank = quoteIdentifier(dialect_, u"GroupRank");
  // MariaDB has no ranks for groups that are selected or ranked by a distinct count, unless it has made them before.
  const bool ranksApart = dialect_.losesGroups;

  // Called twice below, and each call writes the tables and conditions anew, so that their values
  // are collected once for each place in the text.
  const auto topGroups = [&](std::u16string_view condition) {
    const std::u16string& rankedGroup = ranksApart ? groupName : group;
    const std::u16string& rankedValue = ranksApart ? valueName : value;
    std::u16string text = u"(SELECT " + groupName + u" FROM (SELECT " + rankedGroup + u" AS " + groupName;
    // For the summaries 10, 10 and 8, RANK gives 1, 1, 3 and ROW_NUMBER gives 1, 2, 3. The best
    // one alone is thus two groups with ties and one without.
    text += top.includeTies == 1 ? u", RANK()" : u", ROW_NUMBER()";
    // NULL comes last in either direction, whatever the source's own order of NULL is.
    text += u" OVER (ORDER BY CASE WHEN " + rankedValue + u" IS NULL THEN 1 ELSE 0 END, " + rankedValue;
    if (top.doTopN == 1) text += u" DESC";
    // Among equal summaries the group decides, so that both copies of the subquery number the
    // groups alike.
    if (top.includeTies != 1) text += u", " + rankedGroup;
    text += u") AS " + rank;
    // The groups and their summaries are made in a further subquery, and the ranking around it
    // uses only their names.
    if (ranksApart) text += u" FROM (SELECT " + group + u" AS " + groupName + u", " + value + u" AS " + valueName;
    addClause(text, u"FROM ", from());
    // The Top-N conditions are not part of where(), so the subquery doesn't contain itself.
    addClause(text, u"WHERE ", where());
    addClause(text, u"GROUP BY ", group);
    // The group condition fits only if the query has this one group. The subquery shows just this
    // field, so having() may leave no other column plain.
    if (query_.groupCount == 1 && expressions_.key(*query_.groups[0]->field) == group) {
      addClause(text, u"HAVING ", having({&top.groupField, 1}));
    }
    if (ranksApart) text += u") " + ranks;
    text += u") " + ranks + u" WHERE " + rank + u" <= " + toText(std::int64_t{top.numberToDo});
    return (text += condition) += u")";
  };
  // The first part finds groups with a value. The second keeps the records of the NULL group if
  // that group is among the top ones.
  std::u16string text = u"(" + group + u" IN " + topGroups({}) + u" OR (" + group + u" IS NULL AND EXISTS ";
  text += topGroups(u" AND " + groupName + u" IS NULL");
  return text + u"))";
}

// ---- Groups and order ----

// Fields that are shown beside the groups must be the same all over each group.
std::u16string QueryWriter::groupBy() {
  std::vector<std::u16string> groups;
  const auto add = [&](const DbFieldInfo& field) {
    std::u16string text = expressions_.key(field);
    // Each text is listed once, in the order of its first use. Constants are left out, since GROUP
    // BY 1 would mean the first column.
    if (!isConstant(field) && !std::ranges::count(groups, text)) groups.push_back(std::move(text));
  };
  for (const DbGroupField* group : listOf(query_.groups, query_.groupCount)) add(*group->field);
  const auto fields = listOf(query_.fields, query_.fieldCount);
  // One summary is enough to group the query: a region shown beside a sum, without any group,
  // gives GROUP BY with the region.
  const bool isGrouped = !groups.empty() || std::ranges::any_of(fields, [](const DbFieldInfo* field) {
    return field->summaryOperation != 0;
  });
  for (const DbFieldInfo* field : fields) {
    if (isGrouped && belongsToRecord(*field)) add(*field);
  }
  std::u16string list;
  for (const std::u16string& group : groups) addItem(list, group);
  return list;
}

std::u16string QueryWriter::orderBy() {
  std::u16string list;
  std::vector<std::u16string> sorted;
  for (const DbSortField* sort : listOf(query_.sorts, query_.sortCount)) {
    std::u16string text = expressions_.key(*sort->field);
    // A second sort by the same key can't change the order any more, so the first one and its
    // direction count.
    if (isConstant(*sort->field) || std::ranges::count(sorted, text)) continue;
    addItem(list, text);
    // Any value but 1 means descending.
    if (sort->ascending != 1) list += u" DESC";
    sorted.push_back(std::move(text));
  }
  return modified(modifications_.orderBy, std::move(list));
}

}  // namespace

SqlStatement writeQuery(const Dialect& dialect, const DbQueryDefinition& query, const DbQueryOptionsBlock* options,
                        ParameterText parameterText) {
  return QueryWriter(dialect, query, options, false, std::move(parameterText)).write();
}

// Gives nothing unless the query is sorted, has a maximum above 0 and leaves FROM, WHERE and ORDER
// BY without texts of the user. The result begins with a line break, so it can follow a statement
// directly; writeQuery() doesn't add it.
std::u16string writeLimit(const DbQueryDefinition& query, const DbQueryOptionsBlock* options) {
  if (!query.sortCount || !options || !options->maximumRecords) return {};
  const DbQueryModifications* texts = options->modifications;
  if (texts && (isModified(texts->from) || isModified(texts->where) || isModified(texts->orderBy))) return {};
  return u"\nLIMIT " + toText(std::int64_t{options->maximumRecords});
}

bool callsProcedure(const DbQueryDefinition& query) {
  // With exactly one table, call() can rely on the first one being the procedure.
  return query.nTables == 1 && query.tables[0]->tableType == QETableType_StoredProc;
}

bool returnsValue(const DbQueryDefinition& query) {
  const auto parameters = listOf(query.parameters, query.parameterCount);
  // A return value is recognized only as the first parameter. The result also serves as the index
  // of the first argument, 0 or 1.
  return !parameters.empty() && parameters[0]->direction == QEReturnValueParameter;
}

SqlStatement writeCall(const Dialect& dialect, const DbQueryDefinition& query,
                       std::vector<std::u16string> argumentTypes) {
  // The query must be one that callsProcedure() accepts, as write() would make a SELECT of any
  // other.
  return QueryWriter(dialect, query, nullptr, false, {}, std::move(argumentTypes)).write();
}

SqlStatement writePlainCall(const Dialect& dialect, const DbQueryDefinition& query, bool isQuery,
                            std::vector<std::u16string> argumentTypes) {
  // Doesn't ask callsProcedure(): the first table is taken for the procedure in any case.
  return QueryWriter(dialect, query, nullptr, false, {}, std::move(argumentTypes)).writePlainCall(isQuery);
}

std::u16string writeQueryForDisplay(const Dialect& dialect, const DbQueryDefinition& query,
                                    const DbQueryOptionsBlock* options) {
  // The writer keeps a reference to this copy, which lives until the text is done. Without
  // losesGroups the user sees the plain query, with no nesting or extra summaries.
  Dialect plain = dialect;
  plain.losesGroups = false;
  return QueryWriter(plain, query, options, true, {}).write().text;
}

}  // namespace tv::odbc
