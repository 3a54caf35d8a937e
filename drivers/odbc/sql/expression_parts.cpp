/*
 * Scans the SQL text of an expression once, from left to right, and notes whether it names
 * columns, calls functions or summarizes records, and which qualifiers it uses. It is a scan of
 * words, not a parser: what a word is depends on the character behind it, a parenthesis for a
 * function and a dot for a qualifier. The scan works on a lower-case copy, so the word tests and
 * the function list know lower case only.
 */
#include "odbc/sql/expression_parts.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <string>

namespace tv::odbc {
namespace {

// Entries must be in lower case, as the words looked up here are. A function that isn't listed
// counts as one that works on a single record.
constexpr std::u16string_view summaryFunctions[] = {u"any_value",
                                                    u"array_agg",
                                                    u"avg",
                                                    u"bit_and",
                                                    u"bit_or",
                                                    u"bit_xor",
                                                    u"bool_and",
                                                    u"bool_or",
                                                    u"corr",
                                                    u"count",
                                                    u"count_big",
                                                    u"covar_pop",
                                                    u"covar_samp",
                                                    u"every",
                                                    u"group_concat",
                                                    u"json_agg",
                                                    u"json_arrayagg",
                                                    u"json_group_array",
                                                    u"json_group_object",
                                                    u"json_objectagg",
                                                    u"jsonb_agg",
                                                    u"jsonb_object_agg",
                                                    u"listagg",
                                                    u"max",
                                                    u"median",
                                                    u"min",
                                                    u"mode",
                                                    u"percentile_cont",
                                                    u"percentile_disc",
                                                    u"std",
                                                    u"stddev",
                                                    u"stddev_pop",
                                                    u"stddev_samp",
                                                    u"stdev",
                                                    u"stdevp",
                                                    u"string_agg",
                                                    u"sum",
                                                    u"total",
                                                    u"var",
                                                    u"var_pop",
                                                    u"var_samp",
                                                    u"variance",
                                                    u"varp",
                                                    u"xmlagg"};
// The binary search in partsOf() needs this order, so an entry in the wrong place stops the build
// instead of being missed at run time.
static_assert(std::ranges::is_sorted(summaryFunctions));

// Capital letters are left out because the text is in lower case by now. Everything from 0x80 on
// counts as part of a word, so names with accents stay whole.
bool isInWord(char16_t character) {
  return character == u'_' || character == u'$' || character >= 0x80 || (character >= u'0' && character <= u'9') ||
         (character >= u'a' && character <= u'z');
}
bool isDigit(char16_t character) { return character >= u'0' && character <= u'9'; }

// SQLite's MIN and MAX of several values belong to one record.
bool hasSeveralArguments(std::u16string_view afterParenthesis) {
  // Counts the parentheses opened since the call's own. In "coalesce(a, b))" the comma stands at
  // depth 1 and is passed over, and the last parenthesis is met at depth 0 and ends the call: one
  // argument. In "a, b)" the comma stands at depth 0: several.
  int depth = 0;
  for (const char16_t character : afterParenthesis) {
    if (character == u'(') ++depth;
    if (character == u')' && depth-- == 0) return false;
    if (character == u',' && depth == 0) return true;
  }
  // A call that is never closed counts as having one argument.
  return false;
}

}  // namespace

ExpressionParts partsOf(std::u16string_view expression) {
  const std::u16string lowerCase = toLower(expression);
  std::u16string_view rest = lowerCase;
  ExpressionParts parts;
  while (!rest.empty()) {
    const char16_t first = rest.front();
    if (first == u'\'' || first == u'"' || first == u'`' || first == u'[') {
      // An unclosed quote gives npos here. The name then runs to the end of the text, and the
      // min() below removes all that is left without going past it.
      const std::size_t end = rest.find(first == u'[' ? u']' : first, 1);
      const std::u16string_view name = rest.substr(1, end - 1);
      // Single quotes enclose a text; the other three kinds enclose a name.
      parts.namesColumns |= first != u'\'';
      rest.remove_prefix(std::min(end, rest.size() - 1) + 1);
      if (trimLeft(rest).starts_with(u'.')) parts.qualifiers.emplace_back(name);
      continue;
    }
    const std::size_t length = std::ranges::find_if_not(rest, isInWord) - rest.begin();
    const std::u16string_view word = rest.substr(0, length);
    // Operators, dots and spaces give a word of length 0. Removing at least one character keeps
    // the loop from standing still.
    rest.remove_prefix(std::max<std::size_t>(length, 1));
    // Skips numbers, also those with letters in them such as 1e5, which would otherwise pass for
    // column names.
    if (word.empty() || isDigit(word.front())) continue;
    const std::u16string_view next = trimLeft(rest);
    if (!next.starts_with(u'(')) {
      parts.namesColumns = true;  // or it is a keyword, which does no harm
      if (next.starts_with(u'.')) parts.qualifiers.emplace_back(word);
      continue;
    }
    // Only the function's name has been removed. The arguments are read by the next rounds, so
    // sum(t.x) is a summary, names a column and has the qualifier t.
    parts.callsFunctions = true;
    const bool isOfOneRecord = (word == u"min" || word == u"max") && hasSeveralArguments(next.substr(1));
    // One summary anywhere is enough: max(a, b) + sum(c) is one because of its second call, while
    // max(a, b) alone is not.
    parts.isSummary |= !isOfOneRecord && std::ranges::binary_search(summaryFunctions, word);
  }
  return parts;
}

}  // namespace tv::odbc
