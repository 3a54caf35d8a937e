/*
 * Writes the fields and values of a query as pieces of SQL, and keeps what the pieces of one
 * command share: the aliases of its tables and the list of values to bind. The constructor names
 * the query's tables first; aliasOf() names others when they are first mentioned. field() gives
 * the plain text, which operand() makes fit to stand beside operators and key() makes fit to
 * compare dates by. value() and values() either write a literal or record the value and return a
 * mark for it, so the order of the calls decides the order of the recorded values.
 */
#include "odbc/sql/expression_writer.h"

#include <tvplatform/text.h>
#include <tvqe/fields.h>

#include <algorithm>
#include <iterator>
#include <span>

#include "driverkit/driver.h"
#include "driverkit/values.h"
#include "odbc/sql/condition_texts.h"
#include "odbc/sql/date_texts.h"
#include "odbc/sql/expression_parts.h"
#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

// Standard deviations and variances come behind all other summaries.
constexpr std::uint32_t firstStatistic = QESummaryOp_StandardDev;

// Sources number parameters with 16 bits, some with a sign. StoredValues has no limit.
constexpr std::size_t mostParameters = 30'000;
// PostgreSQL's driver takes the server's description of more parameters than this for a lost connection.
constexpr std::size_t mostInferredParameters = 7'000;

// Indexed by QESummaryOpTypeEnum.
constexpr std::u16string_view summaryOpenings[] = {
    u"",          u"SUM(",    u"AVG(", u"MAX(", u"MIN(", u"COUNT(", u"COUNT(DISTINCT ", u"STDDEV_SAMP(", u"STDDEV_POP(",
    u"VAR_SAMP(", u"VAR_POP("};

// A string without data is no text here, so values() doesn't send it by way of JSON.
bool isText(const DbValue& value) {
  return value.valueKind == DbValueKind_Single && value.valueType == QEStringValue && value.data;
}

// Appends a JSON string, in which every character is escaped that could mean something to the command around it.
void addJson(std::u16string& json, std::u16string_view text) {
  static constexpr char16_t digits[] = u"0123456789abcdef";
  json += u'"';
  for (const char16_t character : text) {
    const bool isPlain = character >= 0x80 || (character >= u'0' && character <= u'9') || character == u' ' ||
                         (character >= u'a' && character <= u'z') || (character >= u'A' && character <= u'Z');
    if (isPlain) json += character;
    else json.append(u"\\u00").append({digits[character >> 4], digits[character & 15]});
  }
  json += u'"';
}

std::u16string_view wantedAlias(const DbTableInfo& table) {
  const std::u16string_view alias = textOf(table.alias);
  return alias.empty() ? textOf(table.name) : alias;
}

[[noreturn]] void fail(std::u16string text) { throw DriverError(DbErr_InvalidArgument, std::move(text)); }

}  // namespace

const DbFieldInfo* fieldIn(const DbValue* value) {
  return value && value->valueKind == DbValueKind_Field ? static_cast<const DbFieldInfo*>(value->data) : nullptr;
}

// The largest and smallest value keep the field's type, and counts are whole numbers. A sum or
// average of currency stays an exact decimal, but its standard deviation is a floating number, as
// is the sum of a field of any other type.
std::uint32_t resultTypeOf(const DbFieldInfo& field) {
  const std::uint32_t summary = field.summaryOperation;
  if (summary == QESummaryOp_None || summary == QESummaryOp_Max || summary == QESummaryOp_Min) return field.valueType;
  if (summary == QESummaryOp_Count || summary == QESummaryOp_DistinctCount) return QEInt32uValue;
  const bool isExact = field.valueType == QEDecimalValue || field.valueType == QECurrencyValue;
  return isExact && summary < firstStatistic ? QEDecimalValue : QENumberValue;
}

// Whether the field has a value for each record: neither a summary of many records nor an expression that needs none.
bool belongsToRecord(const DbFieldInfo& field) {
  if (field.summaryOperation) return false;
  if (field.fieldKind != DbFieldKind_Expression) return true;
  const ExpressionParts parts = partsOf(textOf(field.expressionText));
  // Both 1 + 1 and now() name no column and so belong to no record; sum(x) names one but takes
  // many records.
  return parts.namesColumns && !parts.isSummary;
}

ExpressionWriter::ExpressionWriter(const Dialect& dialect, const DbQueryDefinition& query, bool forDisplay,
                                   ParameterText parameterText)
    : dialect_(dialect),
      query_(query),
      forDisplay_(forDisplay),
      hasDateTexts_(dialect.isSqlite && !forDisplay),
      parameterText_(std::move(parameterText)) {
  // Aliases go out in the order of the query's tables, so the first table that wants a name gets
  // it unchanged. expression() looks for conflicts in this list.
  for (const DbTableInfo* table : std::span(query.tables, query.nTables)) aliasOf(*table);
}

