#pragma once

#include <cstdint>
#include <string_view>

namespace tv {

// Hashes that are the same for all texts that a source may take for equal, and never 0 unless said.

// For any source: whatever the case, the marks, the width and the style of letters, and however a language writes them.
std::uint64_t looseHashOf(std::u16string_view text);
// A finer hash for ASCII texts, about which sources disagree less; 0 for any other text.
std::uint64_t plainHashOf(std::u16string_view text);
// For sources that compare by letter, see RowSource::comparesTextsByLetter.
std::uint64_t letterHashOf(std::u16string_view text);

}  // namespace tv
