#pragma once

#include <tvplatform/variant.h>

#include <string>

namespace tv {

// Keys that are compared unit by unit. Those of several values may follow each other.

// Puts values in the order in which CompareVariants has them, the empty one first. Numbers count to their last
// digit, and NaN comes behind them all.
void appendSortKey(const VARIANT& value, bool isAscending, bool isCaseSensitive, std::u16string& key);
// Is the same for the same values only.
void appendIdentity(const VARIANT& value, std::u16string& key);

}  // namespace tv
