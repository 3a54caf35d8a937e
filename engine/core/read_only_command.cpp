#include "core/read_only_command.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <iterator>
#include <string>

#include "core/command_text.h"

namespace tv {
namespace {

constexpr std::u16string_view openings[] = {u"select", u"values", u"with"};
// Wherever they stand in code.
constexpr std::u16string_view writers[] = {u"call", u"delete", u"exec", u"execute", u"insert", u"into", u"update"};
// What may stand before a parenthesis: words of the language, types and functions.
constexpr std::u16string_view harmless[] = {
    u"abs",       u"all",      u"and",        u"any",      u"as",     u"avg",       u"between", u"by",
    u"case",      u"cast",     u"ceil",       u"ceiling",  u"char",   u"coalesce",  u"concat",  u"count",
    u"date",      u"datetime", u"decimal",    u"distinct", u"else",   u"except",    u"exists",  u"extract",
    u"filter",    u"floor",    u"from",       u"having",   u"if",     u"ifnull",    u"iif",     u"in",
    u"intersect", u"join",     u"julianday",  u"left",     u"length", u"like",      u"limit",   u"lower",
    u"ltrim",     u"max",      u"min",        u"mod",      u"not",    u"nullif",    u"numeric", u"offset",
    u"on",        u"or",       u"over",       u"position", u"power",  u"rank",      u"replace", u"right",
    u"round",     u"rtrim",    u"row_number", u"select",   u"sign",   u"some",      u"sqrt",    u"strftime",
    u"substr",    u"sum",      u"substring",  u"then",     u"time",   u"timestamp", u"total",   u"trim",
    u"typeof",    u"union",    u"upper",      u"using",    u"values", u"varchar",   u"when",    u"where",
};

template <std::size_t size>
bool isAmong(std::u16string_view word, const std::u16string_view (&words)[size]) {
  return std::ranges::find(words, word) != std::end(words);
}

bool isOfWord(char16_t character) {
  return character == u'_' || character == u'$' || character > 127 || (character >= u'0' && character <= u'9') ||
         (character >= u'a' && character <= u'z');
}

// The command without what no source runs: remarks, and what stands within quotes.
std::u16string codeOf(std::u16string_view command) {
  using Kind = CommandPiece::Kind;
  std::u16string code;
  for (const CommandPiece& piece : SplitCommand(command, Backslashes::Unknown))
    if (piece.kind != Kind::Remark) code.append(piece.kind == Kind::Quoted ? u"\"\"" : piece.text).append(u" ");
  return code;
}

}  // namespace

bool IsReadOnlyCommand(std::u16string_view command) {
  std::u16string text = toLower(trim(codeOf(command)));
  text.erase(0, text.find_first_not_of(u"( "));
  std::u16string_view last;  // the word that ended last, with nothing but blanks behind it
  for (std::size_t at = 0; at < text.size();) {
    if (isOfWord(text[at])) {
      const std::size_t start = at;
      while (at < text.size() && isOfWord(text[at])) ++at;
      last = std::u16string_view(text).substr(start, at - start);
      if (start == 0 ? !isAmong(last, openings) : isAmong(last, writers)) return false;
      continue;
    }
    const char16_t character = text[at++];
    if (character <= u' ') continue;
    if (character == u'(' && !last.empty() && !isAmong(last, harmless)) return false;
    // Another command may follow, and a function's name may stand in quotes or before a remark.
    if (character == u';' && at < text.size()) return false;
    const std::size_t next = std::min(text.find_first_not_of(u" \t\r\n", at), text.size() - 1);
    if ((character == u'"' || character == u'`' || character == u']' || character == u'/') && text[next] == u'(')
      return false;
    last = {};
  }
  return !text.empty() && isOfWord(text[0]);
}

}  // namespace tv
