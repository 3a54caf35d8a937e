/*
 * Checks VarCmp over pairs of variants of equal and different types. Tables hold pairs with a
 * known result, and each pair is compared in both directions so that the order of the arguments
 * cannot matter. Separate tests cover case folding and the inputs that have no order. Values that
 * have no direct constructor are made from text by conversion.
 */
#include <gtest/gtest.h>
#include <tvplatform/values.h>

#include <limits>

namespace tv {
namespace {

// Takes references so that tests can pass temporaries, which live until the comparison is over.
HRESULT compare(const VARIANT& a, const VARIANT& b, std::uint32_t flags = 0) { return VarCmp(&a, &b, 0x800, flags); }

// Converts in place, with one variant as both source and target. A failed conversion is reported,
// but the value is still returned and the test goes on.
Variant typed(std::u16string_view text, VARTYPE type) {
  Variant value(text);
  EXPECT_EQ(VariantChangeType(&value, &value, 0, type), S_OK);
  return value;
}

TEST(ComparisonTest, OrdersValuesOfAllTypes) {
  struct Pair {
    Variant less, greater;
  };
  // Many rows fail if both sides are simply turned into doubles: 9007199254740993 would round to
  // 9007199254740992, and the largest VT_I8 to 2 to the power of 63. True is stored as -1 and so
  // comes before false. In a negative date the fraction still counts forward from midnight, so
  // -1.25 is six in the morning and -1.75 six in the evening of the same day.
  const Pair pairs[] = {
      {Variant(-1), typed(u"4000000000", VT_UI4)},
      {typed(u"-1", VT_I8), typed(u"18446744073709551615", VT_UI8)},
      {Variant(2), Variant(2.5)},
      {typed(u"9007199254740992", VT_R8), typed(u"9007199254740993", VT_I8)},
      {typed(u"9223372036854775807", VT_I8), Variant(0x1p63)},
      {typed(u"0.1", VT_DECIMAL), Variant(0.11)},
      {typed(u"79228162514264337593543950334", VT_DECIMAL), typed(u"79228162514264337593543950335", VT_DECIMAL)},
      {typed(u"-0.0000000000000000000000000001", VT_DECIMAL), Variant(0)},
      {typed(u"1.9999", VT_CY), typed(u"2", VT_UI1)},
      {Variant(1e300), Variant(std::numeric_limits<double>::infinity())},
      {Variant(true), Variant(false)},
      {Variant::fromDate(-1.25), Variant::fromDate(-1.75)},
      {Variant::fromDate(36526), typed(u"2000-01-01 00:00:01", VT_BSTR)},
      {Variant(u"9"), Variant(10)},
      {Variant(), Variant(1)},
      {Variant(), Variant(u"a")},
      {Variant(u"abc"), Variant(u"ABC")},
      {Variant(u"abc"), Variant(u"B")},
      {Variant(u"z\u00e4h"), Variant(u"zart")},
      {Variant(std::u16string_view(u"a\0b", 3)), Variant(u"ab")},
  };
  for (const auto& [less, greater] : pairs) {
    SCOPED_TRACE(testing::Message() << "pair " << &less - &pairs[0].less);
    EXPECT_EQ(compare(less, greater), VARCMP_LT);
    EXPECT_EQ(compare(greater, less), VARCMP_GT);
    // A value must also equal itself, which catches a comparison that never reports equality.
    EXPECT_EQ(compare(less, less), VARCMP_EQ);
  }
}

TEST(ComparisonTest, FindsEqualValuesOfDifferentTypes) {
  // The double 0.1 is not exactly one tenth, yet it must equal the decimal. The large integer is 2
  // to the power of 63 less 1024, which a double holds exactly. An empty variant equals both zero
  // and empty text, and a letter with a combining mark equals its single-character form.
  const std::pair<Variant, Variant> pairs[] = {
      {Variant(5), typed(u"5.00", VT_DECIMAL)},
      {typed(u"0.1", VT_DECIMAL), Variant(0.1)},
      {typed(u"2.5", VT_CY), Variant(2.5)},
      {typed(u"1.5", VT_R4), Variant(u"1.50")},
      {typed(u"9223372036854774784", VT_I8), Variant(9223372036854774784.0)},
      {Variant(), Variant(0.0)},
      {Variant(), Variant(u"")},
      {Variant(), Variant()},
      {Variant(u"true"), Variant(true)},
      {Variant(1e300), Variant(u"1e300")},
      {Variant(u"\u00e4"), Variant(u"a\u0308")},
  };
  for (const auto& [a, b] : pairs) {
    SCOPED_TRACE(testing::Message() << "pair " << &a - &pairs[0].first);
    EXPECT_EQ(compare(a, b), VARCMP_EQ);
    EXPECT_EQ(compare(b, a), VARCMP_EQ);
  }
}

TEST(ComparisonTest, IgnoresCaseWhenAsked) {
  EXPECT_EQ(compare(Variant(u"Stra\u00dfe \u00c4"), Variant(u"STRA\u00dfE \u00e4"), NORM_IGNORECASE), VARCMP_EQ);
  // Without case the texts differ only in the last letter, where c comes before d.
  EXPECT_EQ(compare(Variant(u"abc"), Variant(u"ABD"), NORM_IGNORECASE), VARCMP_LT);
}

TEST(ComparisonTest, NullsAndValuesWithoutOrder) {
  VARIANT null{};
  null.vt = VT_NULL;
  EXPECT_EQ(compare(null, null), VARCMP_NULL);
  EXPECT_EQ(compare(Variant(1), null), VARCMP_NULL);
  // Not a number has no place in the order, so it gives the same answer as a null.
  EXPECT_EQ(compare(Variant(std::numeric_limits<double>::quiet_NaN()), Variant(1)), VARCMP_NULL);
  // Text is compared with a number by its numeric value, and this text has none. That is an error,
  // not an order.
  EXPECT_EQ(compare(Variant(u"abc"), Variant(1)), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(compare(Variant(SafeArray(VT_I4, 1), VT_I4), Variant(1)), DISP_E_TYPEMISMATCH);
}

}  // namespace
}  // namespace tv
