#include "odbc/sql/date_texts.h"

#include <tvqe/value_types.h>

#include <algorithm>
#include <set>

#include "odbc/sql/literals.h"

namespace tv::odbc {
namespace {

// Sorts behind every character that can follow in the text of a date or time.
constexpr std::u16string_view behindAll = u"~";
// A condition of more days than this reads all from the first to the last.
constexpr std::size_t maximumDays = 100;

std::u16string join(std::initializer_list<std::u16string_view> parts) {
  std::u16string result;
  for (const std::u16string_view part : parts) result += part;
  return result;
}

std::u16string quoted(std::u16string_view text) { return join({u"'", text, u"'"}); }

// The form of a dateKey(), and the length of the start that all texts of one value share: the date, or hour and minute.
std::u16string_view fullForm(std::uint32_t type) {
  return type == QETimeValue ? u"00:00:00.000" : u"0000-00-00 00:00:00.000";
}
std::size_t commonLength(std::uint32_t type) { return type == QETimeValue ? 5 : 10; }

std::u16string keyOf(std::uint32_t type, const DbDateTime& value) {
  std::u16string text = dateTimeText(type == QETimeValue ? QETimeValue : QEDatetimeValue, value);
  return text += fullForm(type).substr(text.size());
}

std::u16string startOf(std::u16string_view operand, std::uint32_t type) {
  return join({u"substr(", operand, type == QETimeValue ? u", 1, 5)" : u", 1, 10)"});
}

// Holds for the texts that begin with `first`, with `last` or with anything between them.
std::u16string isBetween(std::u16string_view operand, std::u16string_view first, std::u16string_view last) {
  return join({operand, u" >= ", quoted(first), u" AND ", operand, u" < ", quoted(join({last, behindAll}))});
}

}  // namespace

std::u16string dateKey(std::u16string_view operand, std::uint32_t type) {
  const std::u16string_view pattern = type == QETimeValue ? u"__:__%" : u"____-__-__%";
  const std::u16string text = join({u"rtrim(", operand, u", 'Z')"});
  const std::u16string_view form = fullForm(type);
  const std::u16string_view length = type == QETimeValue ? u"12" : u"23";
  // Most columns hold plain dates. On the long way, a query that groups by them would take almost twice the time.
  const std::u16string plainDate =
      type == QETimeValue ? u""
                          : join({u"WHEN length(", operand, u") = 10 AND ", operand, u" = date(", operand, u") THEN ",
                                  operand, u" || ", quoted(form.substr(commonLength(type))), u" "});
  return join({u"CASE ", plainDate, u"WHEN ", operand, u" LIKE ", quoted(pattern), u" THEN substr(replace(", text,
               u", 'T', ' ') || substr(", quoted(form), u", length(", text, u") + 1), 1, ", length, u") ELSE ", operand,
               u" END"});
}

std::u16string compareDate(std::u16string_view operand, std::uint32_t type, std::u16string_view comparison,
                           const DbDateTime& value) {
  const std::u16string key = keyOf(type, value);
  const std::u16string start = key.substr(0, commonLength(type));
  const bool isLess = comparison.starts_with(u'<');
  const bool isStartOfDay = key.substr(start.size()) == fullForm(type).substr(start.size());
  const bool isSharp = isStartOfDay && (comparison == u"<" || comparison == u">=");
  if (isSharp) return join({operand, u" ", comparison, u" ", quoted(start)});
  const std::u16string end = join({start, behindAll});
  // The plain text decides for most values; only those that begin with `start` need their dateKey().
  return join({u"(", operand, isLess ? u" < " : u" >= ", quoted(isLess ? end : start), u" AND (", operand,
               isLess ? u" < " : u" >= ", quoted(isLess ? start : end), u" OR ", dateKey(operand, type), u" ",
               comparison, u" ", quoted(key), u"))"});
}

std::u16string isAmongDates(std::u16string_view operand, std::uint32_t type, std::span<const DbDateTime> values) {
  std::set<std::u16string> keys;
  std::set<std::u16string> starts;
  for (const DbDateTime& value : values) {
    const std::u16string key = keyOf(type, value);
    starts.insert(key.substr(0, commonLength(type)));
    keys.insert(key);
  }
  std::u16string ranges;
  if (starts.size() > maximumDays) {
    ranges = isBetween(operand, *starts.begin(), *starts.rbegin());
  } else {
    for (const std::u16string& start : starts) {
      if (!ranges.empty()) ranges += u" OR ";
      ranges += isBetween(operand, start, start);
    }
    if (starts.size() > 1) ranges = join({u"(", ranges, u")"});
  }
  std::u16string list;
  for (const std::u16string& key : keys) {
    if (!list.empty()) list += u", ";
    list += quoted(key);
  }
  return join({u"(", ranges, u" AND ", dateKey(operand, type), u" IN (", list, u"))"});
}

std::u16string compareDates(std::u16string_view first, std::uint32_t firstType, std::u16string_view comparison,
                            std::u16string_view second, std::uint32_t secondType) {
  const std::u16string exact = join({dateKey(first, firstType), u" ", comparison, u" ", dateKey(second, secondType)});
  if (comparison != u"=" || commonLength(firstType) != commonLength(secondType)) return exact;
  // Either column may have an index.
  const auto startsAs = [&](std::u16string_view one, std::u16string_view other) {
    const std::u16string start = startOf(other, firstType);
    return join({one, u" >= ", start, u" AND ", one, u" < ", start, u" || ", quoted(behindAll)});
  };
  return join({u"(", startsAs(first, second), u" AND ", startsAs(second, first), u" AND ", exact, u")"});
}

}  // namespace tv::odbc
