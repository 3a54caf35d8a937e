/*
 * Checks the functions that read, build and compare VARIANT values and safe arrays. A few builders
 * make the awkward inputs: pointers to values, typed lists, lists of variants and VT_NULL. Each
 * test hands them straight to the functions and looks at the result, the thrown type or the order
 * given. The tests share no state, so their order doesn't matter.
 */
#include "core/variants.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include "core/errors.h"

namespace tv {
namespace {

// The result only borrows content, which must outlive it. It is a plain VARIANT, so nothing is
// released when it goes out of scope.
template <class Content>
VARIANT reference(VARTYPE type, Content* content) {
  VARIANT value{};
  value.vt = type;
  value.byref = content;
  return value;
}

// T must be the C++ type that belongs to the VARTYPE, because the items are copied directly into
// the array's data.
template <class T>
Variant list(VARTYPE type, std::initializer_list<T> items) {
  SafeArray array(type, items.size());
  std::ranges::copy(items, ArrayAccess<T>(array.get()).data());
  return Variant(std::move(array), type);
}

Variant variants(std::initializer_list<Variant> items) {
  SafeArray array(VT_VARIANT, items.size());
  const ArrayAccess<VARIANT> elements(array.get());
  std::size_t i = 0;
  // An initializer list is const, so each item is copied and the copy's content is detached into
  // the array, which then owns it.
  for (const Variant& item : items) elements[i++] = Variant(item).detach();
  return Variant(std::move(array), VT_VARIANT);
}

Variant null() {
  Variant value;
  value.vt = VT_NULL;
  return value;
}

TEST(Variants, AreReadThroughReferences) {
  std::int32_t number = 7;
  const VARIANT byReference = reference(VT_BYREF | VT_I4, &number);
  EXPECT_EQ(VariantGetType(byReference), VT_I4);
  EXPECT_EQ(VariantGetInt32(byReference), 7);

  Variant text(u"abc");
  // Two pointers have to be followed here, from toReference to toText and from there to text.
  VARIANT toText = reference(VT_VARIANT, &text);
  const VARIANT toReference = reference(VT_VARIANT, &toText);
  EXPECT_EQ(VariantGetType(toReference), VT_BSTR);
  EXPECT_EQ(VariantGetString(toReference), u"abc");

  Variant bytes = BytesToVariant(std::vector<std::uint8_t>{1});
  EXPECT_EQ(VariantGetArray(reference(VT_BYREF | VT_ARRAY | VT_UI1, &bytes.parray)), bytes.parray);
}

TEST(Variants, ReferencesToNothingAreEmpty) {
  // The typed null pointer lets the template deduce Content, which a bare nullptr would not.
  VARIANT* nothing = nullptr;
  const VARIANT value = reference(VT_VARIANT, nothing);
  EXPECT_EQ(VariantGetType(value), VT_EMPTY);
  EXPECT_EQ(VariantGetString(value), u"");
  EXPECT_EQ(VariantGetInterface(value), nullptr);
  EXPECT_EQ(VariantGetArray(value), nullptr);
  EXPECT_EQ(VariantGetInt32(value), 0);
  EXPECT_EQ(VariantGetString(reference(VT_BYREF | VT_BSTR, nothing)), u"");
  EXPECT_EQ(VariantGetArray(reference(VT_BYREF | VT_ARRAY | VT_UI1, nothing)), nullptr);
}

TEST(Variants, CountElementsOfOneDimensionOnly) {
  // A bound is a count followed by a lower index: 3 elements starting at 5, then 2 starting at 0.
  // The count of 3 must not be affected by the 5.
  const SAFEARRAYBOUND bounds[] = {{3, 5}, {2, 0}};
  EXPECT_EQ(SafeArrayGetElementCount(SafeArray(SafeArrayCreate(VT_I4, 1, bounds)).get()), 3);
  const SafeArray table(SafeArrayCreate(VT_I4, 2, bounds));
  EXPECT_EQ(SafeArrayGetElementCount(table.get()), -1);
  EXPECT_THROW(SafeArrayElements{table.get()}, QEException);
  EXPECT_THROW(SafeArrayElements{list<std::int64_t>(VT_I8, {1}).parray}, QEException);
}

TEST(Variants, FindTheTypeOfAList) {
  // The first element that is neither empty nor null decides, so 1 wins over the text behind it.
  // Nested lists are looked into, and an empty typed list still counts with its own type.
  EXPECT_EQ(VariantArrayCommonType(variants({{}, null(), Variant(1), Variant(u"x")}).parray), VT_I4);
  EXPECT_EQ(VariantArrayCommonType(variants({{}}).parray), VT_VARIANT);
  EXPECT_EQ(VariantArrayCommonType(variants({variants({{}, Variant(u"x")}), Variant(1)}).parray), VT_BSTR);
  EXPECT_EQ(VariantArrayCommonType(variants({list<double>(VT_R8, {})}).parray), VT_R8);
}

TEST(Variants, ListsOwnTheirTexts) {
  const SafeArray array = StringVectorToSafeArray(std::vector<std::u16string>{u"a", u"", u"c"});
  std::vector<std::u16string> texts;
  for (const VARIANT element : SafeArrayElements(array.get())) texts.emplace_back(VariantGetString(element));
  EXPECT_EQ(texts, (std::vector<std::u16string>{u"a", u"", u"c"}));
  EXPECT_THROW(StringVectorToSafeArray({}), ResultError);
}

TEST(Variants, CarryBytes) {
  const std::vector<std::uint8_t> bytes{0x0A, 0xFF};
  const Variant value = BytesToVariant(bytes);
  EXPECT_EQ(VariantToBytes(value), bytes);
  EXPECT_EQ(ByteArrayToHexString(value), u"0AFF");

  // No bytes still make a byte array, not an empty variant.
  EXPECT_EQ(BytesToVariant({}).vt, VT_ARRAY | VT_UI1);
  EXPECT_TRUE(VariantToBytes(BytesToVariant({})).empty());
  EXPECT_TRUE(VariantToBytes(null()).empty());
  EXPECT_THROW(VariantToBytes(Variant(u"x")), ResultError);
  EXPECT_THROW(ByteArrayToHexString(Variant()), ResultError);
}

TEST(Variants, CompareAsTheirValuesDo) {
  struct Case {
    Variant left;
    Variant right;
    HRESULT expected;
    QEValueTypeEnum type = QEUnknownValue;
    bool isCaseSensitive = false;
  };
  // Read as signed, 4'000'000'000 would be -294967296, and -1 read as unsigned would be
  // 4294967295; both mistakes would give VARCMP_LT. 0.1 * 3 equals 0.3 despite rounding, yet
  // 1e-300 and 2e-300 stay apart, so the tolerance can't be one fixed distance. As times, 2.25 is
  // before 1.5 because .25 is before .5. In lists the first difference decides, then the length.
  const Case cases[] = {
      {Variant(std::uint32_t{4'000'000'000}), Variant(-1), VARCMP_GT},
      {Variant(std::uint32_t{7}), Variant(7), VARCMP_EQ},
      {Variant(0.1 * 3), Variant(0.3), VARCMP_EQ},
      {Variant(1e-300), Variant(2e-300), VARCMP_LT},
      {Variant(u"abc"), Variant(u"ABC"), VARCMP_EQ},
      {Variant(u"abd"), Variant(u"ABC"), VARCMP_GT},
      {Variant::fromDate(1.25), Variant::fromDate(2.25), VARCMP_LT, QEDatetimeValue},
      {Variant::fromDate(1.25), Variant::fromDate(2.25), VARCMP_EQ, QETimeValue},
      {Variant::fromDate(2.25), Variant::fromDate(1.5), VARCMP_LT, QETimeValue},
      {variants({Variant(1), Variant(2)}), list<std::int16_t>(VT_I2, {1, 2, 3}), VARCMP_LT},
      {variants({Variant(1), Variant(3)}), list<std::int16_t>(VT_I2, {1, 2, 3}), VARCMP_GT},
      {list<std::int8_t>(VT_I1, {-1, 2}), list<std::uint16_t>(VT_UI2, {65535, 2}), VARCMP_LT},
      {variants({}), Variant(5), VARCMP_GT},
      {Variant(5), variants({}), VARCMP_LT},
      {{}, {}, VARCMP_EQ},
      {{}, Variant(0), VARCMP_LT},
  };
  for (const Case& c : cases)
    EXPECT_EQ(CompareVariants(c.left, c.right, c.type, c.isCaseSensitive), c.expected) << "case " << &c - cases;
  EXPECT_NE(CompareVariants(Variant(u"abc"), Variant(u"ABC"), QEStringValue, true), VARCMP_EQ);
}

// Below zero the fraction still counts forward from midnight: -1.25 is 6:00 and -1.75 is 18:00 of
// the same day, so the larger number is the earlier date.
TEST(Variants, DatesBefore1900OrderByTimeOfDay) {
  EXPECT_EQ(CompareDates(-1.25, -1.75), VARCMP_LT);
  EXPECT_EQ(CompareDates(-1.75, -1.25), VARCMP_GT);
  EXPECT_EQ(CompareDates(-2.25, -1.75), VARCMP_LT);
  EXPECT_EQ(CompareDates(-1.25, 0.25), VARCMP_LT);
}

}  // namespace
}  // namespace tv
