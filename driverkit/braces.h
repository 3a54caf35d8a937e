#pragma once

#include <string>
#include <string_view>

// Values in texts such as DSN=sales;PWD={a;b}, where a closing brace within braces is doubled.
namespace tv {

// In braces where that is needed, so that the value can't end early and add a keyword.
std::u16string inBraces(std::u16string_view value);
std::u16string alwaysInBraces(std::u16string_view value);
// The inside of the value in braces that starts the text, which is left with what follows. Braces that aren't closed
// take all of it.
std::u16string takeFromBraces(std::u16string_view& text);

}  // namespace tv
