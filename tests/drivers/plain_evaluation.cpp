/*
 * Answers a query directly from tables in memory, by simple loops over its definition and without
 * any SQL. The tables are joined to records, which are selected, cut down to the top groups,
 * grouped, selected again as groups, made distinct and sorted, in that order. A record holds one
 * pointer to a row for each table of the query, and fields are looked up through it. Summaries and
 * conditions work on groups of records, a single record being a group of one.
 */
#include "drivers/plain_evaluation.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <span>
#include <stdexcept>

#include "driverkit/records.h"

namespace tv {
namespace {

// One row of each table, in their order; null for a table that an outer join has nothing of.
using Record = std::vector<const Cells*>;
using Records = std::vector<Record>;

// A cell is a variant whose first alternative stands for null, so a default Cell() is null.
bool isNull(const Cell& cell) { return cell.index() == 0; }

// Gives a value as the kind of cell that a column would have. Integers become doubles, and a date
// with its time the number of seconds, so that both compare as numbers.
Cell literal(const DbValue& value) {
  if (value.valueKind == DbValueKind_None) return {};
  switch (value.valueType) {
    case QEInt32sValue:
      return double(*static_cast<const std::int32_t*>(value.data));
    case QEStringValue:
      return toUtf8(textOf(static_cast<const char16_t*>(value.data)));
    case QEDatetimeValue: {
      const auto& dateTime = *static_cast<const DbDateTime*>(value.data);
      return secondsPerDay * dateTime.date + dateTime.time;
    }
    default:
      throw std::logic_error("no such literal");
  }
}

// Here * stands for any run of characters, ? for one, and a backslash makes the next character
// plain. Each call settles the first sign of the pattern and leaves the rest to itself: "abc" fits
// "a*c", because after the a the * tries "bc" and then "c" against the remaining "c".
bool isLike(std::string_view text, std::string_view pattern) {
  if (pattern.empty()) return text.empty();
  const char first = pattern.front();
  pattern.remove_prefix(1);
  if (first == '*') {
    // Goes up to the size itself, so that a * can also take all of the text and leave nothing.
    for (std::size_t i = 0; i <= text.size(); ++i) {
      if (isLike(text.substr(i), pattern)) return true;
    }
    return false;
  }
  const bool isEscaped = first == '\\';
  // A backslash with nothing after it stands for nothing, so the text must be at its end too.
  if (isEscaped && pattern.empty()) return text.empty();
  const char wanted = isEscaped ? pattern.front() : first;
  if (isEscaped) pattern.remove_prefix(1);
  const bool isAny = !isEscaped && wanted == '?';
  return !text.empty() && (isAny || text.front() == wanted) && isLike(text.substr(1), pattern);
}

// Keeps a reference to the query and pointers into the tables, so both must outlive it.
class Evaluation {
 public:
  Evaluation(const DbQueryDefinition& query, const std::vector<MemoryTable>& tables, bool nullsAreHigh)
      : query_(query), nullsAreHigh_(nullsAreHigh) {
    // Puts the tables in the order of the query, so that one index serves for both and for the
    // records. Each table of the query must be given by its name, as the result of the search is
    // used at once.
    for (const DbTableInfo* table : std::span(query.tables, query.nTables)) {
      tables_.push_back(&*std::ranges::find(tables, textOf(table->name), &MemoryTable::name));
    }
  }

  std::vector<Cells> run();

 private:
  // Compares pointers and not names, so that two tables of one name in a query are kept apart.
  std::size_t indexOf(const DbTableInfo* table) const {
    return std::find(query_.tables, query_.tables + query_.nTables, table) - query_.tables;
  }
  Records leaf(const DbTableInfo* table) const;
  Records join(const DbJoinTreeNode& node) const;
  Records joined() const;
  Records topGroups(const Records& records, const DbTopNInfo& top) const;

  Cell value(const DbFieldInfo& field, const Record& record) const;
  Cell value(const DbFieldInfo& field, const Records& group) const;
  Cell operand(const DbLinkTreeNode& node, const Record& record) const;
  bool isLinked(const DbLinkTreeNode& node, const Record& record) const;
  bool matches(const DbRangeInfoNode* node, const Records& group) const;
  bool passes(std::uint32_t test, const Cell& cell, const DbValue& value, const Records& group) const;

  bool isBefore(const Cell& a, const Cell& b) const {
    // If one of them is null, it comes first unless nulls are high. Two nulls go on to the
    // comparison, where neither is before the other.
    if (isNull(a) != isNull(b)) return isNull(a) != nullsAreHigh_;
    return a < b;
  }

