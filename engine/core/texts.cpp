#include "core/texts.h"

#include <tvplatform/text.h>

#include <optional>

#include "core/logging.h"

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

void SubstituteMessageArguments(std::u16string& text, std::span<const std::u16string> arguments) {
  // From the last one on, so that %1 isn't found in %10.
  for (std::size_t number = arguments.size(); number > 0; --number) {
    const std::u16string placeholder = u'%' + toText(static_cast<std::int64_t>(number));
    const std::size_t position = text.find(placeholder);
    TV_ASSERT(position != text.npos || arguments[number - 1].empty());
    if (position != text.npos) text.replace(position, placeholder.size(), arguments[number - 1]);
  }
}

bool HasPrefix(std::u16string_view text, std::u16string_view prefix, bool isCaseSensitive) {
  if (isCaseSensitive) return text.starts_with(prefix);
  return text.size() >= prefix.size() && equalNoCase(text.substr(0, prefix.size()), prefix);
}

}  // namespace tv
