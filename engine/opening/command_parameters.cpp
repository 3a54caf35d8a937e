#include "opening/command_parameters.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <cstdio>
#include <deque>
#include <map>
#include <optional>

#include "core/driver_values.h"
#include "core/getters.h"
#include "core/messages.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/dates.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

struct ParameterValue {
  std::u16string name;  // empty for a plain value
  Variant value;
  QEValueTypeEnum type = QEUnknownValue;
  std::int32_t attributes = 0;
  bool isNullable = true;
  bool allowsMultipleValues = false;
};

bool isText(QEValueTypeEnum type) { return type == QEStringValue || type == QEMemoValue; }
bool isNothing(const VARIANT& value) {
  const VARTYPE type = VariantGetType(value);
  return type == VT_EMPTY || type == VT_NULL || type == VT_ERROR;
}

std::u16string doubled(std::u16string_view text, char16_t quote) {
  std::u16string result;
  for (const char16_t character : text) {
    result += character;
    if (character == quote) result += quote;
  }
  return result;
}

// ---- Where a reference stands ----

// Follows a command from one reference to the next.
class QuoteTracker {
 public:
  void pass(std::u16string_view text) {
    for (const char16_t character : text) {
      // To some sources a backslash takes the quote behind it into the text, to others it doesn't. From there on
      // nobody can tell.
      if (quote_ && character == quote_ && last_ == u'\\') isCertain_ = false;
      if (quote_ && character == quote_) quote_ = 0;
      else if (!quote_ && (character == u'\'' || character == u'"' || character == u'`')) quote_ = character;
      last_ = character;
    }
  }
  bool isCertain() const { return isCertain_; }
  char16_t quote() const { return quote_; }  // around the place; 0: none

 private:
  char16_t quote_ = 0;
  char16_t last_ = 0;
  bool isCertain_ = true;
};

bool isNameCharacter(char16_t character) {
  return ((character | 0x20) >= u'a' && (character | 0x20) <= u'z') || character >= 0x80 || character == u'_' ||
         (character >= u'0' && character <= u'9');
}

bool isNameWithDots(std::u16string_view text) {
  return !text.empty() && !text.starts_with(u'.') && !text.ends_with(u'.') && text.find(u"..") == text.npos &&
         std::ranges::all_of(text, [](char16_t character) { return character == u'.' || isNameCharacter(character); });
}

// The rest of the text behind a quoted literal or a number at its beginning; nothing when there is none.
std::optional<std::u16string_view> behindLiteral(std::u16string_view text) {
  if (!text.starts_with(u'\'')) {
    const std::size_t size = std::min(text.find_first_of(u", \t\r\n"), text.size());
    if (!parseNumber(text.substr(0, size)) || text.substr(0, size).find_first_not_of(u"0123456789+-.eE") != text.npos)
      return std::nullopt;
    return text.substr(size);
  }
  for (std::size_t i = 1; i < text.size(); ++i) {
    if (text[i] != u'\'') continue;
    if (text[i - 1] == u'\\') return std::nullopt;
    if (i + 1 == text.size() || text[i + 1] != u'\'') return text.substr(i + 1);
    ++i;
  }
  return std::nullopt;
}

bool isListOfLiterals(std::u16string_view text) {
  while (true) {
    const auto rest = behindLiteral(trimLeft(text));
    if (!rest) return false;
    text = trimLeft(*rest);
    if (text.empty()) return true;
    if (!text.starts_with(u',')) return false;
    text.remove_prefix(1);
  }
}

bool mayStandAnywhere(std::u16string_view text) {
  return text.empty() || isNameWithDots(text) || parseNumber(text).has_value();
}
bool mayStandAnywhere(const VARIANT& value) {
  if (VariantIsString(value)) return mayStandAnywhere(VariantGetString(value));
  if (!VariantIsArray(value) || VariantIsByteArray(value)) return true;
  for (const VARIANT& element : SafeArrayElements(VariantGetArray(value)))
    if (!mayStandAnywhere(element)) return false;
  return true;
}

// ---- Literals ----

class LiteralWriter {
 public:
  explicit LiteralWriter(CQEConnection& connection) : connection_(connection) {}

  SessionRef session() const { return connection_.session(); }

