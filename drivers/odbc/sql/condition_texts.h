#pragma once

#include <string>
#include <string_view>
#include <vector>

// Conditions that are written already, put together.
namespace tv::odbc {

inline constexpr std::u16string_view never = u"1 = 0";
inline constexpr std::u16string_view always = u"1 = 1";

std::u16string inParentheses(std::u16string_view text);
std::u16string compared(std::u16string_view first, std::u16string_view comparison, std::u16string_view second);

// Joins one or more conditions with AND or, with `isOr`, with OR.
std::u16string combined(std::vector<std::u16string> conditions, bool isOr);
// Like combined(), but several conditions stand in parentheses, so that they can be part of a larger one.
std::u16string combinedPart(std::vector<std::u16string> conditions, bool isOr);

}  // namespace tv::odbc
