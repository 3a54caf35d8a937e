#include "odbc/sql/expression_writer.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <iterator>
#include <span>

#include "driverkit/dates.h"
#include "driverkit/driver.h"
#include "driverkit/values.h"
#include "odbc/sql/date_texts.h"
#include "odbc/sql/intervals.h"
#include "odbc/sql/literals.h"
#include "odbc/value_types.h"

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

// Of QELinkOperatorEnum.
constexpr std::uint32_t andLink = 1;
constexpr std::uint32_t orLink = 2;
constexpr std::uint32_t unknownLink = 4096;

// By operator, each before its negation.
constexpr std::u16string_view comparisonTexts[] = {u"=", u"<>", u"<", u">=", u">", u"<="};

struct LinkComparison {
  std::uint32_t link;
  std::uint32_t test;      // of QERangeOperatorEnum
  std::uint32_t mirrored;  // with the sides exchanged
};
constexpr LinkComparison linkComparisons[] = {{4, 1, 1}, {8, 2, 2}, {16, 3, 5}, {32, 6, 4}, {64, 5, 3}, {128, 4, 6}};

struct Calculation {
  std::uint32_t link;
  std::u16string_view text;
};
constexpr Calculation calculations[] = {{256, u" + "}, {512, u" - "}, {1024, u" * "}, {2048, u" / "}};

// A source may refuse conditions that nest too deeply, which each further one does in a plain row of them.
constexpr std::size_t longestRow = 500;

[[noreturn]] void fail(std::u16string text) { throw DriverError(DbErr_InvalidArgument, std::move(text)); }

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

// Which texts hold a date or time in a column of the type. A time may stand in a column of dates.
std::uint32_t formOf(std::uint32_t type, const DbDateTime& value) {
  return type == QETimeValue || value.date == noDbDate ? QETimeValue : QEDatetimeValue;
}

// Without an exponent, which not every type takes.
std::u16string plainNumber(const DbValue& value) {
  if (value.valueType != QENumberValue) return writeLiteral({}, value, value.valueType, true);
  std::array<char, 1100> text;
  const double number = *static_cast<const double*>(value.data);
  return fromUtf8(
      {text.data(), std::to_chars(text.data(), text.data() + text.size(), number, std::chars_format::fixed).ptr});
}

// The number that SQLite writes so.
std::optional<Owned<DbValue>> numberIn(const DbValue& value) {
  if (value.valueKind != DbValueKind_Single || value.valueType != QEStringValue) return std::nullopt;
  std::u16string_view text = static_cast<const char16_t*>(value.data);
  const std::int64_t integer = leadingInteger(text).value_or(0);
  if (toText(integer) == text) return makeValue(QEInt64sValue, &integer);
  const std::optional<double> number = parseNumber(text);
  if (text.ends_with(u".0")) text.remove_suffix(2);
  if (!number || toText(*number) != text) return std::nullopt;
  return makeValue(QENumberValue, &*number);
}

std::u16string inParentheses(std::u16string_view text) { return u"(" + std::u16string(text) + u")"; }

// Joins conditions that are written already.
void add(std::u16string& text, std::u16string_view separator, std::u16string_view condition) {
  if (!text.empty()) text += separator;
  text += condition;
}

std::u16string compare(std::u16string_view first, std::u16string_view comparison, std::u16string_view second) {
  std::u16string result(first);
  return ((result += u' ') += comparison) += (u' ' + std::u16string(second));
}

std::u16string joined(std::vector<std::u16string> conditions, std::u16string_view separator) {
  while (conditions.size() > longestRow) {
    std::vector<std::u16string> rows;
    for (std::size_t i = 0; i < conditions.size(); i += longestRow) {
      const auto start = conditions.begin() + i;
      const auto end = start + std::min(longestRow, conditions.size() - i);
      rows.push_back(inParentheses(joined({start, end}, separator)));
    }
    conditions = std::move(rows);
  }
  std::u16string text;
  for (const std::u16string& condition : conditions) add(text, separator, condition);
  return text;
}