  // For a place within quotes of the command.
  std::u16string writeWithin(char16_t quote, const ParameterValue& parameter) const {
    if (parameter.allowsMultipleValues) return doubled(writeList(parameter), quote);
    if (quote != u'\'' && VariantIsString(parameter.value)) return doubled(VariantToString(parameter.value), quote);
    const std::u16string literal = write(parameter.value, parameter, false);
    if (VariantIsString(parameter.value)) return literal;
    // The quotes of a date's literal are there already.
    const std::size_t first = literal.find(u'\'');
    return first == literal.npos ? literal : literal.substr(first + 1, literal.rfind(u'\'') - first - 1);
  }

  std::u16string write(const ParameterValue& parameter) const {
    return parameter.allowsMultipleValues ? writeList(parameter) : write(parameter.value, parameter, false);
  }

 private:
  std::optional<std::u16string> askDriver(const Owned<DbValue>& value, const ParameterValue& parameter,
                                          bool quoteStrings) const {
    std::u16string text;
    if (!connection_.dbDll() ||
        connection_.dbDll()->DbConvertValueToString(connection_.logonHandle(), *value, parameter.type,
                                                    static_cast<std::uint32_t>(parameter.attributes), quoteStrings,
                                                    text) != DbErr_NoError)
      return std::nullopt;
    return text;
  }

  std::u16string writeList(const ParameterValue& parameter) const {
    std::vector<Variant> elements;
    if (VariantIsArray(parameter.value) && !VariantIsByteArray(parameter.value)) {
      for (const VARIANT& element : SafeArrayElements(VariantGetArray(parameter.value))) elements.emplace_back(element);
    } else {
      elements.push_back(parameter.value);
    }
    // The elements of a list may have types of their own; each is quoted as it needs.
    std::u16string items;
    for (const Variant& element : elements) {
      ParameterValue single = parameter;
      if (VariantIsString(element)) single.type = QEStringValue;
      const std::u16string item = write(element, single, true);
      if (!item.empty()) items += (items.empty() ? u"" : u", ") + item;
    }
    if (items.empty()) items = write(Variant(), parameter, true);
    return u"(" + items + u")";
  }

  std::u16string write(const VARIANT& value, const ParameterValue& parameter, bool quoteStrings) const {
    if (const auto record = toDriverValueIfPossible(value, connection_.session()))
      if (const auto text = askDriver(*record, parameter, quoteStrings)) return *text;

    const QEValueTypeEnum type = parameter.type;
    if (isNothing(value)) {
      if (isText(type) && !quoteStrings) return {};
      if (parameter.isNullable) return u"NULL";
      const Variant neutral = MakeDefaultValue(type);
      return isNothing(neutral) ? std::u16string() : write(neutral, parameter, quoteStrings);
    }
    if (type == QEBooleanValue) {
      Variant converted;
      const bool isTrue = SUCCEEDED(VariantChangeType(&converted, &value, 0, VT_BOOL)) && converted.boolVal;
      return isTrue ? u"1" : u"0";
    }
    if (type == QEDateValue || type == QETimeValue || type == QEDatetimeValue) return dateLiteral(type, value);
    const std::u16string text = VariantToString(value);
    if (!isText(type)) return text;
    return quoteStrings ? u"'" + doubled(text, u'\'') + u"'" : doubled(text, u'\'');
  }

  static std::u16string dateLiteral(QEValueTypeEnum type, const VARIANT& value) {
    const DbDateTime moment = VariantDateToDbDate(VariantGetDate(value));
    const CalendarDate day = SplitDbDate(moment.date);
    const ClockTime clock = SplitDbTime(moment.time);
    char date[48] = "";
    char time[32] = "";
    std::snprintf(date, sizeof date, "%04d-%02d-%02d", day.year, day.month, day.day);
    const std::uint32_t milliseconds = moment.nanoseconds / 1'000'000;
    const int size = std::snprintf(time, sizeof time, "%02d:%02d:%02d", clock.hour, clock.minute, clock.second);
    if (milliseconds != 0)
      std::snprintf(time + size, sizeof time - static_cast<std::size_t>(size), ".%03u", milliseconds);
    const std::string text = type == QEDateValue   ? "{d '" + std::string(date)
                             : type == QETimeValue ? "{t '" + std::string(time)
                                                   : "{ts '" + std::string(date) + " " + time;
    return fromUtf8(text + "'}");
  }

  CQEConnection& connection_;
};

// ---- The values that are there ----

