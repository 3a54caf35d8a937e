#include "odbc/sql/condition_texts.h"

#include <algorithm>

namespace tv::odbc {
namespace {

// A source may refuse conditions that nest too deeply, and in a OR b OR c each further one nests a level deeper. So
// longer rows of conditions are split into groups in parentheses.
constexpr std::size_t longestRow = 500;

}  // namespace

std::u16string inParentheses(std::u16string_view text) {
  std::u16string result;
  result.reserve(text.size() + 2);
  return result.append(u"(").append(text).append(u")");
}

std::u16string compared(std::u16string_view first, std::u16string_view comparison, std::u16string_view second) {
  std::u16string result;
  result.reserve(first.size() + comparison.size() + second.size() + 2);
  result.append(first).append(u" ").append(comparison).append(u" ").append(second);
  return result;
}

std::u16string combined(std::vector<std::u16string> conditions, bool isOr) {
  while (conditions.size() > longestRow) {
    std::vector<std::u16string> rows;
    for (std::size_t i = 0; i < conditions.size(); i += longestRow) {
      const auto start = conditions.begin() + i;
      const auto end = start + std::min(longestRow, conditions.size() - i);
      rows.push_back(inParentheses(combined({start, end}, isOr)));
    }
    conditions = std::move(rows);
  }
  if (conditions.size() == 1) return std::move(conditions[0]);
  std::u16string text;
  for (const std::u16string& condition : conditions) {
    if (!text.empty()) text += isOr ? u" OR " : u" AND ";
    text += condition;
  }
  return text;
}

std::u16string combinedPart(std::vector<std::u16string> conditions, bool isOr) {
  return conditions.size() == 1 ? std::move(conditions[0]) : inParentheses(combined(std::move(conditions), isOr));
}

}  // namespace tv::odbc
