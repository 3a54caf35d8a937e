/*
 * Turns a query's criteria and the links between its tables, both given as trees, into the text of
 * SQL conditions. criteria() goes down through AND and OR nodes to condition(), which splits the
 * operator into a plain test and a negation, and test() then chooses by the kind of value, calling
 * itself again for parameters whose value is known. links() walks its own tree and doesn't pass
 * through test(). Both leave ordinary comparisons to comparisons_, and the writing of fields and
 * values to expressions_. An empty text means that nothing is restricted, which differs from a
 * condition that is false.
 */
#include "odbc/sql/condition_writer.h"

#include <tvqe/tables.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <span>

#include "driverkit/driver.h"
#include "driverkit/values.h"
#include "odbc/sql/condition_texts.h"

namespace tv::odbc {
namespace {

// Pairs a link's operator with the range operators that ask the same of a field, so that links can
// use the comparisons made for criteria.
struct LinkComparison {
  std::uint32_t link;
  std::uint32_t test;
  std::uint32_t mirrored;  // with the sides exchanged
};
// Exchanging the sides turns the direction round but doesn't negate: 5 <= a becomes a >= 5, not a
// > 5. Equal and not equal stay as they are.
constexpr LinkComparison linkComparisons[] = {
    {QEEqualLink, QESelectIfEqual, QESelectIfEqual},
    {QENotEqualLink, QESelectIfNotEqual, QESelectIfNotEqual},
    {QELessThanLink, QESelectIfLessThan, QESelectIfGreaterThan},
    {QELessThanOrEqualLink, QESelectIfNotGreaterThan, QESelectIfNotLessThan},
    {QEGreaterThanLink, QESelectIfGreaterThan, QESelectIfLessThan},
    {QEGreaterThanOrEqualLink, QESelectIfNotLessThan, QESelectIfNotGreaterThan},
};

// The arithmetic that may stand on a side of a link. The texts bring their own spaces, as
// linkOperand() puts them straight between two operands.
struct Calculation {
  std::uint32_t link;
  std::u16string_view text;
};
constexpr Calculation calculations[] = {
    {QEPlusLink, u" + "}, {QEMinusLink, u" - "}, {QEMultiplyLink, u" * "}, {QEDivideLink, u" / "}};

// Among more conditions than this, those that compare one field with single values are merged into a list.
constexpr std::size_t manyConditions = 100;

// As it doesn't return, callers can go on to use what they have just checked, such as an entry
// found in a table.
[[noreturn]] void fail(std::u16string text) { throw DriverError(DbErr_InvalidArgument, std::move(text)); }

}  // namespace

// ---- Criteria ----

std::u16string ConditionWriter::criteria(const DbRangeInfoNode& node) {
  if (node.nodeType != DbRangeNode_And && node.nodeType != DbRangeNode_Or) {
    return node.condition ? condition(*node.condition) : std::u16string();
  }
  const bool isOr = node.nodeType == DbRangeNode_Or;
  std::vector<const DbRangeInfoNode*> children;
  for (const DbRangeInfoNode* child : std::span(node.children, node.children ? node.childCount : 0))
    if (child) children.push_back(child);
  std::vector<std::u16string> conditions;
  // The lists come before the other conditions, which changes the order but not the meaning, since
  // all are joined by the same operator.
  if (children.size() > manyConditions) conditions = takeEqualities(children, isOr);
  for (const DbRangeInfoNode* child : children) {
    std::u16string text = criteria(*child);
    // Only a child of the other kind needs parentheses: a AND (b OR c) would mean something else
    // without them, while a AND b AND c may stand in one row.
    const bool isOther = child->nodeType == (isOr ? DbRangeNode_And : DbRangeNode_Or);
    // A child without text restricts nothing. AND can leave it out, but it makes a whole OR true,
    // so that 1 = 1 has to stand for it. Without that, "a = 1 or anything" would find only the
    // rows where a is 1.
    if (text.empty() && !isOr) continue;
    conditions.push_back(text.empty() ? std::u16string(always) : isOther ? inParentheses(text) : text);
  }
  // An OR with no alternatives is false, while an AND with no conditions restricts nothing and
  // stays empty. Null children were dropped before, so an OR that has only those ends here, too.
  if (isOr && conditions.empty()) return std::u16string(never);
  return conditions.empty() ? std::u16string() : combined(std::move(conditions), isOr);
}

// Removes the nodes that compare one field with many values, and returns them written as lists, which are far quicker.
std::vector<std::u16string> ConditionWriter::takeEqualities(std::vector<const DbRangeInfoNode*>& nodes, bool isOr) {
  struct Equalities {
    const DbFieldInfo* field;
    std::vector<const DbValue*> values;
  };
  // Only these fit into one list: a = 1 OR a = 2 is a IN (1, 2), and a <> 1 AND a <> 2 is a NOT IN
  // (1, 2). An a <> 1 under OR, or an a = 1 under AND, stays among the nodes.
  const std::uint32_t equality = isOr ? QESelectIfEqual : QESelectIfNotEqual;
  std::map<std::u16string, Equalities> byField;
  std::erase_if(nodes, [&](const DbRangeInfoNode* node) {
    const bool isCondition = node->nodeType != DbRangeNode_And && node->nodeType != DbRangeNode_Or && node->condition;
    if (!isCondition) return false;
    const DbRangeCondition& condition = *node->condition;
    const DbValue* value = condition.value;
    // Empty values, lists, ranges and parameters are left to test(), which has rules of its own
    // for them. isAmong() gets single values with data only.
    const bool isEquality = condition.field && condition.rangeOperator == equality && value &&
                            value->valueKind == DbValueKind_Single && value->data;
    if (!isEquality) return false;
    // Grouped by the written operand rather than by the pointer, so that separate descriptions of
    // the same field share a list.
    Equalities& found = byField[expressions_.operand(*condition.field)];
    found.field = condition.field;
    found.values.push_back(value);
    return true;
  });
  std::vector<std::u16string> conditions;
  for (const auto& [operand, found] : byField)
    conditions.push_back(comparisons_.isAmong({*found.field, operand, QESelectIfEqual, !isOr}, found.values));
  return conditions;
}

std::u16string ConditionWriter::condition(const DbRangeCondition& condition) {
  const std::uint32_t number = condition.rangeOperator;
  const bool isKnown = number >= QESelectIfEqual && number <= QESelectIfNotIsNull;
  if (!condition.field || !isKnown) fail(u"A condition of the query is incomplete.");
  // Each test is followed by its negation, the tests having odd numbers and the negations even
  // ones. "Not less than" is 4, and becomes 3, "less than", with isNegated set.
  const bool isNegated = number % 2 == 0;
  const FieldTest test{*condition.field, expressions_.operand(*condition.field), number - isNegated, isNegated};
  // Static, so that it starts zeroed and its data is null. test() thus takes a missing value for
  // an empty one.
  static const DbValue nothing;
  return this->test(test, condition.value ? *condition.value : nothing);
}

std::u16string ConditionWriter::test(const FieldTest& test, const DbValue& value) {
  const std::u16string isThere = test.operand + u" IS NOT NULL";
  const bool isEmpty = value.valueKind == DbValueKind_None || !value.data;
  // Has to come before the check for empty values, as this test needs no value and would otherwise
  // be written as 1 = 0.
  if (test.rangeOperator == QESelectIfIsNull) return test.isNegated ? isThere : test.operand + u" IS NULL";
  // No value is equal to an empty one, nor less, greater or like it.
  if (isEmpty) return test.isNegated ? isThere : std::u16string(never);
  if (value.valueKind == DbValueKind_List) return testList(test, *static_cast<const DbValueList*>(value.data));
  if (value.valueKind == DbValueKind_Range) return testRange(test, *static_cast<const DbRangeValue*>(value.data));
  // A known value may itself be a list, a range or empty, so it goes through the whole test again.
  // A parameter without one goes on as a parameter.
  if (value.valueKind == DbValueKind_Parameter) {
    if (const DbValue* known = expressions_.valueOf(*static_cast<const DbParameterInfo*>(value.data)))
      return this->test(test, *known);
  }
  if (test.rangeOperator == QESelectIfLike || test.rangeOperator == QESelectIfStartWith)
    return testPattern(test, value);
  return comparisons_.compare(test, value);
}

// A value is in the list when it passes the test with one of its items.
std::u16string ConditionWriter::testList(const FieldTest& test, const DbValueList& list) {
  // Tests for null don't get here, as test() has answered them already, so equality and the two
  // pattern tests remain.
  if (test.rangeOperator == QESelectIfLessThan || test.rangeOperator == QESelectIfGreaterThan) {
    fail(u"A list can't be compared with less or greater. Use a single value.");
  }
  std::vector<const DbValue*> singles, others;
  for (const DbValue* item : std::span(list.items, list.items ? list.count : 0)) {
    if (!item) continue;
    // Only equality can be merged into one IN. With a pattern test each item needs a LIKE of its
    // own, and ranges, parameters, inner lists and empty items go through test() one by one.
    const bool isSingle = test.rangeOperator == QESelectIfEqual && item->valueKind == DbValueKind_Single && item->data;
    (isSingle ? singles : others).push_back(item);
  }
  std::vector<std::u16string> conditions;
  if (!singles.empty()) conditions.push_back(comparisons_.isAmong(test, singles));
  for (const DbValue* item : others) conditions.push_back(this->test(test, *item));
  // Nothing is in an empty list. Its negation finds the rows that have a value, just as test()
  // does for an empty value.
  if (conditions.empty()) return test.isNegated ? test.operand + u" IS NOT NULL" : std::u16string(never);
  // To be outside the list a value must fail with every item, so the negated conditions are joined
  // with AND instead of OR.
  return combinedPart(std::move(conditions), !test.isNegated);
}

std::u16string ConditionWriter::testRange(const FieldTest& test, const DbRangeValue& range) {
  if (test.rangeOperator != QESelectIfEqual) fail(u"A range can only be equal or not equal to a field.");
  const bool isNegated = test.isNegated;
  std::vector<std::u16string> conditions;
  const auto testEnd = [&](const DbValue* end, std::uint32_t beyond, std::uint32_t within, std::uint16_t isInclusive) {
    // An end that is missing leaves the range open on that side. Passed on to test(), it would
    // become 1 = 0 and the range would find nothing.
    if (!end || end->valueKind == DbValueKind_None || !end->data) return;
    const bool includes = isInclusive == 1;
    // An inclusive end is written as the negation of lying beyond it. From 1 inclusive to 5
    // exclusive gives a >= 1 AND a < 5. When the range is negated, each end is turned round and OR
    // joins them: a < 1 OR a >= 5.
    const FieldTest endTest{test.field, test.operand, includes ? beyond : within, includes ? !isNegated : isNegated};
    conditions.push_back(this->test(endTest, *end));
  };
  testEnd(range.startValue, QESelectIfLessThan, QESelectIfGreaterThan, range.startInclusive);
  testEnd(range.endValue, QESelectIfGreaterThan, QESelectIfLessThan, range.endInclusive);
  // A range open on both sides holds every value, but not null.
  if (conditions.empty()) return isNegated ? std::u16string(never) : test.operand + u" IS NOT NULL";
  return inParentheses(combined(std::move(conditions), isNegated));
}

// PostgreSQL reads many types as texts, but has LIKE only for its real text types.
std::u16string ConditionWriter::patternOperand(const FieldTest& test) const {
  if (!dialect_.infersTypes || forDisplay_) return test.operand;
  const DbFieldInfo& field = test.field;
  const bool isOfTable = field.fieldKind == DbFieldKind_Database && field.table;
  // A column that ignores case stays as it is, because the cast to VARCHAR would make LIKE heed
  // case. The dialect may have no such function, so it is checked before the call.
  const bool ignoresCase = isOfTable && dialect_.ignoresCase && dialect_.ignoresCase(*field.table, textOf(field.name));
  return ignoresCase ? test.operand : u"CAST(" + test.operand + u" AS VARCHAR)";
}

// The engine's patterns have * and ?, and a backslash before what stands for itself.
std::u16string ConditionWriter::testPattern(const FieldTest& test, const DbValue& value) {
  std::u16string result = patternOperand(test) + (test.isNegated ? u" NOT LIKE " : u" LIKE ");
  if (value.valueKind == DbValueKind_Parameter) return result + expressions_.value(value);
  if (value.valueKind != DbValueKind_Single || !isText(value.valueType)) {
    fail(u"Only texts can be searched for by their beginning or a pattern.");
  }
  constexpr char16_t escape = u'!';
  std::u16string pattern;
  bool needsEscape = false;
  // The beginning of a text has no wildcards, so there each character, even * or a backslash,
  // stands for itself. In a pattern this holds only for the character after a backslash.
  bool isLiteral = test.rangeOperator == QESelectIfStartWith;
  for (const char16_t character : std::u16string_view(static_cast<const char16_t*>(value.data))) {
    if (!isLiteral && character == u'\\') {
      isLiteral = true;
      continue;
    }
    if (!isLiteral && (character == u'*' || character == u'?')) {
      pattern += character == u'*' ? u'%' : u'_';
      continue;
    }
    isLiteral = test.rangeOperator == QESelectIfStartWith;
    const bool hasMeaning = character == u'%' || character == u'_' || character == escape;
    // What LIKE would take for a wildcard, or for the escape character itself, is escaped. The
    // pattern 50\*_a* becomes 50*!_a% with ESCAPE '!': the first * is literal, the _ is escaped,
    // and the last * is a wildcard.
    if (hasMeaning) pattern += escape;
    pattern += character;
    // Some sources take a backslash for the escape character unless told otherwise.
    needsEscape = needsEscape || hasMeaning || character == u'\\';
  }
  if (test.rangeOperator == QESelectIfStartWith) pattern += u'%';
  result += expressions_.value(*makeTextValue(pattern));
  return needsEscape ? result + u" ESCAPE '!'" : result;
}

// ---- Links ----

std::u16string ConditionWriter::links(const DbLinkTreeNode& node) {
  if (node.nodeKind != DbLinkNode_Operator || node.linkOperator == QEUnknownLink) return {};
  if (node.linkOperator != QEAndLink && node.linkOperator != QEOrLink) return link(node);
  std::vector<std::u16string> conditions;
  for (const DbLinkTreeNode* side : {node.from, node.to}) {
    const std::u16string text = side ? links(*side) : std::u16string();
    // A side without text is left out under OR as well, unlike in criteria(). A side that is null
    // has no text either, so it isn't used below.
    if (text.empty()) continue;
    const bool isOther = side->linkOperator == (node.linkOperator == QEAndLink ? QEOrLink : QEAndLink);
    conditions.push_back(isOther ? inParentheses(text) : text);
  }
  return conditions.empty() ? std::u16string() : combined(std::move(conditions), node.linkOperator == QEOrLink);
}

std::u16string ConditionWriter::link(const DbLinkTreeNode& node) {
  const auto found = std::ranges::find(linkComparisons, node.linkOperator, &LinkComparison::link);
  if (found == std::end(linkComparisons)) fail(u"Two tables are linked by something that isn't a comparison.");
  if (!node.from || !node.to) fail(u"A link between two tables has only one side.");
  // Needs a field on the first side, which the callers have checked, and splits the number into
  // test and negation as condition() does.
  const auto compare = [&](const DbLinkTreeNode& side, const DbLinkTreeNode& other, std::uint32_t number) {
    const DbFieldInfo& field = *fieldIn(side.operand);
    const bool isNegated = number % 2 == 0;
    return comparisons_.compare({field, expressions_.operand(field), number - isNegated, isNegated}, *other.operand);
  };
  const auto isValue = [](const DbLinkTreeNode& side) {
    return side.operand && side.operand->valueKind == DbValueKind_Single && side.operand->data;
  };
  const bool startsWithField = fieldIn(node.from->operand);
  const bool endsWithField = fieldIn(node.to->operand);
  // With a field at hand, comparisons_ can fit the value to the field's type. It wants the field
  // first, so 5 < a is written as a > 5.
  if (startsWithField && (endsWithField || isValue(*node.to))) return compare(*node.from, *node.to, found->test);
  if (endsWithField && isValue(*node.from)) return compare(*node.to, *node.from, found->mirrored);
  // What is left, such as a calculation, has no single field to go by, so both sides are written
  // as they are.
  const std::u16string first = linkOperand(node.from);
  return compared(first, comparisonTexts[found->test - 1], linkOperand(node.to));
}

std::u16string ConditionWriter::linkOperand(const DbLinkTreeNode* node) {
  if (!node) fail(u"A link between two tables has only one side.");
  if (node->nodeKind != DbLinkNode_Operand) {
    const auto found = std::ranges::find(calculations, node->linkOperator, &Calculation::link);
    if (found == std::end(calculations)) fail(u"A link between two tables compares what has no value.");
    std::u16string result = linkOperand(node->from);
    result += found->text;
    // Each calculation gets its own parentheses, so the text keeps the tree's order whatever the
    // operators' precedence: a plus b, times 2, becomes ((a + b) * 2).
    return inParentheses(result += linkOperand(node->to));
  }
  if (const DbFieldInfo* field = fieldIn(node->operand)) return expressions_.operand(*field);
  if (!node->operand || node->operand->valueKind != DbValueKind_Single) {
    throw DriverError(DbErr_WrongOperand, u"Tables can only be linked by fields and single values.");
  }
  return expressions_.value(*node->operand);
}

}  // namespace tv::odbc
