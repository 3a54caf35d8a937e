#include "opening/command_parameters.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <deque>
#include <map>
#include <optional>

#include "core/getters.h"
#include "core/messages.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "driverkit/dates.h"
#include "driverkit/variant_dates.h"
#include "opening/literal_writer.h"
#include "opening/parameter_references.h"

namespace tv {
namespace {

using Place = ParameterReference::Place;

// ---- Which texts can't change a command ----

bool isNameWithDots(std::u16string_view text) {
  return !text.empty() && !text.starts_with(u'.') && !text.ends_with(u'.') && text.find(u"..") == text.npos &&
         std::ranges::all_of(text, [](char16_t c) { return c == u'.' || isNameCharacter(c); });
}
bool isConstant(std::u16string_view text) {
  return parseNumber(text) || equalNoCase(text, u"NULL") || equalNoCase(text, u"TRUE") || equalNoCase(text, u"FALSE");
}
bool isWords(std::u16string_view text) {
  return std::ranges::all_of(text, [](char16_t c) { return c == u' ' || c == u'.' || isNameCharacter(c); });
}

// What follows the quoted text or the number that the text begins with; nothing without one.
std::optional<std::u16string_view> behindLiteral(std::u16string_view text) {
  if (!text.starts_with(u'\'')) {
    const std::size_t size = std::min(text.find_first_of(u", \t\r\n"), text.size());
    return parseNumber(text.substr(0, size)) ? std::optional(text.substr(size)) : std::nullopt;
  }
  for (std::size_t i = 1; i < text.size(); ++i) {
    if (text[i] == u'\\') return std::nullopt;  // not all sources agree on what it does
    if (text[i] != u'\'') continue;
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

bool isHarmless(std::u16string_view text, const ParameterReference& reference) {
  switch (reference.place) {
    case Place::Code:
      return text.empty() || isConstant(text) || (reference.isForName && isNameWithDots(text)) ||
             isListOfLiterals(text);
    case Place::Quoted:
      return reference.isPlainText || text.find(u'\\') == text.npos;
    case Place::Aside:
      return isWords(text);
    case Place::Unclear:
      break;
  }
  return text.empty() || isConstant(text);
}

// Whether the text stays within the brackets or the remark that some sources see around its place.
bool staysInside(std::u16string_view text, const ParameterReference& reference) {
  return !(reference.mayBeInBrackets && text.find(u']') != text.npos) &&
         !(reference.mayBeInRemark && text.find_first_of(u"\r\n") != text.npos);
}

// Whether signs that stood apart in the command would meet, and begin or end a remark or a text.
bool joinsSigns(std::u16string_view before, std::u16string_view literal, std::u16string_view behind) {
  if (before.empty()) return false;
  if (!literal.empty()) return before.back() == u'-' && literal.front() == u'-';
  if (behind.empty()) return false;
  constexpr std::u16string_view pairs[] = {u"--", u"/*", u"*/", u"//", u"$$", u"]]"};
  const std::u16string pair = {before.back(), behind.front()};
  return before.back() == u'\\' || std::ranges::find(pairs, pair) != std::end(pairs);
}

// Whether the test holds for all texts in a value.
template <class Test>
bool allTexts(const VARIANT& value, const Test& test) {
  if (VariantIsString(value)) return test(VariantGetString(value));
  if (!VariantIsList(value)) return true;
  const SafeArrayElements elements(VariantGetArray(value));
  for (const VARIANT& element : elements)
    if (!allTexts(element, test)) return false;
  return true;
}

bool isHarmless(const ParameterLiteral& parameter, const ParameterReference& reference) {
  // Half a character may take the quote behind it along.
  if (!allTexts(parameter.value, isWellFormed)) return false;
  if (!allTexts(parameter.value, [&](std::u16string_view text) { return staysInside(text, reference); })) return false;
  const bool isQuotedByWriter = parameter.isList && reference.place == Place::Code;
  return isQuotedByWriter ||
         allTexts(parameter.value, [&](std::u16string_view text) { return isHarmless(text, reference); });
}

// ---- What is written for a reference ----

std::u16string doubled(std::u16string_view text, char16_t quote) {
  std::u16string result;
  for (const char16_t character : text) result.append(character == quote ? 2 : 1, character);
  return result;
}

QEException refusal(const ParameterReference& reference) {
  return QEException(E_INVALIDARG, message::unsafeParameterText, std::u16string(reference.name()));
}

std::u16string literalFor(const ParameterLiteral& parameter, const ParameterReference& reference,
                          const LiteralWriter& writer) {
  if (!isHarmless(parameter, reference)) throw refusal(reference);
  if (parameter.isText() && (reference.place != Place::Quoted || reference.quote != u'\''))
    return doubled(VariantGetString(parameter.value), reference.quote);
  const std::u16string literal = writer.write(parameter);
  if (reference.place != Place::Quoted || parameter.isText()) return literal;
  if (parameter.isList) return doubled(literal, reference.quote);
  // A date's literal has quotes of its own.
  const std::size_t first = literal.find(u'\'');
  return first == literal.npos ? literal : literal.substr(first + 1, literal.rfind(u'\'') - first - 1);
}

// ---- The values that are there ----

// Whether they are dates, all without a time.
bool areDays(const VARIANT& value) {
  if (VariantIsList(value)) {
    const SafeArrayElements elements(VariantGetArray(value));
    for (const VARIANT& element : elements)
      if (!areDays(element)) return false;
    return elements.size() > 0;
  }
  if (VariantGetType(value) != VT_DATE) return false;
  const DbDateTime moment = VariantDateToDbDate(VariantGetDate(value));
  return moment.date != noDbDate && moment.time <= 0 && moment.nanoseconds == 0;
}

class ParameterValues {
 public:
  ParameterValues(const VARIANT& values, const SessionRef& session) : session_(session) {
    const VARTYPE type = VariantGetType(values);
    if (type == VT_EMPTY || type == VT_NULL || type == VT_ERROR) return;
    const SafeArrayElements elements(VariantIsList(values) ? VariantGetArray(values) : nullptr);
    for (const VARIANT& element : elements) add(element);
    if (!VariantIsList(values)) add(values);
  }

  // A plain value is used up.
  std::optional<ParameterLiteral> take(std::u16string_view name) {
    const auto named = named_.find(toLower(name));
    if (named != named_.end()) return named->second;
    if (plain_.empty()) return std::nullopt;
    ParameterLiteral value = std::move(plain_.front());
    plain_.pop_front();
    return value;
  }

 private:
  void add(const VARIANT& given) {
    Variant value;
    ThrowIfFailed(VariantCopyInd(&value, &given));  // refuses a list that holds itself
    if (const auto named = query<IQEParameterValue>(VariantGetInterface(value))) return addNamed(*named.get());
    // Such as a collection of them, which has no text.
    if (VariantIsInterface(value)) throw QEException(ReportError(session_, E_INVALIDARG));
    const VARTYPE type = VariantIsList(value) ? VariantArrayCommonType(VariantGetArray(value)) : VariantGetType(value);
    const bool isTime =
        type == VT_DATE && !VariantIsList(value) && VariantDateToDbDate(VariantGetDate(value)).date == noDbDate;
    plain_.push_back({.value = Variant(value),
                      .type = isTime ? QETimeValue : VarTypeToValueType(type),
                      .isList = VariantIsList(value),
                      .isDay = areDays(value)});
  }

  void addNamed(IQEParameterValue& named) {
    const auto parameter = ask(&named, &IQEParameterValue::get_Parameter);
    if (!parameter) return;
    if (ask(parameter.get(), &IQEParameter::get_AllowsRanges)) throw QEException(ReportError(session_, E_INVALIDARG));
    const QEValueTypeEnum type = ask(parameter.get(), &IQEField::get_DataType, QEUnknownValue);
    Variant value = ask(&named, &IQEParameterValue::get_Value);
    if (type != QEUnknownValue) value = ConvertRangeValue(type, std::move(value));
    const bool isItsList = VariantIsList(value) || ask(parameter.get(), &IQEParameter::get_AllowsMultipleValues);
    // The first of several stays.
    named_.try_emplace(toLower(ask(parameter.get(), &IQEField::get_Name)),
                       ParameterLiteral{.value = std::move(value),
                                        .type = type,
                                        .attributes = ask(parameter.get(), &IQEField::get_Attributes),
                                        .isNullable = ask(parameter.get(), &IQEParameter::get_IsNullable) != 0,
                                        .isList = isItsList});
  }

  const SessionRef session_;
  std::map<std::u16string, ParameterLiteral> named_;
  std::deque<ParameterLiteral> plain_;
};

}  // namespace

std::u16string SubstituteCommandParameters(CQEConnection& connection, std::u16string_view command,
                                           const VARIANT& values, const VARIANT& defaults) {
  if (command.empty()) throw QEException(connection.report(E_INVALIDARG));
  ParameterValues given(values, connection.session());
  ParameterValues otherwise(defaults, connection.session());
  if (command.find(u"{?") == command.npos) return std::u16string(command);

  const LiteralWriter writer(connection);
  std::u16string result;
  std::size_t at = 0;
  for (const ParameterReference& reference : findParameterReferences(command, writer.hasBackslashEscapes())) {
    const auto begin = static_cast<std::size_t>(reference.text.data() - command.data());
    result += command.substr(at, begin - at);
    at = begin + reference.text.size();
    auto value = given.take(reference.name());
    if (!value) value = otherwise.take(reference.name());
    const std::u16string literal = value ? literalFor(*value, reference, writer) : std::u16string(reference.text);
    if (reference.place != Place::Quoted && joinsSigns(result, literal, command.substr(at))) {
      if (reference.place == Place::Unclear) throw refusal(reference);  // a blank might become part of a text
      result += u' ';
    }
    result += literal;
  }
  return result += command.substr(at);
}

}  // namespace tv
