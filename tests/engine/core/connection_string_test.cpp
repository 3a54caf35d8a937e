/*
 * Tests how a connection string is split into pairs of name and value, and which quotes make it
 * invalid.
 */
#include "core/connection_string.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>

namespace tv {
namespace {

using Pairs = std::vector<ConnectionStringPair>;

// Only the first equals sign splits, and duplicates stay in order. A part without one becomes a
// value with an empty name. Spaces are trimmed around plain text but kept inside quotes and in a
// name before a quoted value. A closing quote ends the pair even without a semicolon, and a
// missing one takes the rest.
TEST(ConnectionString, Parses) {
  const struct {
    std::u16string_view text;
    Pairs pairs;
  } cases[] = {
      {u"", {}},
      {u";", {}},
      {u"a=1;b=2", {{u"a", u"1"}, {u"b", u"2"}}},
      {u";a=1", {{u"a", u"1"}}},
      {u"a=1;;b=2;", {{u"a", u"1"}, {u"b", u"2"}}},
      {u" a = 1 ; b", {{u"a", u"1"}, {u"", u"b"}}},
      {u"a=x=y", {{u"a", u"x=y"}}},
      {u"a=1;a=2", {{u"a", u"1"}, {u"a", u"2"}}},
      {u"a=1; b=\"x;y\"", {{u"a", u"1"}, {u" b", u"x;y"}}},
      {u"a=\" x=y \";;c=3;d=\"4\"", {{u"a", u" x=y "}, {u"c", u"3"}, {u"d", u"4"}}},
      {u"a=\"\"", {{u"a", u""}}},
      {u"a=\"x", {{u"a", u"x"}}},
      {u"a=\"x\"y=2", {{u"a", u"x"}, {u"y", u"2"}}},
      {u"\"x\"", {{u"", u"x"}}},
  };
  for (const auto& [text, pairs] : cases) EXPECT_EQ(ParseConnectionString(text), pairs) << toUtf8(text);
}

// Even a space between the equals sign and the quote is too much.
TEST(ConnectionString, RefusesQuotesThatDoNotFollowAnEqualsSign) {
  for (const std::u16string_view text : {u"a= \"x\"", u"ab\"c\"", u"a=1;b\"x\"", u"a=\"x\" \"y\""})
    EXPECT_EQ(ParseConnectionString(text), std::nullopt) << toUtf8(text);
}

TEST(ConnectionString, HasNoLongestValue) {
  const std::u16string value(100'000, u'x');
  EXPECT_EQ(ParseConnectionString(u"a=" + value + u";b=\"" + value + u"\""), (Pairs{{u"a", value}, {u"b", value}}));
}

}  // namespace
}  // namespace tv
