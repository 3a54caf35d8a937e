#pragma once

#include <tvplatform/result.h>

#include <string>
#include <string_view>

namespace tv {

// Appends what orders a text without looking at its language again: compared unit by unit, these are in the order that
// compareTextKeys gives to the texts' keys, also when more follows them.
TVPLATFORM_API void appendSortKey(std::u16string_view textKey, std::u16string& sortKey);

}  // namespace tv
