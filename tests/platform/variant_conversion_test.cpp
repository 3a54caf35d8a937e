#include <gtest/gtest.h>
#include <tvplatform/text.h>
#include <tvplatform/values.h>

#include <cmath>
#include <limits>
#include <vector>

namespace tv {

// Shown by failing tests.
static std::string describe(const VARIANT& value) {
  Variant text;
  const HRESULT result = VariantChangeType(&text, &value, 0, VT_BSTR);
  return "type " + std::to_string(value.vt) + ": " + (FAILED(result) ? "-" : toUtf8(view(text.bstrVal)));
}

namespace {

constexpr VARTYPE scalarTypes[] = {VT_I1, VT_UI1, VT_I2, VT_UI2, VT_I4, VT_UI4,  VT_INT,  VT_UINT, VT_ERROR,
                                   VT_I8, VT_UI8, VT_R4, VT_R8,  VT_CY, VT_DATE, VT_BOOL, VT_BSTR, VT_DECIMAL};

Variant changed(const VARIANT& value, VARTYPE type) {
  Variant result;
  const HRESULT code = VariantChangeType(&result, &value, 0, type);
  EXPECT_EQ(code, S_OK) << describe(value) << " to " << type;
  return result;
}

HRESULT failure(const VARIANT& value, VARTYPE type) {
  Variant target(u"kept");
  const HRESULT code = VariantChangeType(&target, &value, 0, type);
  EXPECT_EQ(target.vt, VT_BSTR);
  return code;
}

std::u16string text(const VARIANT& value) { return std::u16string(view(changed(value, VT_BSTR).bstrVal)); }

TEST(ConversionTest, EveryScalarTypeBecomesEveryOther) {
  for (const VARTYPE from : scalarTypes) {
    // Day 5 is no number for a date's text, so each way starts from the number.
    const Variant source = changed(Variant(5), from);
    for (const VARTYPE to : scalarTypes) {
      if (from == VT_BSTR && to == VT_DATE) continue;
      if (from == VT_DATE && to == VT_BSTR) continue;
      SCOPED_TRACE(testing::Message() << from << " to " << to);
      const Variant result = changed(source, to);
      EXPECT_EQ(result.vt, to);
      const bool onlyTruth = from == VT_BOOL || to == VT_BOOL;
      if (onlyTruth) EXPECT_EQ(changed(result, VT_BOOL).boolVal, VARIANT_TRUE);
      else EXPECT_EQ(changed(result, VT_I4).lVal, 5);
    }
    EXPECT_EQ(failure(source, VT_UNKNOWN), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(failure(source, VT_NULL), DISP_E_TYPEMISMATCH);
  }
}

TEST(ConversionTest, EmptyIsTheNeutralValueAndNullIsNone) {
  VARIANT null{};
  null.vt = VT_NULL;
  for (const VARTYPE type : scalarTypes) {
    const Variant result = changed(Variant(), type);
    if (type == VT_BSTR) EXPECT_EQ(view(result.bstrVal), u"");
    else EXPECT_EQ(changed(result, VT_R8).dblVal, 0);
    EXPECT_EQ(failure(null, type), DISP_E_TYPEMISMATCH);
  }
}

TEST(ConversionTest, IntegersKeepTheirRange) {
  struct Range {
    VARTYPE type;
    std::u16string_view low, high, below, above;
  };
  constexpr Range ranges[] = {
      {VT_I1, u"-128", u"127", u"-129", u"128"},
      {VT_UI1, u"0", u"255", u"-1", u"256"},
      {VT_I2, u"-32768", u"32767", u"-32769", u"32768"},
      {VT_UI2, u"0", u"65535", u"-1", u"65536"},
      {VT_I4, u"-2147483648", u"2147483647", u"-2147483649", u"2147483648"},
      {VT_UI4, u"0", u"4294967295", u"-1", u"4294967296"},
      {VT_I8, u"-9223372036854775808", u"9223372036854775807", u"-9223372036854775809", u"9223372036854775808"},
      {VT_UI8, u"0", u"18446744073709551615", u"-1", u"18446744073709551616"},
      {VT_CY, u"-922337203685477.5808", u"922337203685477.5807", u"-922337203685477.5809", u"922337203685477.5808"},
  };
  for (const Range& range : ranges) {
    for (const std::u16string_view edge : {range.low, range.high}) {
      EXPECT_EQ(text(changed(Variant(edge), range.type)), edge);
      EXPECT_EQ(text(changed(changed(Variant(edge), VT_DECIMAL), range.type)), edge);
    }
    for (const std::u16string_view outside : {range.below, range.above}) {
      EXPECT_EQ(failure(Variant(outside), range.type), DISP_E_OVERFLOW) << range.type;
      EXPECT_EQ(failure(changed(Variant(outside), VT_DECIMAL), range.type), DISP_E_OVERFLOW) << range.type;
    }
  }
}

TEST(ConversionTest, FractionsRoundHalfToEven) {
  constexpr std::pair<std::u16string_view, std::int32_t> cases[] = {
      {u"2.5", 2}, {u"3.5", 4},   {u"-2.5", -2}, {u"2.5000000000000000000000000000000000001", 3},
      {u"0.5", 0}, {u"-0.51", -1}};
  for (const auto& [number, expected] : cases) {
    const Variant source(number);
    EXPECT_EQ(changed(source, VT_I4).lVal, expected) << toUtf8(number);
    if (number.size() > 10) continue;
    EXPECT_EQ(changed(changed(source, VT_R8), VT_I4).lVal, expected) << toUtf8(number);
    EXPECT_EQ(changed(changed(source, VT_DECIMAL), VT_I4).lVal, expected) << toUtf8(number);
  }
  EXPECT_EQ(changed(Variant(u"0.00025"), VT_CY).cyVal.int64, 2);
  EXPECT_EQ(changed(Variant(u"0.00035"), VT_CY).cyVal.int64, 4);
}

TEST(ConversionTest, WhatIsNoFiniteNumberFailsCleanly) {
  for (const double number :
       {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity(), -1e300})
    for (const VARTYPE type : {VT_I1, VT_UI1, VT_I4, VT_I8, VT_UI8, VT_CY, VT_DATE, VT_DECIMAL})
      EXPECT_EQ(failure(Variant(number), type), DISP_E_OVERFLOW) << number << " to " << type;
  EXPECT_EQ(failure(Variant(1e39), VT_R4), DISP_E_OVERFLOW);
  EXPECT_EQ(failure(Variant(0x1p63), VT_I8), DISP_E_OVERFLOW);
  EXPECT_EQ(failure(Variant(0x1p64), VT_UI8), DISP_E_OVERFLOW);
  EXPECT_EQ(changed(Variant(-0x1p63), VT_I8).llVal, std::numeric_limits<std::int64_t>::min());
}

TEST(ConversionTest, DecimalsAndTextsAreExact) {
  constexpr std::pair<std::u16string_view, std::u16string_view> cases[] = {
      {u"79228162514264337593543950335", u"79228162514264337593543950335"},
      {u"-7.9228162514264337593543950335", u"-7.9228162514264337593543950335"},
      {u"0.0000000000000000000000000001", u"0.0000000000000000000000000001"},
      {u"1.234567890123456789012345678", u"1.234567890123456789012345678"},
      {u" +00012.3400\t", u"12.34"},
      {u"-0.0", u"0"},
      {u".5", u"0.5"},
      {u"12.", u"12"},
      {u"1.5e3", u"1500"},
      {u"1e-29", u"0"},
      {u"15E-29", u"0.0000000000000000000000000002"},
      // One digit too many: half to even, then less precision where the digits don't fit.
      {u"0.00000000000000000000000000005", u"0"},
      {u"0.000000000000000000000000000051", u"0.0000000000000000000000000001"},
      {u"7.92281625142643375935439503355", u"7.922816251426433759354395034"},
  };
  for (const auto& [source, expected] : cases) EXPECT_EQ(text(changed(Variant(source), VT_DECIMAL)), expected);
  for (const char16_t* large : {u"79228162514264337593543950336", u"1e29", u"1e2147483648"})
    EXPECT_EQ(failure(Variant(large), VT_DECIMAL), DISP_E_OVERFLOW);
  EXPECT_EQ(changed(Variant(u"1e-2147483649"), VT_R8).dblVal, 0);

  const DECIMAL invalid{0, 29, 0, 0, 1};
  EXPECT_EQ(failure(Variant(invalid), VT_BSTR), E_INVALIDARG);
}

TEST(ConversionTest, BinaryNumbersBecomeTheDecimalsTheyStandFor) {
  EXPECT_EQ(text(changed(Variant(0.1), VT_DECIMAL)), u"0.1");
  EXPECT_EQ(text(changed(Variant(0.1 * 3), VT_DECIMAL)), u"0.3");
  EXPECT_EQ(text(changed(changed(Variant(0.1), VT_R4), VT_DECIMAL)), u"0.1");
  EXPECT_EQ(changed(Variant(u"900000000000.1234"), VT_R8).dblVal, 900000000000.1234);
  EXPECT_EQ(text(changed(Variant(900000000000.1234), VT_CY)), u"900000000000.1234");
}

TEST(ConversionTest, NumbersAreWrittenShortAndReadBack) {
  constexpr std::pair<double, std::u16string_view> cases[] = {
      {0.1, u"0.1"},      {100000, u"100000"},   {-1234567.25, u"-1234567.25"}, {0.1 + 0.2, u"0.30000000000000004"},
      {1e15, u"1e+15"},   {0.00001, u"0.00001"}, {5e-324, u"5e-324"},           {-0.0, u"-0"},
      {1e300, u"1e+300"},
  };
  for (const auto& [number, expected] : cases) {
    EXPECT_EQ(text(Variant(number)), expected);
    EXPECT_EQ(changed(Variant(expected), VT_R8).dblVal, number);
  }
  EXPECT_EQ(text(changed(Variant(0.1), VT_R4)), u"0.1");
}

TEST(ConversionTest, RefusesTextsThatAreNoNumbers) {
  for (const char16_t* wrong : {u"", u" ", u"abc", u"12a", u"1e", u"1e+", u"1e+-2", u"+-1", u"--1", u".", u"1.2.3",
                                u"1,5", u"1 2", u"inf", u"nan", u"0x10", u"\u0661"})
    for (const VARTYPE type : {VT_I4, VT_R8, VT_CY, VT_DECIMAL, VT_BOOL})
      EXPECT_EQ(failure(Variant(wrong), type), DISP_E_TYPEMISMATCH) << toUtf8(wrong) << " to " << type;
}

TEST(ConversionTest, Booleans) {
  const Variant yes(true);
  EXPECT_EQ(text(yes), u"True");
  EXPECT_EQ(text(Variant(false)), u"False");
  EXPECT_EQ(changed(yes, VT_I4).lVal, -1);
  EXPECT_EQ(changed(yes, VT_UI1).bVal, 255);
  EXPECT_EQ(text(changed(yes, VT_CY)), u"-1");
  constexpr std::pair<std::u16string_view, VARIANT_BOOL> cases[] = {
      {u"TRUE", VARIANT_TRUE}, {u" false ", VARIANT_FALSE}, {u"0.0", VARIANT_FALSE}, {u"-0.5", VARIANT_TRUE}};
  for (const auto& [source, expected] : cases) EXPECT_EQ(changed(Variant(source), VT_BOOL).boolVal, expected);
}

TEST(ConversionTest, Dates) {
  constexpr std::pair<double, std::u16string_view> written[] = {
      {0, u"00:00:00"},       {0.25, u"06:00:00"},      {2.75, u"1900-01-01 18:00:00"}, {-1.25, u"1899-12-29 06:00:00"},
      {36526, u"2000-01-01"}, {-657434, u"0100-01-01"},
  };
  for (const auto& [date, expected] : written) {
    EXPECT_EQ(text(Variant::fromDate(date)), expected);
    EXPECT_EQ(changed(Variant(expected), VT_DATE).date, date);
  }
  constexpr std::pair<std::u16string_view, double> read[] = {
      {u"2000/1/1", 36526},
      {u"2000-01-01T12:00", 36526.5},
      {u" 2000-01-01 00:00:00.864 ", 36526.00001},
      {u"1899-12-29 23:59:59.5", -1 - 86399.5 / 86400},
      {u"6:00", 0.25},
  };
  for (const auto& [source, expected] : read)
    EXPECT_DOUBLE_EQ(changed(Variant(source), VT_DATE).date, expected) << toUtf8(source);
  for (const char16_t* wrong :
       {u"", u"5", u"2001-02-29", u"2000-13-01", u"2000-01/01", u"01/02/2000", u"0099-12-31", u"2000-01-01x",
        u"2000-01-01T", u"24:00:00", u"12:60", u"12:00:00.", u"12:00:00.5e1", u"12:00:00 x", u"-1"})
    EXPECT_EQ(failure(Variant(wrong), VT_DATE), DISP_E_TYPEMISMATCH) << toUtf8(wrong);
  EXPECT_EQ(failure(Variant(2958466), VT_DATE), DISP_E_OVERFLOW);
}

TEST(ConversionTest, WorksInPlaceAndThroughReferences) {
  Variant value(u"12");
  EXPECT_EQ(VariantChangeType(&value, &value, 0, VT_I4), S_OK);
  EXPECT_EQ(value.vt, VT_I4);
  EXPECT_EQ(value.lVal, 12);
  value = Variant(300);
  EXPECT_EQ(VariantChangeType(&value, &value, 0, VT_UI1), DISP_E_OVERFLOW);
  EXPECT_EQ(value.lVal, 300);

  std::int16_t number = 7;
  VARIANT reference{};
  reference.vt = VT_BYREF | VT_I2;
  reference.byref = &number;
  EXPECT_EQ(text(reference), u"7");
}

}  // namespace
}  // namespace tv
