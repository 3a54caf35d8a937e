#include "odbc/sql/comparison_writer.h"

#include <tvplatform/text.h>

#include <array>
#include <charconv>
#include <cmath>

#include "driverkit/dates.h"
#include "driverkit/values.h"
#include "odbc/sql/condition_texts.h"
#include "odbc/sql/date_texts.h"
#include "odbc/sql/literals.h"
#include "odbc/value_types.h"

namespace tv::odbc {
namespace {

// The engine gives every date or time as a date-time, but a source may need it as the field's type to compare it.
Owned<DbValue> withTypeOf(const DbValue& value, std::uint32_t type) {
  Owned<DbValue> result(&value);
  if (!result->data || value.valueType == type || !isDateOrTime(value.valueType) || !isDateOrTime(type)) return result;
  const auto& dateTime = *static_cast<const DbDateTime*>(result->data);
  const bool isBetweenDates = type == QEDateValue && (dateTime.time > 0 || dateTime.nanoseconds);
  const bool lacksDate = type != QETimeValue && dateTime.date == noDbDate;
  if (!isBetweenDates && !lacksDate) result->valueType = type;
  return result;
}

// Whether the value is compared with SQLite's texts as a time or as a date-time. A time may stand in a column of dates.
std::uint32_t formOf(const FieldTest& test, const DbDateTime& value) {
  return resultTypeOf(test.field) == QETimeValue || value.date == noDbDate ? QETimeValue : QEDatetimeValue;
}

// Without an exponent, which not every type takes.
std::u16string plainNumber(const DbValue& value) {
  if (value.valueType != QENumberValue) return writeLiteral({}, value, value.valueType, true);
  std::array<char, 1100> text;
  const double number = *static_cast<const double*>(value.data);
  return fromUtf8(
      {text.data(), std::to_chars(text.data(), text.data() + text.size(), number, std::chars_format::fixed).ptr});
}

// The number that a text means; with `isWrittenSo` only one that SQLite writes as that text.
std::optional<Owned<DbValue>> numberIn(const DbValue& value, bool isWrittenSo) {
  if (value.valueKind != DbValueKind_Single || value.valueType != QEStringValue) return std::nullopt;
  std::u16string_view text = static_cast<const char16_t*>(value.data);
  const std::int64_t integer = leadingInteger(text).value_or(0);
  if (toText(integer) == text) return makeValue(QEInt64sValue, &integer);
  const std::optional<double> number = parseNumber(text);
  if (text.ends_with(u".0")) text.remove_suffix(2);
  if (!number || (isWrittenSo && toText(*number) != text)) return std::nullopt;
  return makeValue(QENumberValue, &*number);
}

// Whether a column of that type of whole numbers can have the value.
bool canHold(std::uint32_t type, const DbValue& value) {
  const std::u16string text = plainNumber(value);
  const std::int64_t number = leadingInteger(text).value_or(0);
  const std::size_t otherBits = 64 - 8 * DbGetValueTypeSize(type);
  const bool fits =
      type == QEInt32uValue ? number == static_cast<std::uint32_t>(number) : number << otherBits >> otherBits == number;
  return fits && toText(number) == text;
}

// The usual spellings of texts that are read as false, and as true. Others, such as 'tRUE', are read so, but not found.
constexpr std::u16string_view truthTexts[][3] = {{u"false", u"False", u"FALSE"}, {u"true", u"True", u"TRUE"}};

bool hasFractions(std::uint32_t type) {
  return type == QENumberValue || type == QECurrencyValue || type == QEDecimalValue;
}

}  // namespace

std::u16string ComparisonWriter::compare(const FieldTest& test, const DbValue& value) {
  const std::u16string_view comparison = comparisonTexts[test.rangeOperator - 1 + test.isNegated];
  if (const DbFieldInfo* other = fieldIn(&value)) {
    const std::uint32_t type = resultTypeOf(test.field);
    const std::uint32_t otherType = resultTypeOf(*other);
    const std::u16string operand = expressions_.operand(*other);
    const bool areDateTexts = dialect_.isSqlite && isDateOrTime(type) && isDateOrTime(otherType) && !forDisplay_;
    return areDateTexts ? compareDates(test.operand, type, comparison, operand, otherType)
                        : compared(test.operand, comparison, operand);
  }
  if (test.rangeOperator == QESelectIfEqual) return isAmong(test, {&value});
  if (const DbDateTime* date = dateTextIn(test, value)) {
    return compareDate(test.operand, formOf(test, *date), comparison, *date);
  }
  if (const auto number = mayHoldNumbers(test.field) ? numberIn(value, false) : std::nullopt) {
    // For SQLite any number is less than any text.
    const auto among = [&](std::u16string_view kind, const DbValue& end) {
      return test.operand + std::u16string(kind) + compareWith(test, comparison, end);
    };
    return inParentheses(among(u" < '' AND ", **number) + u" OR " + among(u" >= '' AND ", value));
  }
  const auto interval = intervalAround(test, value);
  if (!interval) return compareWith(test, comparison, value);
  if (test.rangeOperator == QESelectIfLessThan) return compareWith(test, comparison, *interval->start);
  if (interval->end->data) return compareWith(test, test.isNegated ? u"<" : u">=", *interval->end);
  return test.isNegated ? test.operand + u" IS NOT NULL" : std::u16string(never);
}

std::u16string ComparisonWriter::isAmong(const FieldTest& test, const std::vector<const DbValue*>& values) {
  std::vector<std::u16string> conditions;
  std::vector<Owned<DbValue>> plainOnes;
  std::vector<DbDateTime> dates, times;
  std::vector<Interval> intervals;
  for (const DbValue* value : values) {
    if (const DbDateTime* date = dateTextIn(test, *value)) {
      (formOf(test, *date) == QETimeValue ? times : dates).push_back(*date);
    } else if (auto interval = intervalAround(test, *value)) {
      intervals.push_back(std::move(*interval));
    } else {
      plainOnes.push_back(comparable(test.field, *value));
      if (auto number = mayHoldNumbers(test.field) ? numberIn(*value, true) : std::nullopt)
        plainOnes.push_back(std::move(*number));
      if (!mayBeTruthText(*value)) continue;
      for (const std::u16string_view text : truthTexts[*static_cast<const std::uint16_t*>(value->data) == 1])
        plainOnes.push_back(makeTextValue(text));
    }
  }
  const bool needsList = !plainOnes.empty() && !test.isNegated && mayBeRounded(test.field, *plainOnes[0]);
  if (plainOnes.size() == 1 && !needsList) {
    conditions.push_back(compared(test.operand, test.isNegated ? u"<>" : u"=", expressions_.value(*plainOnes[0])));
  } else if (!plainOnes.empty()) {
    const std::u16string list = expressions_.values(pointersTo(plainOnes)) + (needsList ? u", NULL" : u"");
    conditions.push_back(compared(test.operand, test.isNegated ? u"NOT IN" : u"IN", inParentheses(list)));
  }
  for (const auto& [form, items] : {std::pair(QEDatetimeValue, &dates), std::pair(QETimeValue, &times)}) {
    if (items->empty()) continue;
    conditions.push_back((test.isNegated ? u"NOT " : u"") + isAmongDates(test.operand, form, *items));
  }
  for (const Interval& interval : intervals) conditions.push_back(isWithin(test, interval));
  return combinedPart(std::move(conditions), !test.isNegated);
}

// In a column without a type, such as a sum in a view, 5 isn't '5' but is read so.
bool ComparisonWriter::mayHoldNumbers(const DbFieldInfo& field) const {
  return dialect_.isSqlite && field.valueType == QEStringValue && !forDisplay_;
}

// SQLite keeps any text in a column of truth values.
bool ComparisonWriter::mayBeTruthText(const DbValue& value) const {
  return dialect_.isSqlite && !forDisplay_ && value.valueKind == DbValueKind_Single && value.data &&
         value.valueType == QEBooleanValue;
}

// MariaDB looks a single number up in an index as the column would keep it, and finds 2 for 1.5. In a list of different
// values it doesn't.
bool ComparisonWriter::mayBeRounded(const DbFieldInfo& field, const DbValue& value) const {
  const std::uint32_t type = resultTypeOf(field);
  const bool isExact = isNumber(type) && type != QENumberValue;
  const bool isSingleNumber = value.valueKind == DbValueKind_Single && isNumber(value.valueType);
  if (forDisplay_ || dialect_.isSqlite || dialect_.infersTypes || !isExact || !isSingleNumber) return false;
  const double number = toDouble(value);
  return number != std::trunc(number);
}

std::u16string ComparisonWriter::isWithin(const FieldTest& test, const Interval& interval) {
  std::vector<std::u16string> conditions{compareWith(test, test.isNegated ? u"<" : u">=", *interval.start)};
  if (interval.end->data) conditions.push_back(compareWith(test, test.isNegated ? u">=" : u"<", *interval.end));
  return combinedPart(std::move(conditions), test.isNegated);
}

std::u16string ComparisonWriter::compareWith(const FieldTest& test, std::u16string_view comparison,
                                             const DbValue& value) {
  std::u16string operand = test.operand;
  if (mayBeTruthText(value))
    operand = u"CASE lower(" + operand + u") WHEN 'true' THEN 1 WHEN 'false' THEN 0 ELSE " + operand + u" END";
  return compared(operand, comparison, expressions_.value(*comparable(test.field, value)));
}

const DbDateTime* ComparisonWriter::dateTextIn(const FieldTest& test, const DbValue& value) const {
  const bool isDateText = dialect_.isSqlite && !forDisplay_ && isDateOrTime(resultTypeOf(test.field)) &&
                          value.valueKind == DbValueKind_Single && isDateOrTime(value.valueType);
  return isDateText ? static_cast<const DbDateTime*>(value.data) : nullptr;
}

std::optional<Interval> ComparisonWriter::intervalAround(const FieldTest& test, const DbValue& value) const {
  return forDisplay_ ? std::nullopt : intervalOf(dialect_, value, resultTypeOf(test.field));
}

// The value, as the type in which the source compares it rightly with the field.
Owned<DbValue> ComparisonWriter::comparable(const DbFieldInfo& field, const DbValue& value) const {
  const std::uint32_t type = resultTypeOf(field);
  if (value.valueKind != DbValueKind_Single || !value.data) return Owned(&value);
  if (isDateOrTime(value.valueType)) return withTypeOf(value, type);
  if (forDisplay_ || !isNumber(value.valueType)) return Owned(&value);
  // A numeric index isn't used for a floating number, and an amount of money equals no number at all.
  const bool meetsAsText = dialect_.infersTypes && field.fieldKind == DbFieldKind_Database && hasFractions(type) &&
                           hasFractions(field.valueType);
  if (meetsAsText) return makeTextValue(plainNumber(value));
  // PostgreSQL refuses a value that the column's whole-number type can't hold, unless it comes as a floating number.
  if (dialect_.infersTypes && isNumber(type) && !hasFractions(type) && !canHold(type, value)) {
    const double number = toDouble(value);
    return makeValue(QENumberValue, &number);
  }
  if (type != QENumberValue || field.precision != singlePrecision) return Owned(&value);
  const double single = static_cast<float>(toDouble(value));  // 0.1 isn't the same number in 4 bytes and in 8
  return makeValue(QENumberValue, &single);
}

}  // namespace tv::odbc
