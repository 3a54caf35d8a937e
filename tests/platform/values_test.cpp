/*
 * Checks ownership and limits of the value types: strings, variants and arrays. Copies must own
 * what they hold, while by-reference variants only point at content of others until VariantCopyInd
 * resolves them. Ownership is measured with the reference count of a small object and by comparing
 * raw pointers. Raw elements are filled with detached values, which hand their ownership to the
 * array.
 */
#include <gtest/gtest.h>
#include <tvplatform/object.h>
#include <tvplatform/values.h>

namespace tv {
namespace {

struct IThing : IUnknown {
  static constexpr GUID iid = guid("5C1B7F3E-0D5A-4C8B-9A55-2F1D6B0E7A11");
};

// Makes the inherited count visible, so that tests can tell how many owners an object has.
class Thing : public ComObject<IThing> {
 public:
  std::uint32_t references() const { return references_; }
};

TEST(BstrTest, KeepsItsLengthAndEmbeddedZeros) {
  const std::u16string text(u"a\0b", 3);
  const Bstr bstr(text);
  EXPECT_EQ(bstr.view(), text);
  EXPECT_EQ(bstr.get()[3], u'\0');
  EXPECT_EQ(Bstr(bstr).view(), text);
}

TEST(BstrTest, TakesNull) {
  EXPECT_EQ(SysAllocString(nullptr), nullptr);
  EXPECT_EQ(SysStringLen(nullptr), 0u);
  SysFreeString(nullptr);
  // Without source text the two characters are zeros, and the length is still 2.
  EXPECT_EQ(Bstr::take(SysAllocStringLen(nullptr, 2)).view(), std::u16string_view(u"\0\0", 2));
}

TEST(VariantTest, CopiesOwnWhatTheyHold) {
  const auto thing = make<Thing>();
  {
    const Variant text(u"abc");
    const Variant copy(text);
    EXPECT_EQ(view(copy.bstrVal), u"abc");
    EXPECT_NE(copy.bstrVal, text.bstrVal);

    const Variant object(thing.get());
    const Variant other(object);
    // One reference each for thing, object and other.
    EXPECT_EQ(thing->references(), 3u);
  }
  EXPECT_EQ(thing->references(), 1u);
}

TEST(VariantTest, ADecimalKeepsItsTypeAndValue) {
  // The first field of a DECIMAL shares its place with the type of a VARIANT. Filled with 0xFFFF,
  // it would spoil vt unless the type is written after it.
  const Variant value(DECIMAL{0xFFFF, 3, 0x80, 1, 2});
  const Variant copy(value);
  EXPECT_EQ(copy.vt, VT_DECIMAL);
  const DECIMAL decimal = getDecimal(copy);
  EXPECT_EQ(decimal.scale, 3);
  EXPECT_EQ(decimal.sign, 0x80);
  EXPECT_EQ(decimal.Hi32, 1u);
  EXPECT_EQ(decimal.Lo64, 2u);
}

TEST(VariantTest, LeavesReferencedContentAloneButCopyIndOwnsIt) {
  Bstr text(u"abc");
  BSTR raw = text.get();
  VARIANT inner{};
  inner.vt = VT_BYREF | VT_BSTR;
  inner.byref = &raw;
  // Both forms lead from reference to inner and on to raw, and the copy must follow the two steps
  // and end with a string of its own.
  for (const VARTYPE form : {VT_VARIANT, static_cast<VARTYPE>(VT_BYREF | VT_VARIANT)}) {
    VARIANT reference{};
    reference.vt = form;
    reference.pvarVal = &inner;

    Variant copy;
    ASSERT_EQ(VariantCopyInd(&copy, &reference), S_OK);
    EXPECT_EQ(copy.vt, VT_BSTR);
    EXPECT_NE(copy.bstrVal, raw);
    EXPECT_EQ(view(copy.bstrVal), u"abc");
    // Clearing a reference must not free what it points at; inner is needed for the next round and
    // text to the end.
    EXPECT_EQ(VariantClear(&reference), S_OK);
  }
  EXPECT_EQ(VariantClear(&inner), S_OK);
  EXPECT_EQ(text.view(), u"abc");
}

TEST(VariantTest, ReferencesToNothingAreNoValue) {
  VARIANT reference{};
  Variant copy(1);
  reference.vt = VT_BYREF | VT_I4;
  EXPECT_EQ(VariantCopyInd(&copy, &reference), E_INVALIDARG);
  // The failed call left the earlier content of the target in place.
  EXPECT_EQ(copy.lVal, 1);
  // A VT_VARIANT that points nowhere is read as empty, whereas the null VT_I4 reference above is
  // an error.
  reference.vt = VT_VARIANT;
  EXPECT_EQ(VariantCopyInd(&copy, &reference), S_OK);
  EXPECT_EQ(copy.vt, VT_EMPTY);
  // A variant that refers to itself would be followed for ever, so it is refused.
  reference.pvarVal = &reference;
  EXPECT_EQ(VariantCopyInd(&copy, &reference), E_INVALIDARG);
}

TEST(VariantTest, CopyIndOwnsWhatElementsReferTo) {
  const SAFEARRAYBOUND bounds[] = {{2, 5}, {2, -1}};
  std::int32_t number = 7;
  Variant inner(SafeArray(SafeArrayCreate(VT_VARIANT, 2, bounds)), VT_VARIANT);
  // Elements are reached by a flat index from 0 whatever the bounds: 3 is the last of 2 times 2.
  ArrayAccess<VARIANT>(inner.parray)[3].vt = VT_BYREF | VT_I4;
  ArrayAccess<VARIANT>(inner.parray)[3].byref = &number;
  const Variant outer(SafeArray(VT_VARIANT, 1), VT_VARIANT);
  ArrayAccess<VARIANT>(outer.parray)[0].vt = VT_BYREF | VT_VARIANT;
  // The reference sits inside an array element, so resolving only the outermost variant would
  // leave the copy tied to inner and number.
  ArrayAccess<VARIANT>(outer.parray)[0].pvarVal = &inner;

  Variant copy;
  ASSERT_EQ(VariantCopyInd(&copy, &outer), S_OK);
  // A plain VARIANT frees nothing, so this is a borrowed look at an element that copy still owns.
  const VARIANT copied = ArrayAccess<VARIANT>(copy.parray)[0];
  ASSERT_EQ(copied.vt, VT_ARRAY | VT_VARIANT);
  EXPECT_NE(copied.parray, inner.parray);
  std::int32_t lower = 0;
  EXPECT_EQ(SafeArrayGetLBound(copied.parray, 2, &lower), S_OK);
  EXPECT_EQ(lower, -1);
  EXPECT_EQ(ArrayAccess<VARIANT>(copied.parray)[3].vt, VT_I4);
  EXPECT_EQ(ArrayAccess<VARIANT>(copied.parray)[3].lVal, 7);
}

TEST(SafeArrayTest, KnowsItsTypeAndBounds) {
  // Each pair is a count and a lower bound: 3 elements from 5 end at 5 + 3 - 1 = 7, and 2 from -1
  // end at 0. Dimensions are numbered from 1.
  const SAFEARRAYBOUND bounds[] = {{3, 5}, {2, -1}};
  const SafeArray array(SafeArrayCreate(VT_I4, 2, bounds));
  ASSERT_TRUE(array);
  VARTYPE type = 0;
  std::int32_t lower = 0;
  std::int32_t upper = 0;
  EXPECT_EQ(SafeArrayGetVartype(array.get(), &type), S_OK);
  EXPECT_EQ(type, VT_I4);
  EXPECT_EQ(SafeArrayGetDim(array.get()), 2u);
  EXPECT_EQ(SafeArrayGetLBound(array.get(), 1, &lower), S_OK);
  EXPECT_EQ(SafeArrayGetUBound(array.get(), 1, &upper), S_OK);
  EXPECT_EQ(lower, 5);
  EXPECT_EQ(upper, 7);
  EXPECT_EQ(SafeArrayGetUBound(array.get(), 2, &upper), S_OK);
  EXPECT_EQ(upper, 0);
  EXPECT_EQ(SafeArrayGetUBound(array.get(), 3, &upper), DISP_E_BADINDEX);
}

TEST(SafeArrayTest, RefusesWhatCannotBe) {
  // The product of the three counts is about 2 to the power of 93, too large for 64 bits.
  const SAFEARRAYBOUND huge[] = {{0x7FFFFFFF, 0}, {0x7FFFFFFF, 0}, {0x7FFFFFFF, 0}};
  EXPECT_EQ(SafeArrayCreate(VT_I4, 3, huge), nullptr);
  EXPECT_EQ(SafeArrayCreate(VT_I4, 0, huge), nullptr);
  EXPECT_EQ(SafeArrayCreateVector(VT_EMPTY, 0, 1), nullptr);
  // The upper bound would be 2 + 0x7FFFFFFF - 1, one more than a signed 32-bit number can hold.
  EXPECT_EQ(SafeArrayCreateVector(VT_UI1, 2, 0x7FFFFFFF), nullptr);
  // Cut to 32 bits, this size would become 1 and the allocation would wrongly succeed.
  EXPECT_THROW(SafeArray(VT_UI1, (std::size_t{1} << 32) + 1), std::bad_alloc);
}

TEST(SafeArrayTest, OwnsAndCopiesItsElements) {
  const auto thing = make<Thing>();
  {
    SafeArray texts(SafeArrayCreateVector(VT_BSTR, 5, 2));
    ArrayAccess<BSTR>(texts.get())[1] = Bstr(u"text").detach();
    SafeArray objects(VT_UNKNOWN, 2);
    // The ComPtr adds a reference and detach leaves it to the array, while thing keeps its own.
    ArrayAccess<IUnknown*>(objects.get())[0] = ComPtr<Thing>(thing).detach();
    SafeArray values(VT_VARIANT, 3);
    {
      const ArrayAccess<VARIANT> access(values.get());
      access[0] = Variant(std::move(texts), VT_BSTR).detach();
      access[1] = Variant(std::move(objects), VT_UNKNOWN).detach();
      access[2] = Variant(thing.get()).detach();
    }
    const Variant list(std::move(values), VT_VARIANT);
    // Held by thing, by the array of objects and by the third element. The copy duplicates the
    // nested array as well, adding two more to make 5.
    EXPECT_EQ(thing->references(), 3u);
    const Variant copy(list);
    EXPECT_EQ(thing->references(), 5u);

    const ArrayAccess<VARIANT> access(copy.parray);
    std::int32_t lower = 0;
    EXPECT_EQ(SafeArrayGetLBound(access[0].parray, 1, &lower), S_OK);
    EXPECT_EQ(lower, 5);
    EXPECT_EQ(view(ArrayAccess<BSTR>(access[0].parray)[1]), u"text");
  }
  EXPECT_EQ(thing->references(), 1u);
}

TEST(SafeArrayTest, StaysWhileItIsLocked) {
  Variant value(SafeArray(VT_UI1, 4), VT_UI1);
  void* data = nullptr;
  ASSERT_EQ(SafeArrayAccessData(value.parray, &data), S_OK);
  EXPECT_NE(data, nullptr);
  // A locked array cannot be freed, so the variant keeps both its type and its array and can be
  // cleared after the unlock.
  EXPECT_EQ(VariantClear(&value), DISP_E_ARRAYISLOCKED);
  EXPECT_EQ(value.vt, VT_ARRAY | VT_UI1);
  EXPECT_EQ(SafeArrayUnaccessData(value.parray), S_OK);
  // One lock was taken, so a second unlock has nothing to match.
  EXPECT_EQ(SafeArrayUnaccessData(value.parray), E_UNEXPECTED);
  EXPECT_EQ(VariantClear(&value), S_OK);
}

}  // namespace
}  // namespace tv
