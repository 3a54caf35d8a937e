#include "odbc/sql/expression_writer.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <iterator>
#include <span>

#include "driverkit/dates.h"
#include "driverkit/driver.h"
#include "driverkit/values.h"
#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

// Of QERangeOperatorEnum; the number after each is its negation.
enum RangeOperator : std::uint32_t { equal = 1, lessThan = 3, greaterThan = 5, like = 7, startsWith = 9, isNull = 11 };

constexpr std::u16string_view never = u"1 = 0";
constexpr std::u16string_view always = u"1 = 1";

// Of QESummaryOperationEnum.
enum Summary : std::uint32_t { none = 0, maximum = 3, minimum = 4, count = 5, distinctCount = 6, firstStatistic = 7 };

// By summary.
constexpr std::u16string_view summaryOpenings[] = {
    u"",          u"SUM(",    u"AVG(", u"MAX(", u"MIN(", u"COUNT(", u"COUNT(DISTINCT ", u"STDDEV_SAMP(", u"STDDEV_POP(",
    u"VAR_SAMP(", u"VAR_POP("};

struct LinkOperator {
  std::uint32_t number;  // QELinkOperatorEnum
  std::u16string_view text;
};
constexpr std::uint32_t andLink = 1;
constexpr std::uint32_t orLink = 2;
constexpr std::uint32_t unknownLink = 4096;
constexpr LinkOperator comparisons[] = {{4, u" = "},   {8, u" <> "}, {16, u" < "},
                                        {32, u" <= "}, {64, u" > "}, {128, u" >= "}};
constexpr LinkOperator calculations[] = {{256, u" + "}, {512, u" - "}, {1024, u" * "}, {2048, u" / "}};

[[noreturn]] void fail(std::u16string text) { throw DriverError(DbErr_InvalidArgument, std::move(text)); }

std::u16string_view findText(std::span<const LinkOperator> operators, std::uint32_t number) {
  const auto found = std::ranges::find(operators, number, &LinkOperator::number);
  return found == operators.end() ? std::u16string_view() : found->text;
}

bool isDateOrTime(std::uint32_t type) { return type == QEDateValue || type == QETimeValue || type == QEDatetimeValue; }

// The engine gives every date and time as both, but a source may compare them as texts, in the form of
// the field's type.
Owned<DbValue> withTypeOf(const DbValue& value, std::uint32_t type) {
  Owned<DbValue> result(&value);
  if (!result->data || value.valueType == type || !isDateOrTime(value.valueType) || !isDateOrTime(type)) return result;
  const auto& dateTime = *static_cast<const DbDateTime*>(result->data);
  const bool isBetweenDates = type == QEDateValue && (dateTime.time > 0 || dateTime.nanoseconds);
  const bool lacksDate = type != QETimeValue && dateTime.date == noDbDate;
  if (!isBetweenDates && !lacksDate) result->valueType = type;
  return result;
}

// Joins conditions that are written already.
void add(std::u16string& text, std::u16string_view separator, std::u16string_view condition) {
  if (!text.empty()) text += separator;
  text += condition;
}

std::u16string inParentheses(std::u16string_view text) { return u"(" + std::u16string(text) + u")"; }

}  // namespace

std::uint32_t resultTypeOf(const DbFieldInfo& field) {
  const std::uint32_t summary = field.summaryOperation;
  if (summary == none || summary == maximum || summary == minimum) return field.valueType;
  if (summary == count || summary == distinctCount) return QEInt32uValue;
  const bool isExact = field.valueType == QEDecimalValue || field.valueType == QECurrencyValue;
  return isExact && summary < firstStatistic ? QEDecimalValue : QENumberValue;
}

ExpressionWriter::ExpressionWriter(const Dialect& dialect, const DbQueryDefinition& query, bool forDisplay,
                                   ParameterText parameterText)
    : dialect_(dialect), query_(query), forDisplay_(forDisplay), parameterText_(std::move(parameterText)) {
  for (const DbTableInfo* table : std::span(query.tables, query.nTables)) aliasOf(*table);
}

// ---- Fields and values ----

