/*
 * Pins down the text helpers: conversion between UTF-8 and UTF-16, comparison without case,
 * trimming, splitting, numbers and locale ids. The tests are mostly tables of inputs with their
 * exact results. The helpers do not throw for bad input here; they answer with a replacement
 * character, nullopt or a default.
 */
#include <gtest/gtest.h>
#include <tvplatform/text.h>

#include <limits>

using namespace tv;
using namespace std::literals;

TEST(Text, ConvertsBetweenUtf8AndUtf16) {
  const std::pair<std::u16string_view, std::string_view> texts[] = {
      {u"", ""},
      {u"plain", "plain"},
      {u"a\0b"sv, "a\0b"sv},
      {u"Gr\u00fc\u00dfe \u20ac", "Gr\u00fc\u00dfe \u20ac"},
      {u"\U0001F600!", "\U0001F600!"}};
  for (const auto& [wide, narrow] : texts) {
    EXPECT_EQ(toUtf8(wide), narrow);
    EXPECT_EQ(fromUtf8(narrow), wide);
  }
}

TEST(Text, ReplacesWhatIsMalformed) {
  // 0xD83D is the first half of a surrogate pair with no second half behind it.
  const char16_t loneHalf[] = {u'a', 0xD83D, u'b'};
  EXPECT_EQ(toUtf8({loneHalf, 3}), "a\uFFFDb");
  // C3 announces a two-byte sequence that the text ends too early to complete.
  EXPECT_EQ(fromUtf8("a\xC3"), u"a\uFFFD");
  EXPECT_EQ(fromUtf8("\xFFz"), u"\uFFFDz");
}

TEST(Text, ComparesWithoutRegardToCase) {
  EXPECT_TRUE(equalNoCase(u"TVDB_odbc.DLL", u"tvdb_ODBC.dll"));
  // The last letter takes two UTF-16 units, so case must be folded by code point.
  EXPECT_TRUE(equalNoCase(u"\u00c4\u03a3\U00010400", u"\u00e4\u03c3\U00010428"));
  EXPECT_FALSE(equalNoCase(u"stra\u00dfe", u"strasse"));
  // Sorted ascending, so the expected sign follows from the indexes. "A_" before "AB" holds only
  // when letters are compared in lower case: "_" is 0x5F, "B" 0x42 and "b" 0x62.
  const std::u16string_view ordered[] = {u"", u"a", u"A_", u"AB", u"abc", u"b", u"\u00c4"};
  for (std::size_t i = 0; i < std::size(ordered); ++i)
    for (std::size_t j = 0; j < std::size(ordered); ++j)
      EXPECT_EQ(compareNoCase(ordered[i], ordered[j]), i < j ? -1 : i > j ? 1 : 0) << i << " " << j;
  EXPECT_EQ(toLower(u"TVDB_\u00dc\U00010400"), u"tvdb_\u00fc\U00010428");
}

TEST(Text, TrimsAndSplits) {
  EXPECT_EQ(trim(u" \t\r\na b\n "), u"a b");
  EXPECT_EQ(trimLeft(u" a "), u"a ");
  EXPECT_EQ(trim(u" \n"), u"");
  EXPECT_EQ(splitWords(u";a;;b c;", u';'), (std::vector{u"a"sv, u"b c"sv}));
  EXPECT_TRUE(splitWords(u";;", u';').empty());
}

TEST(Text, ReadsNumbers) {
  using Limits = std::numeric_limits<std::int64_t>;
  EXPECT_EQ(leadingInteger(u"  -12 years"), -12);
  EXPECT_EQ(leadingInteger(u"+7.9"), 7);
  // A number beyond 64 bits stops at the nearest limit instead of wrapping or failing.
  EXPECT_EQ(leadingInteger(u"99999999999999999999"), Limits::max());
  EXPECT_EQ(leadingInteger(u"-99999999999999999999"), Limits::min());
  for (const auto text : {u"", u"x1", u"+-1", u"-"}) EXPECT_EQ(leadingInteger(text), std::nullopt);

  EXPECT_EQ(parseNumber(u"-1.5e3"), -1500);
  EXPECT_EQ(parseNumber(u"+.5"), 0.5);
  // Unlike leadingInteger, parseNumber must use up the whole text, so a trailing blank is enough
  // to refuse it. A value too large for a double and digits outside ASCII are refused too.
  for (const auto text : {u"", u"1,5", u"1 ", u"inf", u"nan", u"+-1", u"0x10", u"1e999", u"\u0661"})
    EXPECT_EQ(parseNumber(text), std::nullopt) << toUtf8(text);
}

TEST(Text, WritesNumbers) {
  EXPECT_EQ(toText(std::numeric_limits<std::int64_t>::min()), u"-9223372036854775808");
  EXPECT_EQ(toText(std::uint64_t{0xDEADBEEF}, 16), u"DEADBEEF");
  EXPECT_EQ(toText(0.1), u"0.1");
  // Compared exactly, so the text must carry enough digits to restore the same double.
  EXPECT_EQ(parseNumber(toText(1.0 / 3)), 1.0 / 3);
}

TEST(Text, KnowsLocaleIds) {
  // Tags match in any case; an unknown or empty tag falls back to 1033, the id of en-US.
  const std::pair<const char16_t*, std::uint32_t> ids[] = {{u"en-US", 1033}, {u"de-DE", 1031}, {u"FR-ca", 3084},
                                                           {u"zh-TW", 1028}, {u"zz-ZZ", 1033}, {u"", 1033}};
  for (const auto& [tag, id] : ids) EXPECT_EQ(localeId(tag), id) << toUtf8(tag);
}
