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

}  // namespace

bool IsReadOnlyCommand(std::u16string_view command) {
  using Kind = CommandPiece::Kind;
  const std::u16string lowerCase = toLower(command);
  bool hasOpening = false;
  bool isAtEnd = false;
  const auto pieces = SplitCommand(lowerCase, Backslashes::Unknown);
  for (const CommandPiece& piece : pieces) {
    const std::u16string_view text = piece.text;
    if (piece.kind == Kind::Remark || (!hasOpening && text == u"(")) continue;
    if (piece.kind == Kind::Unclear || isAtEnd) return false;
    if (!hasOpening && !isAmong(text, openings)) return false;
    if (isAmong(text, writers)) return false;
    hasOpening = true;
    isAtEnd = text == u";";
  }
  return hasOpening && CallsOnly(pieces, harmless);
}

}  // namespace tv
