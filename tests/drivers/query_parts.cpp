/*
 * Builds the records that a driver reads as a query, in pieces that tests put together. Free
 * functions make values, fields, conditions, links and joins, and the members of QueryDefinition
 * hang them into one DbQueryDefinition. Trees and values are handed over: their owner releases
 * them into a plain pointer of the parent record. Fields come by const reference and a copy is
 * released instead, so one field can be selected, sorted by and tested in the same query. Tables
 * come first, since fields point to them.
 */
#include "drivers/query_parts.h"

#include <algorithm>

#include "driverkit/dates.h"
#include "driverkit/values.h"

namespace tv {
namespace {

// Lists are plain arrays with a separate count, so each call makes an array longer by one, copies
// the pointers and deletes the old array. An empty list may be null, as nothing is copied then.
// The records themselves don't move, and the list takes over the new one.
template <class R>
void append(R**& list, std::uint32_t& count, R* record) {
  R** longer = newList<R>(count + 1);
  std::copy_n(list, count, longer);
  delete[] std::exchange(list, longer);
  list[count++] = record;
}

}  // namespace

// ---- Values and fields ----

Owned<DbValue> number(std::int32_t number) { return makeValue(QEInt32sValue, &number); }

Owned<DbValue> text(std::u16string_view text) { return makeTextValue(text); }

// The seconds count from midnight: 36000 is 10:00 and 43200 is noon.
Owned<DbValue> date(std::int32_t year, std::int32_t month, std::int32_t day, std::int32_t seconds) {
  const DbDateTime value{MakeDbDate(year, month, day), seconds, 0};
  return makeValue(QEDatetimeValue, &value);
}

// The list names no type of its own, so its items can differ, such as a decimal beside a whole
// number.
Owned<DbValue> list(std::vector<Owned<DbValue>> items) { return makeListValue(QEUnknownValue, std::move(items)); }

// Both ends stay with the caller, so one value can serve as start and end.
Owned<DbValue> range(const Owned<DbValue>& start, bool startInclusive, const Owned<DbValue>& end, bool endInclusive) {
  return makeRangeValue(QEUnknownValue,
                        MakeDbRangeValue(QEUnknownValue, start.get(), startInclusive, end.get(), endInclusive));
}

// Lets a column stand where a value is asked for, as on the two sides of a link.
Owned<DbValue> valueOf(const Owned<DbFieldInfo>& field) {
  Owned<DbValue> value;
  SetDbValueField(*value, field.get());
  return value;
}

// The table is the pointer that addTable gave. The definition holds that record, and the field
// just refers to it.
Owned<DbFieldInfo> field(DbTableInfo* table, std::u16string_view name, std::uint32_t type, Summary summary) {
  Owned<DbFieldInfo> field;
  field->table = table;
  setText(field->name, name);
  field->valueType = type;
  field->summaryOperation = summary;
  return field;
}

Owned<DbFieldInfo> expression(std::u16string_view name, std::u16string_view text) {
  // The variable hides the function of the same name, hence the qualified call. An expression
  // belongs to no table.
  Owned<DbFieldInfo> field = tv::field(nullptr, name);
  field->fieldKind = DbFieldKind_Expression;
  setText(field->expressionText, text);
  return field;
}

// ---- Conditions ----

Criteria criterion(const Owned<DbFieldInfo>& field, Is test, Owned<DbValue> value) {
  Criteria node;
  node->nodeType = DbRangeNode_FieldRange;
  Owned<DbRangeCondition> condition;
  condition->field = Owned(field).release();
  condition->rangeOperator = test;
  condition->value = value.release();
  node->condition = condition.release();
  return node;
}

Criteria combine(DbRangeNodeType type, std::vector<Criteria> children) {
  Criteria node;
  node->nodeType = type;
  // Hands the children over as a plain array and sets childCount along with it.
  node->children = releaseList(std::move(children), node->childCount);
  return node;
}

LinkTree operand(Owned<DbValue> value) {
  // Unlike an Owned, which makes its record when it is declared, a tree pointer starts out null,
  // so the node is made here.
  LinkTree node(new DbLinkTreeNode);
  node->nodeKind = DbLinkNode_Operand;
  node->operand = value.release();
  return node;
}

LinkTree link(Link type, LinkTree from, LinkTree to) {
  LinkTree node(new DbLinkTreeNode);
  node->linkOperator = type;
  // A side may be null and is then left unset. Sides can be links themselves, so andAll can hold
  // two comparisons.
  if (from) DbLinkTreeSetFromSide(*node, std::move(from));
  if (to) DbLinkTreeSetToSide(*node, std::move(to));
  node->nodeKind = DbLinkNode_Operator;
  return node;
}

// ---- Joins ----

JoinTree leaf(DbTableInfo* table) {
  JoinTree node(new DbJoinTreeNode);
  node->nodeKind = DbJoinNode_Table;
  node->table = table;
  return node;
}

JoinTree join(Join type, JoinTree first, JoinTree second, LinkTree links) {
  JoinTree node(new DbJoinTreeNode);
  node->joinType = type;
  DbJoinTreeSetFirstChild(*node, std::move(first));
  // The first child has to be there; the second child and the links may be missing.
  if (second) DbJoinTreeSetSecondChild(*node, std::move(second));
  if (links) DbJoinTreeSetLinkTree(*node, std::move(links));
  return node;
}

// ---- Definitions ----

DbTableInfo* QueryDefinition::addTable(std::u16string_view name, std::u16string_view alias) {
  Owned<DbTableInfo> table;
  setText(table->name, name);
  setText(table->qualifiedName, name);
  setText(table->alias, alias.empty() ? name : alias);
  // The plain pointer is kept for the caller, while the definition takes the record. It stays
  // valid when more tables are added, as append replaces the array and not the records.
  DbTableInfo* result = table.release();
  append(definition_->tables, definition_->nTables, result);
  return result;
}

void QueryDefinition::select(const Owned<DbFieldInfo>& field) {
  append(definition_->fields, definition_->fieldCount, Owned(field).release());
}

void QueryDefinition::sortBy(const Owned<DbFieldInfo>& field, bool ascending) {
  Owned<DbSortField> sort;
  sort->field = Owned(field).release();
  sort->ascending = ascending;
  append(definition_->sorts, definition_->sortCount, sort.release());
}

void QueryDefinition::groupBy(const Owned<DbFieldInfo>& field) {
  Owned<DbGroupField> group;
  group->field = Owned(field).release();
  append(definition_->groups, definition_->groupCount, group.release());
}

void QueryDefinition::keepTop(const Owned<DbFieldInfo>& group, const Owned<DbFieldInfo>& summary, std::int32_t number,
                              bool fromTop, bool withTies) {
  Owned<DbTopNInfo> top;
  top->groupField = Owned(group).release();
  top->summaryField = Owned(summary).release();
  top->numberToDo = number;
  top->doTopN = fromTop;
  top->includeTies = withTies;
  append(definition_->topNs, definition_->topNCount, top.release());
}

void QueryDefinition::addParameter(std::u16string_view name, std::uint32_t direction, Owned<DbValue> value) {
  Owned<DbParameterInfo> parameter;
  setText(parameter->name, name);
  parameter->direction = direction;
  // Parameters and their values are two arrays with one count. The first append raises that count,
  // so the second needs the old one: with two parameters there, parameterCount becomes 3 while
  // values is still 2, and both arrays end with three entries.
  std::uint32_t values = definition_->parameterCount;
  append(definition_->parameters, definition_->parameterCount, parameter.release());
  append(definition_->parameterValues, values, value.release());
}

}  // namespace tv