class ParameterValues {
 public:
  void add(const VARIANT& values) {
    if (isNothing(values)) return;
    if (!VariantIsArray(values) || VariantIsByteArray(values)) return addOne(values);
    for (const VARIANT& element : SafeArrayElements(VariantGetArray(values))) addOne(element);
  }

  // Null when there is none. A plain value is used up.
  const ParameterValue* find(const std::u16string& name) {
    const auto named = named_.find(name);
    if (named != named_.end()) return &named->second;
    if (plain_.empty()) return nullptr;
    used_ = std::move(plain_.front());
    plain_.pop_front();
    return &used_;
  }

 private:
  void addOne(const VARIANT& value) {
    if (const auto named = query<IQEParameterValue>(VariantGetInterface(value))) return addNamed(*named.get());
    const bool isList = VariantIsArray(value) && !VariantIsByteArray(value);
    const VARTYPE type = isList ? VariantArrayCommonType(VariantGetArray(value)) : VariantGetType(value);
    plain_.push_back(
        {.name = {}, .value = Variant(value), .type = VarTypeToValueType(type), .allowsMultipleValues = isList});
  }

  void addNamed(IQEParameterValue& named) {
    const auto parameter = ask(&named, &IQEParameterValue::get_Parameter);
    if (!parameter) return;
    if (ask(parameter.get(), &IQEParameter::get_AllowsRanges)) throw QEException(E_INVALIDARG);
    ParameterValue value{
        .name = ask(parameter.get(), &IQEField::get_Name),
        .value = ask(&named, &IQEParameterValue::get_Value),
        .type = ask(parameter.get(), &IQEField::get_DataType, QEUnknownValue),
        .attributes = ask(parameter.get(), &IQEField::get_Attributes),
        .isNullable = ask(parameter.get(), &IQEParameter::get_IsNullable) != VARIANT_FALSE,
        .allowsMultipleValues = ask(parameter.get(), &IQEParameter::get_AllowsMultipleValues) != VARIANT_FALSE};
    if (value.type != QEUnknownValue) value.value = ConvertRangeValue(value.type, std::move(value.value));
    std::u16string key = toLower(value.name);
    named_.try_emplace(std::move(key), std::move(value));  // the first of several stays
  }

  std::map<std::u16string, ParameterValue> named_;
  std::deque<ParameterValue> plain_;
  ParameterValue used_;
};

// Throws for a text that might change the command.
std::u16string literalFor(const ParameterValue& parameter, const QuoteTracker& place, const LiteralWriter& writer,
                          const std::u16string& name) {
  const bool isSingleText = !parameter.allowsMultipleValues && VariantIsString(parameter.value);
  const std::u16string_view text = VariantGetString(parameter.value);
  if (!place.isCertain() ? !mayStandAnywhere(parameter.value)
                         : !place.quote() && isSingleText && !mayStandAnywhere(text) && !isListOfLiterals(text))
    throw QEException(RaiseErrorObject(
        writer.session(), E_INVALIDARG,
        u"The text for the parameter '" + name + u"' can't stand in the command without quotes around its place."));
  if (place.isCertain() && place.quote()) return writer.writeWithin(place.quote(), parameter);
  return isSingleText ? std::u16string(text) : writer.write(parameter);
}

}  // namespace

std::u16string SubstituteCommandParameters(CQEConnection& connection, std::u16string_view commandText,
                                           const VARIANT& values, const VARIANT& defaults) {
  if (commandText.empty()) throw QEException(E_INVALIDARG);
  ParameterValues given;
  ParameterValues otherwise;
  given.add(values);
  otherwise.add(defaults);
  const LiteralWriter writer(connection);
  QuoteTracker place;
  std::u16string result;

  while (true) {
    const std::size_t begin = commandText.find(u"{?");
    const std::size_t end = begin == commandText.npos ? begin : commandText.find(u'}', begin + 2);
    if (end == commandText.npos) return result += commandText;
    place.pass(commandText.substr(0, begin));
    result += commandText.substr(0, begin);
    const std::u16string name(commandText.substr(begin + 2, end - begin - 2));
    const std::u16string key = toLower(name);
    const ParameterValue* value = given.find(key);
    if (!value) value = otherwise.find(key);
    if (value) result += literalFor(*value, place, writer, name);
    else result += commandText.substr(begin, end + 1 - begin);
    commandText.remove_prefix(end + 1);
  }
}

}  // namespace tv