const DbFieldInfo* fieldIn(const DbValue* value) {
  return value && value->valueKind == DbValueKind_Field ? static_cast<const DbFieldInfo*>(value->data) : nullptr;
}

bool hasFractions(std::uint32_t type) {
  return type == QENumberValue || type == QECurrencyValue || type == QEDecimalValue;
}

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
    : dialect_(dialect),
      query_(query),
      forDisplay_(forDisplay),
      comparesForms_(dialect.hasLooseTypes && !forDisplay),
      parameterText_(std::move(parameterText)) {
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
  // The lowest, highest and different ones of what is read.
  const bool needsKey = comparesForms_ && isDateOrTime(field.valueType) && summary != count;
  return std::u16string(summaryOpenings[summary]) + (needsKey ? dateKey(text, field.valueType) : text) + u")";
}

std::u16string ExpressionWriter::operand(const DbFieldInfo& field) {
  return field.fieldKind == DbFieldKind_Expression && !field.summaryOperation ? inParentheses(this->field(field))
                                                                              : this->field(field);
}

std::u16string ExpressionWriter::key(const DbFieldInfo& field) {
  const std::uint32_t type = resultTypeOf(field);
  if (!comparesForms_ || !isDateOrTime(type)) return this->field(field);
  return dateKey(operand(field), type);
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
  std::vector<std::u16string> conditions;
  for (const DbRangeInfoNode* child : std::span(node.children, node.children ? node.childCount : 0)) {
    if (!child) continue;
    std::u16string text = criteria(*child);
    const bool isOther = child->nodeType == (isOr ? DbRangeNode_And : DbRangeNode_Or);
    if (text.empty() && !isOr) continue;
    conditions.push_back(text.empty() ? std::u16string(always) : isOther ? inParentheses(text) : text);
  }
  if (isOr && conditions.empty()) return std::u16string(never);
  return joined(std::move(conditions), isOr ? u" OR " : u" AND ");
}

std::u16string ExpressionWriter::condition(const DbRangeCondition& condition) {
  const std::uint32_t number = condition.rangeOperator;
  if (!condition.field || number < equal || number > isNull + 1) fail(u"A condition of the query is incomplete.");
  const bool isNegated = number % 2 == 0;
  const Test test{*condition.field, operand(*condition.field), number - isNegated, isNegated};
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
  return testSingle(test, value);
}

std::u16string ExpressionWriter::testSingle(const Test& test, const DbValue& value) {
  const std::uint32_t type = resultTypeOf(test.field);
  const std::u16string_view comparison = comparisonTexts[test.rangeOperator - 1 + test.isNegated];
  if (const DbFieldInfo* other = fieldIn(&value)) {
    const std::uint32_t otherType = resultTypeOf(*other);
    const bool areDateTexts = comparesForms_ && isDateOrTime(type) && isDateOrTime(otherType);
    return areDateTexts ? compareDates(test.operand, type, comparison, operand(*other), otherType)
                        : compare(test.operand, comparison, operand(*other));
  }
  if (test.rangeOperator == equal) return isAmong(test, {&value});
  if (const DbDateTime* date = dateTextIn(type, value)) {
    return compareDate(test.operand, formOf(type, *date), comparison, *date);
  }
  const auto interval = intervalAround(type, value);
  const bool isBehind = test.rangeOperator == greaterThan;
  if (!interval || !isBehind) {
    return compare(test.operand, comparison, this->value(*comparable(test.field, interval ? *interval->start : value)));
  }
  if (!interval->end->data) return test.isNegated ? test.operand + u" IS NOT NULL" : std::u16string(never);
  return compare(test.operand, test.isNegated ? u"<" : u">=", this->value(*comparable(test.field, *interval->end)));
}

