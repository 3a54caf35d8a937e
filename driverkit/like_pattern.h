#pragma once

#include <string_view>

namespace tv {

struct LikeWildcards {
  char16_t single;
  char16_t any;
  char16_t escape;  // makes the character behind it an ordinary one
};
inline constexpr LikeWildcards sqlWildcards{u'_', u'%', u'\\'};

// Whether the whole text matches. A run of any characters that does not end the pattern only
// matches while text is left: "a%%" needs two characters.
bool MatchLikePattern(std::u16string_view text, std::u16string_view pattern, bool isCaseSensitive,
                      const LikeWildcards& wildcards);

}  // namespace tv
