/*
 * Checks placeholder substitution and prefix comparison.
 */
#include "core/texts.h"

#include <gtest/gtest.h>

#include <vector>

namespace tv {
namespace {

TEST(Texts, PutsArgumentsIntoMessages) {
  std::vector<std::u16string> arguments(10, u"-");
  arguments.front() = u"first";
  arguments.back() = u"tenth";
  // %10 must not be read as %1 and a zero, and just the first %1 is replaced.
  std::u16string text = u"%10, %1, %1";
  SubstituteMessageArguments(text, arguments);
  EXPECT_EQ(text, u"tenth, first, %1");
}

TEST(Texts, TellsPrefixes) {
  EXPECT_TRUE(HasPrefix(u"Tables", u"tab", false));
  EXPECT_FALSE(HasPrefix(u"Tables", u"tab", true));
  // A text shorter than the prefix can't match.
  EXPECT_FALSE(HasPrefix(u"Ta", u"tab", false));
}

}  // namespace
}  // namespace tv
