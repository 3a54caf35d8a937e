/*
 * Turns parameter values into the text that stands for them in a command. A list is first offered
 * to the driver as a whole, and if that fails it is put together from its elements, each written
 * like a single value. Single values other than byte arrays are offered to the driver too. Where
 * askDriver returns nothing, the code here writes standard SQL or ODBC escapes instead.
 */
#include "opening/literal_writer.h"

#include <tvplatform/text.h>

#include <cstdio>

#include "core/driver_values.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/dates.h"
#include "driverkit/values.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

// Quotes inside are doubled even when none are put around: O'Brien becomes O''Brien, or 'O''Brien'
// with quotes.
std::u16string textLiteral(std::u16string_view text, bool withQuotes) {
  std::u16string literal;
  for (const char16_t character : text) literal.append(character == u'\'' ? 2 : 1, character);
  return withQuotes ? u"'" + literal + u"'" : literal;
}

std::u16string dateLiteral(QEValueTypeEnum type, const VARIANT& value) {
  const DbDateTime moment = VariantDateToDbDate(VariantGetDate(value));
  // A time alone has no date, so it gets the zero day of VARIANT dates: half past six becomes {ts
  // '1899-12-30 06:30:00'}.
  const CalendarDate day = SplitDbDate(moment.date == noDbDate ? MakeDbDate(1899, 12, 30) : moment.date);
  const ClockTime clock = SplitDbTime(moment.time);
  char date[48];
  char time[48];
  char fraction[16] = "";
  std::snprintf(date, sizeof date, "%04d-%02d-%02d", day.year, day.month, day.day);
  // Cut, not rounded: 5'000'000 nanoseconds give ".005", and less than a millisecond gives no
  // fraction.
  if (const std::uint32_t milliseconds = moment.nanoseconds / 1'000'000)
    std::snprintf(fraction, sizeof fraction, ".%03u", milliseconds);
  std::snprintf(time, sizeof time, "%02d:%02d:%02d%s", clock.hour, clock.minute, clock.second, fraction);
  const std::string text = type == QEDateValue   ? "{d '" + std::string(date)
                           : type == QETimeValue ? "{t '" + std::string(time)
                                                 : "{ts '" + std::string(date) + " " + time;
  return fromUtf8(text + "'}");
}

}  // namespace

std::u16string LiteralWriter::write(const ParameterLiteral& literal) const {
  return literal.isList ? writeList(literal) : writeSingle(literal.value, literal, false);
}

std::u16string LiteralWriter::writeList(const ParameterLiteral& list) const {
  std::vector<Variant> elements;
  // A byte array is one value, not a list of bytes. A value that is no array makes a list of one.
  if (!VariantIsArray(list.value) || VariantIsByteArray(list.value)) elements.push_back(list.value);
  else
    for (const VARIANT& element : SafeArrayElements(VariantGetArray(list.value))) elements.emplace_back(element);

  // As a whole, unless there are texts among values of another type.
  std::vector<Owned<DbValue>> records;
  // Stopping early leaves fewer records than elements, which is how the check below knows that the
  // list can't go as a whole.
  for (const Variant& element : elements) {
    auto record = toDriverValueIfPossible(element, connection_.session());
    if (!record || (VariantIsString(element) && !isText(list.type))) break;
    records.push_back(std::move(*record));
  }
  if (!records.empty() && records.size() == elements.size()) {
    // Read before the records are moved away in the call below.
    const std::uint32_t type = records[0]->valueType;
    if (const auto text = askDriver(makeListValue(type, std::move(records)), list, true)) return *text;
  }

  std::u16string items;
  for (const Variant& element : elements) {
    const std::u16string item = writeSingle(element, list, true);
    if (!item.empty()) items += (items.empty() ? u"" : u", ") + item;
  }
  // SQL has no empty list, so one without items gets the literal of a null, such as (NULL).
  return u"(" + (items.empty() ? writeSingle(Variant(), list, true) : items) + u")";
}

std::u16string LiteralWriter::writeSingle(const VARIANT& value, const ParameterLiteral& literal,
                                          bool quoteTexts) const {
  // A text for a number or date parameter is written as the text it is. The new literal leaves out
  // isDay, which would make askDriver ask for a date.
  if (VariantIsString(value) && !isText(literal.type)) {
    return writeSingle(value, {.value = {}, .type = QEStringValue, .attributes = literal.attributes}, quoteTexts);
  }
  if (VariantIsByteArray(value)) return u"X'" + ByteArrayToHexString(value) + u"'";
  if (const auto record = toDriverValueIfPossible(value, connection_.session()))
    if (const auto text = askDriver(*record, literal, quoteTexts)) return *text;

  const VARTYPE type = VariantGetType(value);
  const bool isNull = type == VT_EMPTY || type == VT_NULL;
  // Without quotes the text is to stand between those of the command, where NULL would be read as
  // a word of four letters.
  if (isNull && isText(literal.type) && !quoteTexts) return {};
  if (isNull && literal.isNullable) return u"NULL";
  if (isDateOrTime(literal.type)) return dateLiteral(literal.type, value);
  const Variant known = isNull ? MakeDefaultValue(literal.type) : Variant(value);
  if (literal.type == QEBooleanValue) {
    Variant converted;
    // A number other than 0 gives 1; what can't be converted gives 0.
    return SUCCEEDED(VariantChangeType(&converted, &known, 0, VT_BOOL)) && converted.boolVal ? u"1" : u"0";
  }
  return isText(literal.type) ? textLiteral(VariantToString(known), quoteTexts) : VariantToString(known);
}

std::optional<std::u16string> LiteralWriter::askDriver(const Owned<DbValue>& value, const ParameterLiteral& literal,
                                                       bool quoteTexts) const {
  const auto dbDll = connection_.dbDll();
  std::u16string text;
  // A missing driver and a refusal look the same to callers, which then write the value
  // themselves.
  if (!dbDll ||
      dbDll->DbConvertValueToString(connection_.logonHandle(), *value, literal.isDay ? QEDateValue : literal.type,
                                    static_cast<std::uint32_t>(literal.attributes), quoteTexts, text) != DbErr_NoError)
    return std::nullopt;
  return text;
}

bool LiteralWriter::hasBackslashEscapes() const {
  // A driver that doubles a lone backslash reads it as an escape. No answer compares as unequal,
  // so the result is then false.
  return askDriver(makeTextValue(u"\\"), {.value = {}, .type = QEStringValue}, false) == u"\\\\";
}

}  // namespace tv
