#pragma once

#include <tvplatform/result.h>

#include <string>
#include <string_view>

namespace tv {

// Appends to `sortKey` a form of `textKey` (from makeTextKey) that can be compared unit by unit. Such forms are in the
// order that compareTextKeys gives, also when more is appended behind them.
TVPLATFORM_API void appendSortKey(std::u16string_view textKey, std::u16string& sortKey);

}  // namespace tv
