#include "core/read_only_command.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <iterator>
#include <string>

#include "core/command_text.h"
#include "core/record_formula.h"

namespace tv {
namespace {

constexpr std::u16string_view openings[] = {u"select", u"values", u"with"};
// Wherever they stand in code.
constexpr std::u16string_view writers[] = {u"call", u"delete", u"exec", u"execute", u"insert", u"into", u"update"};
// What may stand before a parenthesis besides the words of formulas.
constexpr std::u16string_view harmless[] = {
    u"all",  u"any",        u"as",        u"avg",  u"by",    u"count", u"distinct", u"except", u"exists", u"filter",
    u"from", u"having",     u"intersect", u"join", u"limit", u"max",   u"min",      u"offset", u"on",     u"over",
    u"rank", u"row_number", u"select",    u"some", u"sum",   u"total", u"union",    u"using",  u"values", u"where"};
// Words of formulas that people also give to functions of their own which write.
constexpr std::u16string_view ambiguous[] = {u"convert", u"log", u"printf", u"truncate"};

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
  return hasOpening && CallsOnly(pieces, [](auto word) {
           return isAmong(word, harmless) || (TakesOneRecord(word) && !isAmong(word, ambiguous));
         });
}

}  // namespace tv
