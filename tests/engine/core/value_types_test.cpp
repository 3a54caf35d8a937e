/*
 * Checks how single values, lists and ranges are converted to a type of the engine, which value a
 * type starts with, and which texts are read as dates. ConvertRangeValue is the common entry: it
 * returns a new value for single values and lists, but changes a range object in place and returns
 * the same object. Failures arrive as exceptions, which one test turns back into result codes.
 */
#include "core/value_types.h"

#include <gtest/gtest.h>
#include <tvplatform/dispatch_members.h>
#include <tvplatform/object.h>
#include <tvqe/range_value.h>
#include <tvqe/session.h>

#include <cmath>

#include "core/errors.h"
#include "core/variants.h"

namespace tv {
namespace {

// Automation dates count days from 30 December 1899; this is 5 April 2003.
constexpr DATE april5 = 37716;

Variant ofType(VARTYPE type, std::int64_t content) {
  Variant value;
  value.vt = type;
  // Narrower members overlap the low bytes of llVal, so one assignment serves integers, currency
  // and null pointers alike.
  value.llVal = content;
  return value;
}

Variant floatValue(float number) {
  Variant value;
  value.vt = VT_R4;
  value.fltVal = number;
  return value;
}

Variant decimal(std::uint64_t magnitude, std::uint8_t scale = 0) {
  return Variant(DECIMAL{.wReserved = 0, .scale = scale, .sign = 0, .Hi32 = 0, .Lo64 = magnitude});
}

Variant bytes() { return BytesToVariant(std::initializer_list<std::uint8_t>{1, 2}); }

void expectSame(const VARIANT& actual, const VARIANT& expected) {
  EXPECT_EQ(actual.vt, expected.vt);
  // Values of different types are not compared further: the comparison might call 5 and 5.0 equal,
  // and the type matters here.
  if (actual.vt == expected.vt) {
    EXPECT_EQ(CompareVariants(actual, expected, QEUnknownValue, true), VARCMP_EQ);
  }
}

TEST(ValueTypes, ConvertSingleValues) {
  struct Case {
    QEValueTypeEnum type;
    Variant value;
    Variant expected;
  };
  // Integers of 64 bits become decimals, even from a double such as 2^53 - 1, which must keep its
  // last digit. A float is rounded to its seven digits first, so 0.1F gives 0.1. Currency counts
  // in ten-thousandths: 2.5 is 25000. The hour 25 runs over into 1 o'clock of the next day. A
  // number can't become a blob and turns empty.
  const Case cases[] = {
      {QEInt8sValue, Variant(-5), ofType(VT_I1, static_cast<std::uint8_t>(-5))},
      {QEInt32sValue, Variant(u"12"), Variant(12)},
      {QEInt32sValue, Variant(), Variant()},
      {QEInt64sValue, Variant(5), decimal(5)},
      {QEInt64uValue, ofType(VT_UI8, 5), decimal(5)},
      {QEInt64sValue, Variant(9007199254740991.0), decimal(9007199254740991)},
      {QEDecimalValue, Variant(u"1.25"), decimal(125, 2)},
      {QENumberValue, floatValue(0.1F), Variant(0.1)},
      {QEStringValue, floatValue(0.1F), Variant(u"0.1")},
      {QECurrencyValue, Variant(2.5), ofType(VT_CY, 25000)},
      {QEBooleanValue, Variant(1), Variant(true)},
      {QEInt32sValue, Variant(true), Variant(1)},
      {QEStringValue, Variant(12), Variant(u"12")},
      {QEMemoValue, Variant(u"x"), Variant(u"x")},
      {QEDateValue, Variant(u"2003/04/05 06:07:08.09"), Variant::fromDate(april5 + (6 * 3600 + 7 * 60 + 8.09) / 86400)},
      {QETimeValue, Variant(u"2003/04/05 25:00:00.00"), Variant::fromDate(april5 + 1 + 1.0 / 24)},
      {QEDatetimeValue, Variant(u"2003-04-05"), Variant::fromDate(april5)},
      {QEDatetimeValue, decimal(5), decimal(5)},
      {QEDatetimeValue, Variant(1.5), Variant::fromDate(1.5)},
      {QEBlobValue, Variant(7), Variant()},
      {QEBlobValue, bytes(), bytes()},
  };
  for (const Case& c : cases) {
    // The distance from the start of the array gives the index of the case that failed.
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    expectSame(ConvertRangeValue(c.type, c.value), c.expected);
  }
}

TEST(ValueTypes, PassOnFailedConversions) {
  const auto failure = [](QEValueTypeEnum type, Variant value) {
    try {
      ConvertRangeValue(type, std::move(value));
      return S_OK;
    } catch (...) {
      // The exception is translated while it is still being handled, which lets the checks below
      // compare plain result codes.
      return resultOfException();
    }
  };
  EXPECT_EQ(failure(QEInt8uValue, Variant(300)), DISP_E_OVERFLOW);
  EXPECT_EQ(failure(QEInt32sValue, Variant(u"abc")), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(failure(QEInt32sValue, Variant(SafeArray(VT_I8, 1), VT_I8)), E_UNEXPECTED);
  // Two dimensions of one element each: the list is refused for its shape, not for its content.
  const SAFEARRAYBOUND bounds[] = {{1, 0}, {1, 0}};
  EXPECT_EQ(failure(QEInt32sValue, Variant(SafeArray(SafeArrayCreate(VT_BSTR, 2, bounds)), VT_BSTR)), E_UNEXPECTED);
}

TEST(ValueTypes, ConvertLists) {
  SafeArray numbers(VT_I4, 2);
  // Element 0 isn't written and keeps the zero that a new array starts with, hence the "0"
  // expected below.
  ArrayAccess<std::int32_t>(numbers.get())[1] = 2;
  const Variant owner(std::move(numbers), VT_I4);

  // A list that the value only refers to stays with its owner.
  VARIANT byReference{};
  byReference.vt = VT_BYREF | VT_ARRAY | VT_I4;
  // The reference points at the owner's own array pointer, so freeing the array through it would
  // take it from the owner.
  byReference.byref = const_cast<SAFEARRAY**>(&owner.parray);
  const Variant texts = ConvertRangeValue(QEStringValue, byReference);
  ASSERT_EQ(texts.vt, VT_ARRAY | VT_VARIANT);
  const SafeArrayElements elements(texts.parray);
  ASSERT_EQ(elements.size(), 2);
  expectSame(elements[0], Variant(u"0"));
  expectSame(elements[1], Variant(u"2"));
  // Still two elements: the conversion read the list but did not consume it.
  EXPECT_EQ(SafeArrayGetElementCount(owner.parray), 2);

  // A list that already has the right element type keeps it and isn't turned into an array of
  // variants.
  EXPECT_EQ(ConvertRangeValue(QEInt32sValue, owner).vt, VT_ARRAY | VT_I4);
}

TEST(ValueTypes, KeepBlobsThatComeByReference) {
  Variant blob = bytes();
  VARIANT byReference{};
  byReference.vt = VT_BYREF | VT_ARRAY | VT_UI1;
  byReference.byref = &blob.parray;
  // An array of bytes is one blob here, not a list whose elements are converted singly.
  EXPECT_EQ(VariantToBytes(ConvertRangeValue(QEBlobValue, byReference)), (std::vector<std::uint8_t>{1, 2}));
}

class Range final : public ComObject<Dispatch<IQERangeValue>> {
 public:
  HRESULT get_Session(IQESession**) override { return E_NOTIMPL; }
  HRESULT get_StartValue(VARIANT* value) override { return VariantCopy(value, &start); }
  HRESULT put_StartValue(VARIANT value) override {
    // Only writes through the interface are counted; the test sets the fields directly without
    // changing the number.
    ++writes;
    return VariantCopy(&start, &value);
  }
  HRESULT get_EndValue(VARIANT* value) override { return VariantCopy(value, &end); }
  HRESULT put_EndValue(VARIANT value) override {
    ++writes;
    return VariantCopy(&end, &value);
  }
  HRESULT get_StartInclusive(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT put_StartInclusive(VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT get_EndInclusive(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT put_EndInclusive(VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT ToString(BSTR*) override { return E_NOTIMPL; }
  HRESULT FromString(BSTR) override { return E_NOTIMPL; }

  Variant start{5};
  Variant end{u"7"};
  int writes = 0;
};

TEST(ValueTypes, ConvertRangesInPlace) {
  const auto range = make<Range>();
  const Variant value(range.get());
  EXPECT_EQ(ConvertRangeValue(QEInt32sValue, value).punkVal, value.punkVal);
  expectSame(range->start, Variant(5));
  expectSame(range->end, Variant(7));
  // The start was a 32-bit integer already, so only the end, "7", is written back.
  EXPECT_EQ(range->writes, 1);

  // The range now contains itself. The conversion has to leave that start alone and still turn the
  // end into text, which is the second write.
  range->start = value;
  EXPECT_EQ(ConvertRangeValue(QEStringValue, value).punkVal, value.punkVal);
  // Emptying the start also ends the circle of references that would keep the object alive.
  range->start = {};
  range->end = Variant(u"x");
  EXPECT_THROW(ConvertRangeValue(QENumberValue, value), ResultError);
  // The text "x" is no number, and the failure comes before anything is written, so the count
  // stays at 2.
  EXPECT_EQ(range->writes, 2);
}

TEST(ValueTypes, HaveNeutralValues) {
  expectSame(MakeDefaultValue(QEInt64sValue), decimal(0));
  expectSame(MakeDefaultValue(QEBooleanValue), Variant(false));
  expectSame(MakeDefaultValue(QEMemoValue), Variant(u""));
  expectSame(MakeDefaultValue(QEBlobValue), Variant());
  expectSame(MakeDefaultValue(QEUnknownValue), Variant());
  const Variant today = MakeDefaultValue(QETimeValue);
  EXPECT_EQ(today.vt, VT_DATE);
  EXPECT_GT(today.date, 40000);
  // Even for a time the neutral value is the current day at midnight, without a fraction.
  EXPECT_EQ(today.date, std::trunc(today.date));
}

TEST(ValueTypes, OnlyTheFixedFormIsADateText) {
  // These fail for a missing time, dashes, a letter among the digits, the year 0 and a trailing
  // blank. ConvertRangeValue accepts the dashed date in the cases above all the same, so it has
  // another way to read it.
  for (const std::u16string_view text : {u"2003/04/05", u"2003-04-05 06:07:08.09", u"2003/04/05 06:07:08.0x",
                                         u"0000/04/05 06:07:08.09", u"2003/04/05 06:07:08.09 "})
    EXPECT_FALSE(ParseDateTimeText(text));
  // The form is right but the day doesn't exist. The date falls back to day -656600, while the
  // time is kept as .5 for noon.
  EXPECT_EQ(ParseDateTimeText(u"2001/02/30 12:00:00.00"), -656600.5);
}

}  // namespace
}  // namespace tv
