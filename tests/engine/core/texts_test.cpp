#include "core/texts.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

#include <vector>

namespace tv {
namespace {

TEST(Texts, MatchesLikePatterns) {
  struct Case {
    std::u16string_view text;
    std::u16string_view pattern;
    bool isMatch;
    bool isCaseSensitive = false;
  };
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

TEST(Texts, MatchesHostilePatternsInReasonableTime) {
  std::u16string pattern;
  for (int i = 0; i < 100; ++i) pattern += u"%a";
  EXPECT_FALSE(MatchLikePattern(std::u16string(10'000, u'a') + u'b', pattern, true, sqlWildcards));
}

TEST(Texts, PutsArgumentsIntoMessages) {
  std::vector<std::u16string> arguments(10, u"-");
  arguments.front() = u"first";
  arguments.back() = u"tenth";
  std::u16string text = u"%10, %1, %1";
  SubstituteMessageArguments(text, arguments);
  EXPECT_EQ(text, u"tenth, first, %1");
}

TEST(Texts, TellsPrefixes) {
  EXPECT_TRUE(HasPrefix(u"Tables", u"tab", false));
  EXPECT_FALSE(HasPrefix(u"Tables", u"tab", true));
  EXPECT_FALSE(HasPrefix(u"Ta", u"tab", false));
}

}  // namespace
}  // namespace tv