// Each value in the way that suits its kind.
std::u16string ExpressionWriter::isAmong(const Test& test, const std::vector<const DbValue*>& values) {
  const std::uint32_t type = resultTypeOf(test.field);
  std::vector<std::u16string> plainOnes, conditions;
  std::vector<DbDateTime> dates, times;
  std::vector<Interval> intervals;
  for (const DbValue* value : values) {
    if (const DbDateTime* date = dateTextIn(type, *value)) {
      (formOf(type, *date) == QETimeValue ? times : dates).push_back(*date);
    } else if (auto interval = intervalAround(type, *value)) {
      intervals.push_back(std::move(*interval));
    } else {
      plainOnes.push_back(this->value(*comparable(test.field, *value)));
      // In a column without a type, 5 isn't '5' but is read so.
      const auto number = type == QEStringValue && comparesForms_ ? numberIn(*value) : std::nullopt;
      if (number) plainOnes.push_back(this->value(**number));
    }
  }
  const std::u16string_view no = test.isNegated ? u"NOT " : u"";
  if (plainOnes.size() == 1) {
    conditions.push_back(compare(test.operand, test.isNegated ? u"<>" : u"=", plainOnes[0]));
  } else if (!plainOnes.empty()) {
    conditions.push_back(
        compare(test.operand, test.isNegated ? u"NOT IN" : u"IN", inParentheses(joined(std::move(plainOnes), u", "))));
  }
  for (const auto& [form, items] : {std::pair(QEDatetimeValue, &dates), std::pair(QETimeValue, &times)}) {
    if (!items->empty()) conditions.push_back(std::u16string(no) + isAmongDates(test.operand, form, *items));
  }
  for (const Interval& interval : intervals) {
    const auto compareWith = [&](std::u16string_view comparison, const DbValue& end) {
      return compare(test.operand, comparison, value(*comparable(test.field, end)));
    };
    std::u16string text = compareWith(test.isNegated ? u"<" : u">=", *interval.start);
    if (interval.end->data) {  // nothing comes behind the last time of a day
      text += test.isNegated ? u" OR " : u" AND ";
      text = inParentheses(text + compareWith(test.isNegated ? u">=" : u"<", *interval.end));
    }
    conditions.push_back(std::move(text));
  }
  const bool isCombined = conditions.size() > 1;
  const std::u16string result = joined(std::move(conditions), test.isNegated ? u" AND " : u" OR ");
  return isCombined ? inParentheses(result) : result;
}

const DbDateTime* ExpressionWriter::dateTextIn(std::uint32_t type, const DbValue& value) const {
  const bool isDateText = comparesForms_ && isDateOrTime(type) && value.valueKind == DbValueKind_Single && value.data &&
                          isDateOrTime(value.valueType);
  return isDateText ? static_cast<const DbDateTime*>(value.data) : nullptr;
}

std::optional<Interval> ExpressionWriter::intervalAround(std::uint32_t type, const DbValue& value) const {
  return forDisplay_ ? std::nullopt : intervalOf(dialect_, value, type);
}

// The engine gives every date and time as both, but a source may compare them in the form of the field's
// type.
Owned<DbValue> ExpressionWriter::comparable(const DbFieldInfo& field, const DbValue& value) const {
  const std::uint32_t type = resultTypeOf(field);
  if (value.valueKind != DbValueKind_Single || !value.data) return Owned(&value);
  if (isDateOrTime(value.valueType)) return withTypeOf(value, type);
  // A numeric index isn't used for a floating number, and an amount of money equals no number at all.
  const bool meetsAsText = dialect_.infersTypes && field.fieldKind == DbFieldKind_Database && hasFractions(type) &&
                           hasFractions(field.valueType) && isNumber(value.valueType) && !forDisplay_;
  if (meetsAsText) return makeTextValue(plainNumber(value));
  if (type != QENumberValue || field.precision != singlePrecision || !isNumber(value.valueType)) return Owned(&value);
  const double single = static_cast<float>(toDouble(value));  // 0.1 isn't the same number in 4 bytes and in 8
  return makeValue(QENumberValue, &single);
}

