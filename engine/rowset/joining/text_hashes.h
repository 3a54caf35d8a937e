#pragma once

#include <cstdint>
#include <string_view>

namespace tv {

// Hashes that are the same for all texts that a source may take for equal, and never 0.

// For any source: whatever the case, the marks, the width and the style of letters, and however a language writes them.
std::uint64_t looseHashOf(std::u16string_view text);
// Among plain texts, of which sources take fewer for equal; 0 for others, which have characters beyond ASCII.
std::uint64_t plainHashOf(std::u16string_view text);
// For sources that compare by letter, see RowSource.
std::uint64_t letterHashOf(std::u16string_view text);

}  // namespace tv
