/*
 * Checks the text hashes of the rowset joins from both sides: texts that a language takes for
 * equal must agree, and plainly different ones must not. The first test sorts 20,000 random short
 * texts with the ICU collator of each listed language and compares the hashes of neighbours. The
 * second uses fixed pairs.
 */
#include "rowset/joining/text_hashes.h"

#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <unicode/ucol.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace tv {
namespace {

// What a language takes for equal must have one hash, or rows that belong together wouldn't be found.
TEST(TextHashes, AreTheSameForWhatIsEqualInSomeLanguage) {
  // A fixed seed makes a failure repeatable with the same standard library.
  std::mt19937 random{1};
  const std::u16string_view letters =
      u"aAeEoouuhscctnngiIjyvwkzx-\u00E4\u00F6\u00FC\u00DC\u00DF\u00E6\u00F8\u00E5\u0153\u00FE"
      u"\u014B\u0111\u00E9\u00F1\u0161\u0142\u0133\u0107";
  std::vector<std::u16string> texts;
  for (int i = 0; i < 20'000; ++i) {
    std::u16string& text = texts.emplace_back();
    for (int length = std::uniform_int_distribution(1, 4)(random); length > 0; --length)
      text += letters[std::uniform_int_distribution<std::size_t>(0, letters.size() - 1)(random)];
  }
  for (const char* language : {"", "da", "de@collation=phonebook", "es@collation=traditional", "fi@collation=search",
                               "hr", "is", "lt", "pl", "sv", "tr", "vi"}) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UCollator, decltype(&ucol_close)> collator(ucol_open(language, &error), ucol_close);
    ASSERT_TRUE(U_SUCCESS(error));
    // Primary strength ignores accents and case, and shifted handling also ignores the hyphen, so
    // "a-E" equals "ae".
    ucol_setStrength(collator.get(), UCOL_PRIMARY);
    ucol_setAttribute(collator.get(), UCOL_ALTERNATE_HANDLING, UCOL_SHIFTED, &error);
    const auto compare = [&](const std::u16string& left, const std::u16string& right) {
      return ucol_strcoll(collator.get(), left.data(), static_cast<std::int32_t>(left.size()), right.data(),
                          static_cast<std::int32_t>(right.size()));
    };
    // Sorting puts equal texts side by side, so comparing neighbours covers a whole run of them
    // without trying each pair.
    std::ranges::sort(texts, [&](const auto& left, const auto& right) { return compare(left, right) == UCOL_LESS; });
    for (std::size_t i = 1; i < texts.size(); ++i) {
      if (compare(texts[i - 1], texts[i]) != UCOL_EQUAL) continue;
      const std::string both = toUtf8(texts[i - 1] + u" and " + texts[i] + u", language: ") + language;
      ASSERT_EQ(looseHashOf(texts[i - 1]), looseHashOf(texts[i])) << both;
      const std::uint32_t plain = plainHashOf(texts[i - 1]), otherPlain = plainHashOf(texts[i]);
      // A plain hash of zero is accepted next to any other value; only two nonzero hashes must
      // agree.
      ASSERT_TRUE(plain == otherPlain || !plain || !otherPlain) << both;
    }
  }
}

TEST(TextHashes, DifferWhereFewSourcesTakeTextsForEqual) {
  const std::u16string_view texts[] = {
      u"M\u00FChle",         u"Mehl",   u"M\u00E4hne", u"Maler", u"Mond", u"\u041C\u0438\u0440",
      u"\u041C\u0435\u0440", u"\u5C71", u"\u5DDD",     u"1",     u"2"};
  for (const auto& left : texts) {
    // Each text also meets itself, so this demands equal hashes there and different ones
    // elsewhere.
    for (const auto& right : texts) EXPECT_EQ(looseHashOf(left) == looseHashOf(right), left == right);
  }
  // The letter hash keeps the umlaut apart from u, but not case or a trailing space.
  EXPECT_NE(letterHashOf(u"M\u00FCller"), letterHashOf(u"Muller"));
  EXPECT_EQ(letterHashOf(u"M\u00FCller"), letterHashOf(u"M\u00DCLLER "));
  for (const std::u16string_view small : {u"istanbul", u"i\u0307stanbul"})
    EXPECT_EQ(letterHashOf(u"\u0130stanbul"), letterHashOf(small));
  EXPECT_EQ(letterHashOf(u"\U00010400"), letterHashOf(u"\U00010428"));  // a letter beyond 16 bits in both cases
}

}  // namespace
}  // namespace tv