// ---- Fields and values ----

std::u16string ExpressionWriter::aliasOf(const DbTableInfo& table) {
  // Tables are told apart by the address of their record, not by name, so two records of one table
  // get two aliases. The records must therefore stay where they are while the writer is in use.
  const auto known = std::ranges::find(aliases_, &table, &decltype(aliases_)::value_type::first);
  if (known != aliases_.end()) return known->second;
  return aliases_.emplace_back(&table, newAlias(wantedAlias(table))).second;
}

// Only finds a free name; aliasOf() records it. If Orders is taken, the next table that wants
// orders gets orders_2, and a third one orders_3.
std::u16string ExpressionWriter::newAlias(std::u16string_view wanted) {
  std::u16string alias(wanted);
  const auto isTaken = [&](const auto& known) { return equalNoCase(known.second, alias); };
  // The lambda refers to `alias` itself, so each round tests the name made in the round before.
  for (std::int64_t number = 2; std::ranges::any_of(aliases_, isTaken); ++number) {
    alias = std::u16string(wanted) + u"_" + toText(number);
  }
  return alias;
}

// The text names tables as the host knows them. Where several want one alias, it would mean the one that has got it.
std::u16string ExpressionWriter::expression(const DbFieldInfo& field) const {
  std::u16string text(textOf(field.expressionText));
  const std::u16string subject = u"The expression field " + std::u16string(textOf(field.name));
  if (trim(text).empty()) fail(subject + u" is empty.");
  // Without a table there is no alias to check the text against.
  if (!field.table) return text;
  const std::u16string_view alias = wantedAlias(*field.table);
  const auto other = std::ranges::find_if(
      aliases_, [&](const auto& known) { return known.first != field.table && equalNoCase(known.second, alias); });
  // The conflict matters only if the text uses the alias as a qualifier. With two records of
  // orders, the second is called orders_2 in the command, and orders.total in its expression would
  // read the first.
  if (other == aliases_.end() || !std::ranges::count(partsOf(text).qualifiers, toLower(alias))) return text;
  const auto nameOf = [&](const DbTableInfo& table) { return TableName::of(table, dialect_.levels).qualifiedName(); };
  fail(subject + u" can't say which " + std::u16string(alias) + u" it means: " + nameOf(*other->first) + u" or " +
       nameOf(*field.table) + u". Give one of them an alias of its own, as a copy of the table can have.");
}

std::u16string ExpressionWriter::field(const DbFieldInfo& field) {
  std::u16string text;
  if (field.fieldKind == DbFieldKind_Expression) {
    text = expression(field);
  } else {
    if (field.table) text = quoteIdentifier(dialect_, aliasOf(*field.table)) + u".";
    text += quoteIdentifier(dialect_, textOf(field.name));
  }
  std::uint32_t summary = field.summaryOperation;
  // While plainColumns_ is set, a field with a value for each record is put in MAX() unless the
  // list has it. The comparison is by text, so the list must hold exactly what this method writes
  // for a field without a summary.
  if (plainColumns_ && belongsToRecord(field) && !std::ranges::count(*plainColumns_, text)) summary = QESummaryOp_Max;
  if (!summary) return text;
  // The operation is an index into summaryOpenings, so a new one needs an entry there, at its own
  // position.
  if (summary >= std::size(summaryOpenings)) fail(u"The data source has no such summary.");
  if (summary >= firstStatistic && !dialect_.hasStatistics) {
    fail(
        u"The data source has no standard deviations and variances. Read the records and summarize them in the "
        u"report.");
  }
  // MIN, MAX and COUNT(DISTINCT) must go by the dates that are read, not by their texts.
  const bool needsKey = hasDateTexts_ && isDateOrTime(field.valueType) && summary != QESummaryOp_Count;
  // COUNT goes without the key, as it only asks whether there is a value. The closing parenthesis
  // belongs to the opening from the table.
  return std::u16string(summaryOpenings[summary]) + (needsKey ? dateKey(text, field.valueType) : text) + u")";
}

std::u16string ExpressionWriter::operand(const DbFieldInfo& field) {
  // MariaDB doesn't see whether a deviation or variance is null that stands by itself.
  if (field.summaryOperation >= firstStatistic) return inParentheses(this->field(field) + u" + 0");
  // A bare expression such as a + b needs parentheses, or an operator beside it could bind to b
  // alone. A summary is already enclosed by its function call.
  return field.fieldKind == DbFieldKind_Expression && !field.summaryOperation ? inParentheses(this->field(field))
                                                                              : this->field(field);
}

std::u16string ExpressionWriter::key(const DbFieldInfo& field) {
  // Goes by the type of the result: a count of dates is a number and must not be read as a date.
  const std::uint32_t type = resultTypeOf(field);
  if (!hasDateTexts_ || !isDateOrTime(type)) return this->field(field);
  // dateKey() puts the text beside operators such as || and LIKE, hence operand() and not field().
  return dateKey(operand(field), type);
}

