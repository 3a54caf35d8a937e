/*
 * Tests matching a text against a LIKE pattern, with a table of cases and one pattern built to
 * provoke endless backtracking.
 */
#include "driverkit/like_pattern.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

namespace tv {
namespace {

TEST(LikePattern, MatchesTheWholeText) {
  struct Case {
    std::u16string_view text;
    std::u16string_view pattern;
    bool isMatch;
    bool isCaseSensitive = false;
  };
  // A backslash makes the next character literal, and one that ends the pattern "a\" is ignored.
  // "abcabd" needs a second try: the first "ab" and _ take "abc", which leaves text over.
  constexpr Case cases[] = {
      {u"", u"", true},
      {u"", u"%", true},
      {u"Orders", u"o%", true},
      {u"Orders", u"o%", false, true},
      {u"Orders", u"%der%", true},
      {u"Orders", u"%d_r_", true},
      {u"Orders", u"Order", false},
      {u"Order", u"Orders", false},
      {u"", u"_", false},
      {u"abcabd", u"%ab_", true},
      {u"aXbXc", u"a%b%c", true},
      {u"aXbXcX", u"a%b%c", false},
      {u"50%", u"50\\%", true},
      {u"50x", u"50\\%", false},
      {u"a\\b", u"a\\\\b", true},
      {u"_x", u"\\__", true},
      {u"a", u"a\\", true},
      {u"a", u"a%%", false},
      {u"ab", u"a%%", true},
      {u"ab", u"a%\\", false},
  };
  for (const Case& c : cases)
    EXPECT_EQ(MatchLikePattern(c.text, c.pattern, c.isCaseSensitive, sqlWildcards), c.isMatch)
        << toUtf8(c.text) << " like " << toUtf8(c.pattern);
}

TEST(LikePattern, EndsInReasonableTimeWhateverItIs) {
  std::u16string pattern;
  for (int i = 0; i < 100; ++i) pattern += u"%a";
  // Trying every split for each % would take astronomically long, and the final b makes sure that
  // no split matches.
  EXPECT_FALSE(MatchLikePattern(std::u16string(10'000, u'a') + u'b', pattern, true, sqlWildcards));
}

}  // namespace
}  // namespace tv