std::u16string ExpressionWriter::aliasOf(const DbTableInfo& table) {
  const auto known = std::ranges::find(aliases_, &table, &decltype(aliases_)::value_type::first);
  if (known != aliases_.end()) return known->second;
  std::u16string_view wanted = textOf(table.alias);
  if (wanted.empty()) wanted = textOf(table.name);
  return aliases_.emplace_back(&table, newAlias(wanted)).second;
}

std::u16string ExpressionWriter::newAlias(std::u16string_view wanted) {
  std::u16string alias(wanted);
  const auto isTaken = [&](const auto& known) { return equalNoCase(known.second, alias); };
  for (std::int64_t number = 2; std::ranges::any_of(aliases_, isTaken); ++number) {
    alias = std::u16string(wanted) + u"_" + toText(number);
  }
  return alias;
}

std::u16string ExpressionWriter::field(const DbFieldInfo& field) {
  std::u16string text;
  if (field.fieldKind == DbFieldKind_Expression) {
    text = textOf(field.expressionText);
    if (trim(text).empty()) fail(u"The expression field " + std::u16string(textOf(field.name)) + u" is empty.");
  } else {
    if (field.table) text = quoteIdentifier(dialect_, aliasOf(*field.table)) + u".";
    text += quoteIdentifier(dialect_, textOf(field.name));
  }
  const std::uint32_t summary = field.summaryOperation;
  if (!summary) return text;
  if (summary >= std::size(summaryOpenings)) fail(u"The data source has no such summary.");
  if (summary >= firstStatistic && !dialect_.hasStatistics) {
    fail(
        u"The data source has no standard deviations and variances. Read the records and summarize them in the "
        u"report.");
  }
  return std::u16string(summaryOpenings[summary]) + text + u")";
}

std::u16string ExpressionWriter::value(const DbValue& value) {
  if (value.valueKind == DbValueKind_Field && value.data) return field(*static_cast<const DbFieldInfo*>(value.data));
  if (value.valueKind == DbValueKind_Parameter && value.data) {
    const auto& parameter = *static_cast<const DbParameterInfo*>(value.data);
    if (const DbValue* known = valueOf(parameter)) return this->value(*known);
    const std::u16string name(textOf(parameter.name));
    if (forDisplay_) return u"{?" + name + u"}";
    fail(u"The parameter " + name + u" has no value. Give it one and run the query again.");
  }
  if (forDisplay_) return writeLiteral(dialect_, value, value.valueType, true);
  values_.emplace_back(&value);
  return parameterText_ ? parameterText_(values_.size() - 1) : u"?";
}

const DbValue* ExpressionWriter::valueOf(const DbParameterInfo& parameter) const {
  const bool hasValues = query_.parameters && query_.parameterValues;
  for (std::uint32_t i = 0; hasValues && i < query_.parameterCount; ++i) {
    const DbValue* value = query_.parameterValues[i];
    const bool isThis = equalNoCase(textOf(query_.parameters[i]->name), textOf(parameter.name));
    if (isThis && value && value->valueKind != DbValueKind_Parameter) return value;
  }
  const DbValue* value = parameter.defaultValue;
  return value && value->valueKind != DbValueKind_Parameter ? value : nullptr;
}

// ---- Criteria ----

std::u16string ExpressionWriter::criteria(const DbRangeInfoNode& node) {
  if (node.nodeType != DbRangeNode_And && node.nodeType != DbRangeNode_Or) {
    return node.condition ? condition(*node.condition) : std::u16string();
  }
  const bool isOr = node.nodeType == DbRangeNode_Or;
  std::u16string result;
  for (const DbRangeInfoNode* child : std::span(node.children, node.children ? node.childCount : 0)) {
    if (!child) continue;
    std::u16string text = criteria(*child);
    const bool isOther = child->nodeType == (isOr ? DbRangeNode_And : DbRangeNode_Or);
    if (text.empty() && !isOr) continue;
    add(result, isOr ? u" OR " : u" AND ", text.empty() ? always : isOther ? inParentheses(text) : text);
  }
  return isOr && result.empty() ? std::u16string(never) : result;
}

