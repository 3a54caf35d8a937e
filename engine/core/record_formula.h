#pragma once

#include <string_view>

namespace tv {

// Whether a formula is known to take the values of one record and nothing else, so that it gives the same whichever
// other records are read, and whenever. False for summaries, functions over a window of records, queries within it, the
// time, random numbers, and all functions that aren't known here.
bool IsRecordFormula(std::u16string_view formula);

// Whether a word in lower case is such a function, or may stand before a parenthesis as a type or a word of the
// language.
bool TakesOneRecord(std::u16string_view word);

}  // namespace tv
