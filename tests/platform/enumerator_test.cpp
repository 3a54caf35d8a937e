/*
 * Checks that an enumerator walks its own list, and that Next, Skip, Reset and Clone handle its
 * position and its end properly.
 */
#include <gtest/gtest.h>
#include <tvplatform/enumerator.h>

#include <array>

using tv::ComPtr;
using tv::Variant;

TEST(Enumerator, WalksAListOfItsOwn) {
  std::vector<Variant> letters;
  for (const char16_t* letter : {u"a", u"b", u"c"}) letters.emplace_back(letter);
  const ComPtr<IEnumVARIANT> enumerator = tv::enumerate(letters);
  // Emptying the source before the walk shows that the enumerator doesn't read from it.
  letters.clear();

  // Puts end before the letters when fewer came than were asked for: asking for 2 with only c left
  // gives end c.
  const auto next = [](IEnumVARIANT& from, std::uint32_t count) {
    std::array<Variant, 4> values;
    std::uint32_t fetched = 99;
    const HRESULT result = from.Next(count, values.data(), &fetched);
    std::u16string text = result == S_OK ? u"" : u"end ";
    for (std::uint32_t i = 0; i < fetched; ++i) text += tv::view(values[i].bstrVal);
    return text;
  };
  EXPECT_EQ(next(*enumerator, 2), u"ab");
  ComPtr<IEnumVARIANT> copy;
  ASSERT_EQ(enumerator->Clone(copy.put()), S_OK);
  EXPECT_EQ(next(*enumerator, 2), u"end c");
  EXPECT_EQ(next(*enumerator, 1), u"end ");
  // The copy was taken after ab and keeps its own place, so it still has c although the original
  // has run out.
  EXPECT_EQ(next(*copy, 1), u"c");
  EXPECT_EQ(enumerator->Reset(), S_OK);
  EXPECT_EQ(enumerator->Skip(1), S_OK);
  EXPECT_EQ(next(*enumerator, 1), u"b");
  // Only c is left after b, so the skip falls short but still moves to the end.
  EXPECT_EQ(enumerator->Skip(2), S_FALSE);
  EXPECT_EQ(next(*enumerator, 1), u"end ");

  Variant values[2];
  // The count may be null only when a single element is asked for.
  EXPECT_EQ(copy->Next(2, values, nullptr), E_POINTER);
}