std::u16string ExpressionWriter::condition(const DbRangeCondition& condition) {
  const std::uint32_t number = condition.rangeOperator;
  if (!condition.field || number < equal || number > isNull + 1) fail(u"A condition of the query is incomplete.");
  const bool isNegated = number % 2 == 0;
  std::u16string operand = field(*condition.field);
  if (condition.field->fieldKind == DbFieldKind_Expression) operand = inParentheses(operand);
  const Test test{operand, condition.field->valueType, number - isNegated, isNegated};
  static const DbValue nothing;
  return this->test(test, condition.value ? *condition.value : nothing);
}

std::u16string ExpressionWriter::test(const Test& test, const DbValue& value) {
  const std::u16string isThere = test.operand + u" IS NOT NULL";
  const bool isEmpty = value.valueKind == DbValueKind_None || !value.data;
  if (test.rangeOperator == isNull || (isEmpty && test.rangeOperator == equal)) {
    return test.isNegated ? isThere : test.operand + u" IS NULL";
  }
  // Nothing is less or greater than nothing, or like it.
  if (isEmpty) return test.isNegated ? isThere : std::u16string(never);
  if (value.valueKind == DbValueKind_List) return testList(test, *static_cast<const DbValueList*>(value.data));
  if (value.valueKind == DbValueKind_Range) return testRange(test, *static_cast<const DbRangeValue*>(value.data));
  if (value.valueKind == DbValueKind_Parameter) {
    if (const DbValue* known = valueOf(*static_cast<const DbParameterInfo*>(value.data)))
      return this->test(test, *known);
  }
  if (test.rangeOperator == like || test.rangeOperator == startsWith) return testPattern(test, value);
  // By operator, each before its negation.
  static constexpr std::u16string_view comparisons[] = {u" = ", u" <> ", u" < ", u" >= ", u" > ", u" <= "};
  const std::u16string_view comparison = comparisons[test.rangeOperator - 1 + test.isNegated];
  return test.operand + std::u16string(comparison) + this->value(*withTypeOf(value, test.type));
}

// A value is in the list when it passes the test with one of its items.
std::u16string ExpressionWriter::testList(const Test& test, const DbValueList& list) {
  if (test.rangeOperator == lessThan || test.rangeOperator == greaterThan) {
    fail(u"A list can't be compared with less or greater. Use a single value.");
  }
  const std::span items(list.items, list.items ? list.count : 0);
  const auto isPlain = [&](const DbValue* item) {
    return test.rangeOperator == equal && item && item->valueKind == DbValueKind_Single && item->data;
  };
  std::u16string result;
  for (const DbValue* item : items) {
    if (isPlain(item)) add(result, u", ", value(*withTypeOf(*item, test.type)));
  }
  if (!result.empty()) result = test.operand + (test.isNegated ? u" NOT IN (" : u" IN (") + result + u")";
  bool isCombined = false;
  for (const DbValue* item : items) {
    if (!item || isPlain(item)) continue;
    isCombined = !result.empty();
    add(result, test.isNegated ? u" AND " : u" OR ", this->test(test, *item));
  }
  if (result.empty()) return test.isNegated ? test.operand + u" IS NOT NULL" : std::u16string(never);
  return isCombined ? inParentheses(result) : result;
}

std::u16string ExpressionWriter::testRange(const Test& test, const DbRangeValue& range) {
  if (test.rangeOperator != equal) fail(u"A range can only be equal or not equal to a field.");
  const bool isNegated = test.isNegated;
  std::u16string result;
  const auto testEnd = [&](const DbValue* end, RangeOperator beyond, RangeOperator within, std::uint16_t isInclusive) {
    if (!end || end->valueKind == DbValueKind_None || !end->data) return;
    const bool includes = isInclusive == 1;
    const Test endTest{test.operand, test.type, includes ? beyond : within, includes ? !isNegated : isNegated};
    add(result, isNegated ? u" OR " : u" AND ", this->test(endTest, *end));
  };
  testEnd(range.startValue, lessThan, greaterThan, range.startInclusive);
  testEnd(range.endValue, greaterThan, lessThan, range.endInclusive);
  if (result.empty()) return isNegated ? std::u16string(never) : test.operand + u" IS NOT NULL";
  return inParentheses(result);
}

