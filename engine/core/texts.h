#pragma once

#include <span>
#include <string>
#include <string_view>

namespace tv {

// Puts the arguments in place of %1, %2 and so on.
void SubstituteMessageArguments(std::u16string& text, std::span<const std::u16string> arguments);

bool HasPrefix(std::u16string_view text, std::u16string_view prefix, bool isCaseSensitive);

}  // namespace tv