// A value is in the list when it passes the test with one of its items.
std::u16string ExpressionWriter::testList(const Test& test, const DbValueList& list) {
  if (test.rangeOperator == lessThan || test.rangeOperator == greaterThan) {
    fail(u"A list can't be compared with less or greater. Use a single value.");
  }
  std::vector<const DbValue*> singles, others;
  for (const DbValue* item : std::span(list.items, list.items ? list.count : 0)) {
    if (!item) continue;
    const bool isSingle = test.rangeOperator == equal && item->valueKind == DbValueKind_Single && item->data;
    (isSingle ? singles : others).push_back(item);
  }
  std::vector<std::u16string> conditions;
  if (!singles.empty()) conditions.push_back(isAmong(test, singles));
  for (const DbValue* item : others) conditions.push_back(this->test(test, *item));
  if (conditions.empty()) return test.isNegated ? test.operand + u" IS NOT NULL" : std::u16string(never);
  const bool isCombined = conditions.size() > 1;
  const std::u16string result = joined(std::move(conditions), test.isNegated ? u" AND " : u" OR ");
  return isCombined ? inParentheses(result) : result;
}

std::u16string ExpressionWriter::testRange(const Test& test, const DbRangeValue& range) {
  if (test.rangeOperator != equal) fail(u"A range can only be equal or not equal to a field.");
  const bool isNegated = test.isNegated;
  std::u16string result;
  const auto testEnd = [&](const DbValue* end, RangeOperator beyond, RangeOperator within, std::uint16_t isInclusive) {
    if (!end || end->valueKind == DbValueKind_None || !end->data) return;
    const bool includes = isInclusive == 1;
    const Test endTest{test.field, test.operand, includes ? beyond : within, includes ? !isNegated : isNegated};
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
  return comparison(node);
}

std::u16string ExpressionWriter::comparison(const DbLinkTreeNode& node) {
  const auto found = std::ranges::find(linkComparisons, node.linkOperator, &LinkComparison::link);
  if (found == std::end(linkComparisons)) fail(u"Two tables are linked by something that isn't a comparison.");
  if (!node.from || !node.to) fail(u"A link between two tables has only one side.");
  const DbFieldInfo* from = fieldIn(node.from->operand);
  const DbFieldInfo* to = fieldIn(node.to->operand);
  const auto isValue = [](const DbLinkTreeNode& side) {
    return side.operand && side.operand->valueKind == DbValueKind_Single && side.operand->data;
  };
  const bool isPlain = from && (to || isValue(*node.to));
  if (isPlain || (to && isValue(*node.from))) {
    const std::uint32_t number = isPlain ? found->test : found->mirrored;
    const bool isNegated = number % 2 == 0;
    const DbFieldInfo& field = isPlain ? *from : *to;
    return testSingle({field, operand(field), number - isNegated, isNegated},
                      *(isPlain ? node.to : node.from)->operand);
  }
  const std::u16string first = linkOperand(node.from);
  return compare(first, comparisonTexts[found->test - 1], linkOperand(node.to));
}

std::u16string ExpressionWriter::linkOperand(const DbLinkTreeNode* node) {
  if (!node) fail(u"A link between two tables has only one side.");
  if (node->nodeKind != DbLinkNode_Operand) {
    const auto found = std::ranges::find(calculations, node->linkOperator, &Calculation::link);
    if (found == std::end(calculations)) fail(u"A link between two tables compares what has no value.");
    std::u16string result = linkOperand(node->from);
    result += found->text;
    return inParentheses(result += linkOperand(node->to));
  }
  if (const DbFieldInfo* field = fieldIn(node->operand)) return operand(*field);
  if (!node->operand || node->operand->valueKind != DbValueKind_Single) {
    throw DriverError(DbErr_WrongOperand, u"Tables can only be linked by fields and single values.");
  }
  return value(*node->operand);
}

}  // namespace tv::odbc
