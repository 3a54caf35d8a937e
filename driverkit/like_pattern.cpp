#include "driverkit/like_pattern.h"

#include <tvplatform/text.h>

#include <optional>

namespace tv {

bool MatchLikePattern(std::u16string_view text, std::u16string_view pattern, bool isCaseSensitive,
                      const LikeWildcards& wildcards) {
  const auto isEqual = [&](char16_t a, char16_t b) { return a == b || (!isCaseSensitive && toUpper(a) == toUpper(b)); };

  // On a mismatch the latest run of any characters grows by one and the pattern behind it starts
  // again. Earlier runs stay as they are: a longer one could not reach further.
  struct Run {
    std::size_t patternBehind;
    std::size_t textBehind;
  };
  std::optional<Run> run;
  std::size_t p = 0;
  std::size_t t = 0;
  for (;;) {
    const bool isEscaped = p < pattern.size() && pattern[p] == wildcards.escape;
    if (isEscaped) ++p;
    const bool isPatternLeft = p < pattern.size();
    if (isPatternLeft && !isEscaped && pattern[p] == wildcards.any) {
      if (++p == pattern.size()) return true;
      if (t == text.size()) return false;
      run = {p, t};
      continue;
    }
    if (!isPatternLeft && t == text.size()) return true;
    if (isPatternLeft && t < text.size() &&
        ((!isEscaped && pattern[p] == wildcards.single) || isEqual(pattern[p], text[t]))) {
      ++p;
      ++t;
      continue;
    }
    if (!run || ++run->textBehind >= text.size()) return false;
    p = run->patternBehind;
    t = run->textBehind;
  }
}

}  // namespace tv