  const DbQueryDefinition& query_;
  std::vector<const MemoryTable*> tables_;
  const bool nullsAreHigh_;
};

// ---- Joins ----

Records Evaluation::leaf(const DbTableInfo* table) const {
  const std::size_t index = indexOf(table);
  Records records;
  for (const Cells& row : tables_[index]->rows) {
    // Each record is as wide as the whole query from the start, with all places null but this
    // table's. Joining then needs no shifting of positions.
    records.emplace_back(tables_.size(), nullptr)[index] = &row;
  }
  return records;
}

Record merged(Record a, const Record& b) {
  // The two sides of a join fill different places, so filling the gaps of one from the other loses
  // nothing.
  for (std::size_t i = 0; i < a.size(); ++i) a[i] = a[i] ? a[i] : b[i];
  return a;
}

Records Evaluation::join(const DbJoinTreeNode& node) const {
  if (node.table) return leaf(node.table);
  const Records first = join(*node.firstChild);
  const Records second = join(*node.secondChild);
  // Remembered over all of the first side, since a record of the second has no partner only if
  // none of them fits.
  std::vector<bool> secondHasPartner(second.size());
  Records records;
  for (const Record& a : first) {
    bool hasPartner = false;
    for (std::size_t i = 0; i < second.size(); ++i) {
      Record record = merged(a, second[i]);
      // Without a link each pair stays, which makes it a cross join.
      if (node.linkTree && !isLinked(*node.linkTree, record)) continue;
      hasPartner = secondHasPartner[i] = true;
      records.push_back(std::move(record));
    }
    // Types 2 and 8 keep what has no partner on the first side, 4 and 8 what has none on the
    // second. The places of the other side's tables stay null in such a record.
    if (!hasPartner && (node.joinType == 2 || node.joinType == 8)) records.push_back(a);
  }
  for (std::size_t i = 0; i < second.size(); ++i) {
    if (!secondHasPartner[i] && (node.joinType == 4 || node.joinType == 8)) records.push_back(second[i]);
  }
  return records;
}

Records Evaluation::joined() const {
  if (query_.joinTree) return join(*query_.joinTree);
  // Starts with one record that has no rows, so each table multiplies it by its own. A query
  // without tables therefore gives one record, and an empty table leaves none.
  Records records{Record(tables_.size(), nullptr)};
  for (const DbTableInfo* table : std::span(query_.tables, query_.nTables)) {
    Records wider;
    for (const Record& a : records) {
      for (const Record& b : leaf(table)) wider.push_back(merged(a, b));
    }
    records = std::move(wider);
  }
  return records;
}

Cell Evaluation::operand(const DbLinkTreeNode& node, const Record& record) const {
  if (node.nodeKind == DbLinkNode_Operator) {  // a sum
    const Cell a = operand(*node.from, record);
    const Cell b = operand(*node.to, record);
    return isNull(a) || isNull(b) ? Cell() : std::get<double>(a) + std::get<double>(b);
  }
  if (node.operand->valueKind != DbValueKind_Field) return literal(*node.operand);
  return value(*static_cast<const DbFieldInfo*>(node.operand->data), record);
}

bool Evaluation::isLinked(const DbLinkTreeNode& node, const Record& record) const {
  if (node.linkOperator == 1) return isLinked(*node.from, record) && isLinked(*node.to, record);
  if (node.linkOperator == 2) return isLinked(*node.from, record) || isLinked(*node.to, record);
  const Cell a = operand(*node.from, record);
  const Cell b = operand(*node.to, record);
  if (isNull(a) || isNull(b)) return false;
  // The operators are bits, and those that hold for the order found are gathered: 4 is equal, 8
  // unequal, 16 less, 32 less or equal, 64 greater, 128 greater or equal. For 3 and 5 that is 8,
  // 16 and 32, so a link with 32 holds and one with 128 doesn't.
  const std::uint32_t holding = a < b ? 8 | 16 | 32 : b < a ? 8 | 64 | 128 : 4 | 32 | 128;
  return node.linkOperator & holding;
}

// ---- Fields and criteria ----

Cell Evaluation::value(const DbFieldInfo& field, const Record& record) const {
  const std::size_t index = indexOf(field.table);
  // An outer join found no row of this table, so all its fields are null.
  if (!record[index]) return {};
  const auto& columns = tables_[index]->columns;
  const Cell cell = (*record[index])[std::ranges::find(columns, textOf(field.name)) - columns.begin()];
  // The tests' one kind of expression.
  if (field.fieldKind == DbFieldKind_Expression && !isNull(cell)) return std::get<double>(cell) + 1;
  return cell;
}

Cell Evaluation::value(const DbFieldInfo& field, const Records& group) const {
  // Without a summary the first record speaks for the group. That is right for fields grouped by,
  // which are equal in all of it; at() throws if the group is empty.
  if (!field.summaryOperation) return value(field, group.at(0));
  std::vector<Cell> cells;
  for (const Record& record : group) {
    // Nulls are left out before anything is summarized, so a count is of values and not of
    // records, and a sum of nothing but nulls is null.
    if (Cell cell = value(field, record); !isNull(cell)) cells.push_back(std::move(cell));
  }
  // Puts the smallest value first and the largest last, which the minimum and maximum rely on.
  std::ranges::sort(cells);
  double sum = 0;
  for (const Cell& cell : cells) {
    if (const double* number = std::get_if<double>(&cell)) sum += *number;
  }
  switch (field.summaryOperation) {
    case 1:
      return cells.empty() ? Cell() : sum;
    case 2:
      // Rounded to four decimals: 1, 1 and 2 give 1.3333.
      return cells.empty() ? Cell() : std::round(sum / cells.size() * 1e4) / 1e4;
    case 3:
      return cells.empty() ? Cell() : cells.back();
    case 4:
      return cells.empty() ? Cell() : cells.front();
    case 5:
      return double(cells.size());
    case 6:
      return double(std::set(cells.begin(), cells.end()).size());
    default:
      throw std::logic_error("no such summary");
  }
}

// A comparison with a missing value holds for nobody, nor does its negation.
bool Evaluation::passes(std::uint32_t test, const Cell& cell, const DbValue& value, const Records& group) const {
  // Tests come in pairs, an odd one and its negation right after it: 1 is equal and 2 is not
  // equal. A null cell has to be turned away here, for negating the failed comparison below would
  // let it pass.
  const bool isNegation = test % 2 == 0;
  if (isNegation && isNull(cell)) return false;
  if (value.valueKind == DbValueKind_Field) {
    // The parameter value hides the methods of that name, hence this->.
    const Cell other = this->value(*static_cast<const DbFieldInfo*>(value.data), group);
    if (isNull(cell) || isNull(other)) return false;
    // Gives -1, 0 or 1, and the next line compares it by the pair of the test. With 7 against 5
    // the order is 1, so less (3) fails and its negation (4) holds.
    const int order = cell < other ? -1 : other < cell;
    return (test <= 2 ? order == 0 : test <= 4 ? order < 0 : order > 0) != isNegation;
  }
  if (isNegation) return !passes(test - 1, cell, value, group);
  if (test == 11) return isNull(cell);
  // Comparing with nothing fails, so its negation holds for every cell that isn't null, just as
  // the SQL has 1 = 0 for the one and IS NOT NULL for the other.
  if (value.valueKind == DbValueKind_None) return false;
  if (value.valueKind == DbValueKind_List) {
    const auto& list = *static_cast<const DbValueList*>(value.data);
    // One fitting item is enough. As a negation is turned round before it gets here, it holds if
    // none of the items fits.
    return std::ranges::any_of(std::span(list.items, list.count),
                               [&](const DbValue* item) { return passes(test, cell, *item, group); });
  }
  if (isNull(cell)) return false;
  if (value.valueKind == DbValueKind_Range) {
    const auto& range = *static_cast<const DbRangeValue*>(value.data);
    const Cell start = literal(*range.startValue);
    const Cell end = literal(*range.endValue);
    // A null bound leaves that end open, so with two of them each cell passes that isn't null
    // itself.
    const bool isAfterStart = isNull(start) || start < cell || (range.startInclusive && start == cell);
    return isAfterStart && (isNull(end) || cell < end || (range.endInclusive && cell == end));
  }
  const Cell other = literal(value);
  switch (test) {
    case 1:
      return cell == other;
    case 3:
      return cell < other;
    case 5:
      return other < cell;
    case 7:
      return isLike(std::get<std::string>(cell), std::get<std::string>(other));
    case 9:
      return std::get<std::string>(cell).starts_with(std::get<std::string>(other));
    default:
      throw std::logic_error("no such test");
  }
}

bool Evaluation::matches(const DbRangeInfoNode* node, const Records& group) const {
  // No selection lets everything through. Likewise an AND without children holds, and an OR
  // without children doesn't.
  if (!node) return true;
  const std::span children(node->children, node->childCount);
  const auto childMatches = [&](const DbRangeInfoNode* child) { return matches(child, group); };
  if (node->nodeType == DbRangeNode_And) return std::ranges::all_of(children, childMatches);
  if (node->nodeType == DbRangeNode_Or) return std::ranges::any_of(children, childMatches);
  const DbRangeCondition& condition = *node->condition;
  return passes(condition.rangeOperator, value(*condition.field, group), *condition.value, group);
}

// ---- Groups ----

Records Evaluation::topGroups(const Records& records, const DbTopNInfo& top) const {
  std::map<Cell, Records> groups;
  for (const Record& record : records) groups[value(*top.groupField, record)].push_back(record);
  struct Group {
    Cell summary;
    Cell value;
  };
  std::vector<Group> ranking;
  for (const auto& [groupValue, group] : groups) {
    // With a single grouping, groups that the selection would drop anyway must not take a place in
    // the ranking.
    if (query_.groupCount == 1 && !matches(query_.groupSelection, group)) continue;
    ranking.push_back({value(*top.summaryField, group), groupValue});
  }
  // Groups without a summary come last, from either end.
  const auto summaryIsBefore = [&](const Cell& a, const Cell& b) {
    if (isNull(a) || isNull(b)) return !isNull(a) && isNull(b);
    return top.doTopN ? b < a : a < b;
  };
  std::ranges::sort(ranking, [&](const Group& a, const Group& b) {
    if (summaryIsBefore(a.summary, b.summary)) return true;
    // Equal summaries are ordered by the group's value, so that the cut falls at the same place
    // each time.
    return !summaryIsBefore(b.summary, a.summary) && isBefore(a.value, b.value);
  });
  const auto number = static_cast<std::size_t>(top.numberToDo);
  std::set<Cell> kept;
  // A number of 0 keeps nothing, and is tested first because number - 1 would wrap around.
  for (std::size_t i = 0; number && i < ranking.size(); ++i) {
    // Of the sums 9, 7, 7 and 5 a number of 2 keeps 9 and the first 7. With ties the other 7 stays
    // too, as it equals the last one kept.
    const bool isKept = i < number || (top.includeTies && ranking[i].summary == ranking[number - 1].summary);
    if (isKept) kept.insert(ranking[i].value);
  }
  Records result;
  // Goes over the records again instead of joining the groups, which keeps them in their former
  // order.
  for (const Record& record : records) {
    if (kept.contains(value(*top.groupField, record))) result.push_back(record);
  }
  return result;
}

std::vector<Cells> Evaluation::run() {
  Records records = joined();
  std::erase_if(records, [&](const Record& record) { return !matches(query_.recordSelection, {record}); });
  // Each ranking works on the records as they were selected, not on what another ranking has left.
  // The result is what all of them keep.
  const Records selected = records;
  for (const DbTopNInfo* top : std::span(query_.topNs, query_.topNCount)) {
    const Records kept = topGroups(selected, *top);
    // Records are equal if they point to the same rows, so two rows with equal contents aren't
    // mistaken for each other.
    std::erase_if(records, [&](const Record& record) { return !std::ranges::count(kept, record); });
  }

  const std::span fields(query_.fields, query_.fieldCount);
  std::vector<Records> groups;
  if (query_.groupCount) {
    // The map gathers the records with equal values, nulls among them, and puts the groups in the
    // order of those values.
    std::map<Cells, Records> byValues;
    for (const Record& record : records) {
      Cells values;
      for (const DbGroupField* group : std::span(query_.groups, query_.groupCount)) {
        values.push_back(value(*group->field, record));
      }
      byValues[values].push_back(record);
    }
    for (auto& [values, group] : byValues) groups.push_back(std::move(group));
  } else if (std::ranges::any_of(fields, [](const DbFieldInfo* field) { return field->summaryOperation != 0; })) {
    // A summary without grouping makes one group of all records. It exists even if there are none,
    // so a count can give 0.
    groups.push_back(records);
  } else {
    for (const Record& record : records) groups.push_back({record});
  }

  struct Row {
    Cells cells;
    Cells sortedBy;
  };
  std::vector<Row> rows;
  for (const Records& group : groups) {
    if (!matches(query_.groupSelection, group)) continue;
    Row row;
    for (const DbFieldInfo* field : fields) row.cells.push_back(value(*field, group));
    // Found while the group is at hand, since a query may sort by fields that it doesn't give out.
    for (const DbSortField* sort : std::span(query_.sorts, query_.sortCount)) {
      row.sortedBy.push_back(value(*sort->field, group));
    }
    // Compares just the cells given out. Of equal rows the first one stays, with its values for
    // sorting.
    if (query_.selectDistinct && std::ranges::count(rows, row.cells, &Row::cells)) continue;
    rows.push_back(std::move(row));
  }
  std::ranges::stable_sort(rows, [&](const Row& a, const Row& b) {
    for (std::uint32_t i = 0; i < query_.sortCount; ++i) {
      if (a.sortedBy[i] == b.sortedBy[i]) continue;
      // Equal cells were skipped, so for a descending order the answer can simply be turned round.
      // This moves nulls to the other end as well.
      return isBefore(a.sortedBy[i], b.sortedBy[i]) == (query_.sorts[i]->ascending == 1);
    }
    return false;
  });
  std::vector<Cells> result;
  for (Row& row : rows) result.push_back(std::move(row.cells));
  return result;
}

}  // namespace

std::vector<Cells> evaluate(const DbQueryDefinition& query, const std::vector<MemoryTable>& tables, bool nullsAreHigh) {
  return Evaluation(query, tables, nullsAreHigh).run();
}

}  // namespace tv
