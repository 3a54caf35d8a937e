#pragma once

#include <tvplatform/variant.h>

#include <string>

namespace tv {

// Sort keys are compared as plain strings. The keys of several values may be appended to one another.

// Puts values in the order in which CompareVariants has them, the empty one first. Numbers count to their last
// digit, and NaN comes behind them all.
void appendSortKey(const VARIANT& value, bool isAscending, bool isCaseSensitive, std::u16string& key);
// Appends a key to find doubles by: the same for equal numbers, and for identical texts only.
void appendIdentity(const VARIANT& value, std::u16string& key);

}  // namespace tv