std::u16string ExpressionWriter::value(const DbValue& value) {
  if (value.valueKind == DbValueKind_Field && value.data) return field(*static_cast<const DbFieldInfo*>(value.data));
  if (value.valueKind == DbValueKind_Parameter && value.data) {
    const auto& parameter = *static_cast<const DbParameterInfo*>(value.data);
    // valueOf() never returns another parameter, so this calls itself only once.
    if (const DbValue* known = valueOf(parameter)) return this->value(*known);
    const std::u16string name(textOf(parameter.name));
    if (forDisplay_) return u"{?" + name + u"}";
    fail(u"The parameter " + name + u" has no value. Give it one and run the query again.");
  }
  // Once the command has as many parameters as it can take, further values are written into its
  // text.
  if (isLiteral(value) || isFull(1)) return writeLiteral(dialect_, value, value.valueType, true);
  values_.emplace_back(&value);
  // The callback gets the index of the first new value and their number: with two values recorded
  // before, this one asks for (2, 1).
  return parameterText_ ? parameterText_(values_.size() - 1, 1) : u"?";
}

// Gives the inside of an IN list in one of three forms: literals, a SELECT from JSON, or
// parameters. An empty span gives an empty text.
std::u16string ExpressionWriter::values(std::span<const DbValue* const> values) {
  std::u16string list;
  const auto add = [&](std::u16string_view text) { list.append(list.empty() ? u"" : u", ").append(text); };
  // The choice is made for the list as a whole. If there isn't room for all of its values as
  // parameters, none becomes one.
  if (isFull(values.size()) || std::ranges::all_of(values, [&](const DbValue* value) { return isLiteral(*value); })) {
    for (const DbValue* value : values) add(writeLiteral(dialect_, *value, value->valueType, true));
    return list;
  }
  // A single null or date among the values rules JSON out, and the whole list goes to parameters.
  if (dialect_.readsJson &&
      std::ranges::all_of(values, [&](const DbValue* value) { return isText(*value) || isLiteral(*value); }))
    return jsonValues(values);
  for (const DbValue* value : values) {
    values_.emplace_back(value);
    if (!parameterText_) add(u"?");
  }
  // The values are recorded by now, so the index of the first is found by going back: three values
  // added to two give (2, 3).
  return parameterText_ ? parameterText_(values_.size() - values.size(), values.size()) : list;
}

// The plus sign takes the column's affinity from the values, so that SQLite compares them as the other operand's type.
std::u16string ExpressionWriter::jsonValues(std::span<const DbValue* const> values) const {
  // The number 7 and the text a give SELECT +value FROM json_each('[7,"a"]').
  std::u16string list = u"SELECT +value FROM json_each('";
  char16_t separator = u'[';
  for (const DbValue* value : values) {
    // The first round writes the bracket and all later ones a comma. An empty list would lack its
    // bracket, but values() has returned before that.
    list += std::exchange(separator, u',');
    if (isText(*value)) addJson(list, textOf(static_cast<const char16_t*>(value->data)));
    else list += writeLiteral(dialect_, *value, value->valueType, true);
  }
  return list += u"]')";
}

bool ExpressionWriter::isFull(std::size_t more) const {
  const std::size_t most = dialect_.infersTypes ? mostInferredParameters : mostParameters;
  // Reaching the limit exactly is allowed: with 29,999 values recorded, one more still becomes a
  // parameter, while a list of two is written as literals.
  return !dialect_.isSqlite && values_.size() + more > most;
}

// Where each parameter costs a query of its own (see StoredValues), whole numbers are quicker without.
bool ExpressionWriter::isLiteral(const DbValue& value) const {
  // For display every value is a literal, so value() and values() record nothing then.
  return forDisplay_ ||
         (dialect_.isSqlite && value.valueKind == DbValueKind_Single && value.data && isWholeNumber(value.valueType));
}

const DbValue* ExpressionWriter::valueOf(const DbParameterInfo& parameter) const {
  const auto isKnown = [](const DbValue* value) {
    // A given value that is empty or is itself a parameter doesn't count, so the search goes on
    // and may end at the default.
    return value && value->valueKind != DbValueKind_None && value->valueKind != DbValueKind_Parameter;
  };
  const bool hasValues = query_.parameters && query_.parameterValues;
  for (std::uint32_t i = 0; hasValues && i < query_.parameterCount; ++i) {
    const DbValue* value = query_.parameterValues[i];
    const bool isThis = equalNoCase(textOf(query_.parameters[i]->name), textOf(parameter.name));
    if (isThis && isKnown(value)) return value;
  }
  // Null means that no value is known; value() then shows the parameter's name or throws.
  return isKnown(parameter.defaultValue) ? parameter.defaultValue : nullptr;
}

}  // namespace tv::odbc