// The engine's patterns have * and ?, and a backslash before what stands for itself.
std::u16string ExpressionWriter::testPattern(const Test& test, const DbValue& value) {
  std::u16string result = test.operand + (test.isNegated ? u" NOT LIKE " : u" LIKE ");
  if (value.valueKind == DbValueKind_Parameter) return result + this->value(value);
  if (value.valueKind != DbValueKind_Single || (value.valueType != QEStringValue && value.valueType != QEMemoValue)) {
    fail(u"Only texts can be searched for by their beginning or a pattern.");
  }
  constexpr char16_t escape = u'!';
  std::u16string pattern;
  bool needsEscape = false;
  bool isLiteral = test.rangeOperator == startsWith;
  for (const char16_t character : std::u16string_view(static_cast<const char16_t*>(value.data))) {
    if (!isLiteral && character == u'\\') {
      isLiteral = true;
      continue;
    }
    if (!isLiteral && (character == u'*' || character == u'?')) {
      pattern += character == u'*' ? u'%' : u'_';
      continue;
    }
    isLiteral = test.rangeOperator == startsWith;
    const bool hasMeaning = character == u'%' || character == u'_' || character == escape;
    if (hasMeaning) pattern += escape;
    pattern += character;
    // Some sources take a backslash for the escape character unless told otherwise.
    needsEscape = needsEscape || hasMeaning || character == u'\\';
  }
  if (test.rangeOperator == startsWith) pattern += u'%';
  result += this->value(*makeTextValue(pattern));
  return needsEscape ? result + u" ESCAPE '!'" : result;
}

// ---- Links ----

std::u16string ExpressionWriter::links(const DbLinkTreeNode& node) {
  if (node.nodeKind != DbLinkNode_Operator || node.linkOperator == unknownLink) return {};
  if (node.linkOperator == andLink || node.linkOperator == orLink) {
    std::u16string result;
    for (const DbLinkTreeNode* side : {node.from, node.to}) {
      const std::u16string text = side ? links(*side) : std::u16string();
      if (text.empty()) continue;
      const bool isOther = side->linkOperator == (node.linkOperator == andLink ? orLink : andLink);
      add(result, node.linkOperator == andLink ? u" AND " : u" OR ", isOther ? inParentheses(text) : text);
    }
    return result;
  }
  const std::u16string_view comparison = findText(comparisons, node.linkOperator);
  if (comparison.empty()) fail(u"Two tables are linked by something that isn't a comparison.");
  std::u16string result = linkOperand(node.from, node.to);
  result += comparison;
  return result += linkOperand(node.to, node.from);
}

std::u16string ExpressionWriter::linkOperand(const DbLinkTreeNode* node, const DbLinkTreeNode* other) {
  if (!node) fail(u"A link between two tables has only one side.");
  if (node->nodeKind != DbLinkNode_Operand) {
    const std::u16string_view calculation = findText(calculations, node->linkOperator);
    if (calculation.empty()) fail(u"A link between two tables compares what has no value.");
    std::u16string result = linkOperand(node->from, other);
    result += calculation;
    return inParentheses(result += linkOperand(node->to, other));
  }
  const auto isField = [](const DbLinkTreeNode* side) {
    return side && side->operand && side->operand->valueKind == DbValueKind_Field && side->operand->data;
  };
  if (isField(node)) {
    const auto& field = *static_cast<const DbFieldInfo*>(node->operand->data);
    return field.fieldKind == DbFieldKind_Expression ? inParentheses(this->field(field)) : this->field(field);
  }
  if (!node->operand || node->operand->valueKind != DbValueKind_Single) {
    throw DriverError(DbErr_WrongOperand, u"Tables can only be linked by fields and single values.");
  }
  if (!isField(other)) return value(*node->operand);
  return value(*withTypeOf(*node->operand, static_cast<const DbFieldInfo*>(other->operand->data)->valueType));
}

}  // namespace tv::odbc
