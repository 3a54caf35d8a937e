#include "core/record_formula.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <string>

#include "core/command_text.h"

namespace tv {
namespace {

// What may stand before a parenthesis: functions that mean the same to every source, types and words of the language.
constexpr std::u16string_view words[] = {
    u"abs",      u"acos",        u"and",       u"ascii",       u"asin",       u"atan",       u"atan2",
    u"between",  u"bit_length",  u"btrim",     u"case",        u"cast",       u"ceil",       u"ceiling",
    u"char",     u"char_length", u"coalesce",  u"concat",      u"concat_ws",  u"convert",    u"cos",
    u"cot",      u"date",        u"date_add",  u"date_format", u"date_part",  u"date_sub",   u"date_trunc",
    u"datediff", u"datetime",    u"day",       u"dayname",     u"dayofmonth", u"dayofweek",  u"dayofyear",
    u"decimal",  u"degrees",     u"div",       u"else",        u"exp",        u"extract",    u"floor",
    u"greatest", u"hour",        u"if",        u"ifnull",      u"iif",        u"in",         u"initcap",
    u"instr",    u"is",          u"isnull",    u"julianday",   u"last_day",   u"lcase",      u"least",
    u"left",     u"length",      u"like",      u"ln",          u"locate",     u"log",        u"log10",
    u"lower",    u"lpad",        u"ltrim",     u"md5",         u"mid",        u"minute",     u"mod",
    u"month",    u"monthname",   u"not",       u"nullif",      u"numeric",    u"nvarchar",   u"octet_length",
    u"or",       u"position",    u"pow",       u"power",       u"printf",     u"quarter",    u"radians",
    u"repeat",   u"replace",     u"reverse",   u"right",       u"round",      u"rpad",       u"rtrim",
    u"second",   u"sign",        u"sin",       u"soundex",     u"space",      u"split_part", u"sqrt",
    u"strftime", u"substr",      u"substring", u"tan",         u"then",       u"time",       u"timestamp",
    u"to_char",  u"to_number",   u"translate", u"trim",        u"trunc",      u"truncate",   u"typeof",
    u"ucase",    u"upper",       u"varchar",   u"varying",     u"week",       u"weekday",    u"when",
    u"year",
};

// What gives another value each time, or depends on other records, without a parenthesis of its own.
constexpr std::u16string_view others[] = {
    u"@",        u"current",   u"current_date",   u"current_time", u"current_timestamp",
    u"currval",  u"localtime", u"localtimestamp", u"nextval",      u"over",
    u"rownum",   u"select",    u"sysdate",        u"systimestamp", u"today",
    u"utc_date", u"utc_time",  u"utc_timestamp",  u"next",         u"previous"};

bool isText(const CommandPiece& piece) { return piece.text.starts_with(u'\''); }

// Some sources read such a text as the time.
bool meansTime(const CommandPiece& piece) {
  const std::u16string_view text = isText(piece) ? trim(piece.text.substr(1)) : u"";
  return text.starts_with(u"now") || text.starts_with(u"today") || text.starts_with(u"tomorrow") ||
         text.starts_with(u"yesterday");
}

}  // namespace

bool TakesOneRecord(std::u16string_view word) { return std::ranges::find(words, word) != std::end(words); }

bool IsRecordFormula(std::u16string_view formula) {
  const std::u16string lowerCase = toLower(formula);
  auto pieces = SplitCommand(lowerCase, Backslashes::Unknown);
  std::erase_if(pieces, [](const CommandPiece& piece) { return piece.kind == CommandPiece::Kind::Remark; });
  if (!CallsOnly(pieces, TakesOneRecord)) return false;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const CommandPiece& piece = pieces[i];
    if (piece.kind == CommandPiece::Kind::Unclear || meansTime(piece) ||
        std::ranges::find(others, piece.text) != std::end(others))
      return false;
    // Without a value, or with a format alone, functions of dates give the time.
    if (piece.text != u"(") continue;
    const std::size_t end = i + 1 + (i + 1 < pieces.size() && isText(pieces[i + 1]));
    if (end < pieces.size() && pieces[end].text == u")") return false;
  }
  return true;
}

}  // namespace tv
