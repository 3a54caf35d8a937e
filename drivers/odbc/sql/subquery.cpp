/*
 * Fits a user's SQL into larger statements by scanning its text for words, quotes, comments and
 * parentheses, without a full parse. Statement::executeInPortions first asks beginsWith() whether
 * a command is a SELECT or WITH, then puts the result of subquery() into its cursor's parentheses.
 * selectFrom() wraps a command as a named definition, and finds where to insert it with
 * endOfDefinitions(). The functions keep no state.
 */
#include "odbc/sql/subquery.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace tv::odbc {
namespace {

// Everything beyond ASCII counts as part of a word, so that a keyword isn't found inside a longer
// name.
bool isOfWord(char16_t character) {
  return character == u'_' || character > 0x7F || (character >= u'0' && character <= u'9') ||
         (character >= u'a' && character <= u'z') || (character >= u'A' && character <= u'Z');
}

// Where a text in quotes or a comment that starts the command ends; 0 for anything else.
std::size_t endOfText(std::u16string_view command) {
  constexpr std::pair<std::u16string_view, std::u16string_view> texts[] = {
      {u"'", u"'"}, {u"\"", u"\""}, {u"--", u"\n"}, {u"/*", u"*/"}};
  for (const auto& [opening, closing] : texts) {
    if (!command.starts_with(opening)) continue;
    const std::size_t end = command.find(closing, opening.size());
    // Without a closing sign the text reaches to the end of the command. A doubled quote, as in
    // 'it''s', reads as two texts in a row.
    return end == command.npos ? command.size() : end + closing.size();
  }
  return 0;
}

// Where the query behind the definitions of a WITH begins; 0 for other commands.
std::size_t endOfDefinitions(std::u16string_view command) {
  constexpr std::u16string_view openings[] = {u"select", u"insert", u"update", u"delete", u"merge", u"values"};
  int depth = 0;
  char16_t last = 0;  // what the last word or sign began with
  for (std::size_t at = 0; at < command.size();) {
    const std::u16string_view rest = command.substr(at);
    const std::u16string_view word = rest.substr(0, std::ranges::find_if_not(rest, isOfWord) - rest.begin());
    const std::size_t skipped = rest[0] <= u' ' ? 1 : endOfText(rest);
    const bool isOpening = std::ranges::any_of(openings, [&](auto opening) { return equalNoCase(word, opening); });
    // Blanks and comments may come first, but the first word must be WITH.
    if (!skipped && !last && !equalNoCase(word, u"with")) return 0;
    // Only depth 0 counts: in "WITH a AS (SELECT 1) SELECT 2" the inner SELECT is passed over and
    // the result is 21. A parenthesis right after a closing one opens a query that itself stands
    // in parentheses.
    if (depth == 0 && (isOpening || (last == u')' && rest[0] == u'('))) return at;
    if (rest[0] == u'(') ++depth;
    if (rest[0] == u')') --depth;
    if (!skipped) last = rest[0];
    // At least one character, or a sign such as a comma would stop the loop from advancing.
    at += std::max({skipped, word.size(), std::size_t{1}});
  }
  return 0;
}

}  // namespace

std::u16string subquery(std::u16string_view command) {
  constexpr std::u16string_view callOpening = u"{call ";
  if (command.starts_with(callOpening)) {
    command.remove_prefix(callOpening.size());
    // "{call f(1)}" becomes "SELECT * FROM f(1)".
    return u"SELECT * FROM " + std::u16string(command.substr(0, command.rfind(u'}')));
  }
  // The last line may be a comment.
  return std::u16string(command.substr(0, command.find_last_not_of(u"; \t\r\n") + 1)) + u'\n';
}

std::u16string selectFrom(std::u16string_view command, std::u16string_view names, std::u16string_view values) {
  constexpr std::u16string_view result = u"\"result of the command\"";
  // A WITH that changes data may only stand at the top.
  const std::size_t start = endOfDefinitions(command);
  // The command's own definitions stay in front, and its result joins them as the last one.
  std::u16string text = start ? std::u16string(command.substr(0, start)) + u", " : u"WITH ";
  text.append(result).append(u" (").append(names).append(u") AS (") += subquery(command.substr(start));
  return text.append(u") SELECT ").append(values).append(u" FROM ").append(result);
}

bool beginsWith(std::u16string_view command, std::u16string_view words) {
  // Each word is taken off the command, so the next one is sought behind it.
  return std::ranges::all_of(splitWords(words, u' '), [&](std::u16string_view word) {
    while (!command.empty() && !isOfWord(command[0])) {
      const std::size_t end = command[0] == u'#' ? command.find(u'\n') : std::max(endOfText(command), std::size_t{1});
      command.remove_prefix(std::min(end, command.size()));
    }
    const std::size_t end = std::ranges::find_if_not(command, isOfWord) - command.begin();
    const std::u16string_view found = command.substr(0, end);
    command.remove_prefix(end);
    return equalNoCase(found, word);
  });
}

}  // namespace tv::odbc
