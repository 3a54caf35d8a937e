/*
 * Checks the conversion between VARIANTs and the values that drivers exchange, in both directions.
 * VariantToDbValue fills an owned record that names its kind and type, and DbValueBufferToVariant
 * reads it back. DbBufferToVariant instead takes the bare bytes of a row, so the caller has to
 * supply the type.
 */
#include "core/value_conversion.h"

#include <gtest/gtest.h>
#include <tvplatform/object.h>

#include <array>

#include "core/variants.h"
#include "driverkit/dates.h"

namespace tv {
namespace {

Variant ofType(VARTYPE type, std::int64_t content) {
  Variant value;
  value.vt = type;
  // The members of a VARIANT share their memory, so on a little-endian machine the low bytes of
  // the content fill the narrower ones: 0xFB reads as -5 in a VT_I1.
  value.llVal = content;
  return value;
}

TEST(ValueConversion, ValuesSurviveTheWayToADriverAndBack) {
  struct Case {
    Variant value;
    QEValueTypeEnum type;
  };
  const Case cases[] = {
      {ofType(VT_I1, 0xFB), QEInt8sValue},
      {ofType(VT_UI1, 200), QEInt8uValue},
      {ofType(VT_I2, 30000), QEInt16sValue},
      {ofType(VT_UI2, 60000), QEInt16uValue},
      {Variant(-70000), QEInt32sValue},
      {Variant(std::uint32_t{4'000'000'000}), QEInt32uValue},
      {Variant(0.1), QENumberValue},
      {ofType(VT_CY, 12345), QECurrencyValue},
      {Variant(true), QEBooleanValue},
      {Variant::fromDate(37716.25), QEDatetimeValue},
      {Variant(u"text"), QEStringValue},
      {Variant(u""), QEStringValue},
      {Variant(DECIMAL{.wReserved = 0, .scale = 2, .sign = 0x80, .Hi32 = 1, .Lo64 = 5}), QEDecimalValue},
  };
  for (const auto& [source, type] : cases) {
    SCOPED_TRACE(source.vt);
    Owned<DbValue> value;
    ASSERT_EQ(VariantToDbValue(source, value), DbErr_NoError);
    EXPECT_EQ(value->valueKind, DbValueKind_Single);
    EXPECT_EQ(value->valueType, type);
    Variant result;
    ASSERT_EQ(DbValueBufferToVariant(*value, result), DbErr_NoError);
    // The type is compared apart from the content, since equal numbers could still have come back
    // in another width.
    EXPECT_EQ(result.vt, source.vt);
    EXPECT_EQ(CompareVariants(result, source, type, true), VARCMP_EQ);
  }
}

TEST(ValueConversion, EmptyValuesStayEmpty) {
  for (const Variant& source : {Variant(), ofType(VT_NULL, 0), ofType(VT_BSTR, 0)}) {
    // The old text must be cleared, not left beside the new kind; the 5 in the result below serves
    // the same purpose. A null BSTR counts as empty here, whereas the empty text in the test above
    // stays a string.
    Owned<DbValue> value = makeTextValue(u"old");
    EXPECT_EQ(VariantToDbValue(source, value), DbErr_NoError);
    EXPECT_EQ(value->valueKind, DbValueKind_None);
    EXPECT_EQ(value->valueType, QEUnknownValue);
    Variant result(5);
    EXPECT_EQ(DbValueBufferToVariant(*value, result), DbErr_NoError);
    EXPECT_EQ(result.vt, VT_EMPTY);
  }
}

TEST(ValueConversion, DriversGetNoTypeThatTheyDoNotKnow) {
  std::int32_t number = 1;
  VARIANT byReference{};
  byReference.vt = VT_BYREF | VT_I4;
  byReference.byref = &number;
  for (const Variant& source : {ofType(VT_I8, 5), ofType(VT_UI8, 5), Variant(byReference),
                                BytesToVariant(std::initializer_list<std::uint8_t>{1})}) {
    Owned<DbValue> value;
    // The call fails even for small numbers: 5 would fit into 32 bits, but the type VT_I8 decides,
    // not the content.
    EXPECT_EQ(VariantToDbValue(source, value), DbErr_UnsupportedType) << source.vt;
    EXPECT_EQ(value->valueKind, DbValueKind_None);
  }
}

TEST(ValueConversion, ObjectsAreCounted) {
  struct Object final : ComObject<IUnknown> {
    std::uint32_t count() { return references_; }
  };
  const auto object = make<Object>();
  {
    Owned<DbValue> value;
    ASSERT_EQ(VariantToDbValue(Variant(object.get()), value), DbErr_NoError);
    EXPECT_EQ(value->valueType, QEInterfacePtrValue);
    // One reference belongs to the pointer of this test and one to the value. The temporary
    // Variant has already given up its own, and the value does so at the end of the block.
    EXPECT_EQ(object->count(), 2);
  }
  EXPECT_EQ(object->count(), 1);
}

TEST(ValueConversion, WideIntegersBecomeDecimals) {
  constexpr std::int64_t lowest = INT64_MIN;
  Variant value;
  ASSERT_EQ(DbBufferToVariant(&lowest, QEInt64sValue, value), DbErr_NoError);
  EXPECT_EQ(value.vt, VT_DECIMAL);
  EXPECT_EQ(getDecimal(value).sign, 0x80);
  // The magnitude of the lowest number is 2^63, which a signed 64-bit integer can't hold, so plain
  // negation would overflow. Read as unsigned, the same bits are 2^63 without a sign.
  EXPECT_EQ(getDecimal(value).Lo64, std::uint64_t{1} << 63);
  ASSERT_EQ(DbBufferToVariant(&lowest, QEInt64uValue, value), DbErr_NoError);
  EXPECT_EQ(getDecimal(value).sign, 0);
}

TEST(ValueConversion, OnlyOneIsTrue) {
  Variant value;
  // 0xFFFF is how a VARIANT itself stores true, yet in a driver's buffer only 1 means true.
  for (const std::uint16_t flag : {0, 1, 2, 0xFFFF}) {
    ASSERT_EQ(DbBufferToVariant(&flag, QEBooleanValue, value), DbErr_NoError);
    EXPECT_EQ(value.boolVal, flag == 1 ? VARIANT_TRUE : VARIANT_FALSE);
  }
}

TEST(ValueConversion, RowsHoldDatesAndTimesWithoutTheRecord) {
  // The date comes first and the seconds of the day follow: 43200 of 86400 are half a day, so the
  // full value is 37716.5.
  const std::array<std::int32_t, 2> buffer{MakeDbDate(2003, 4, 5), 43200};
  Variant value;
  ASSERT_EQ(DbBufferToVariant(buffer.data(), QEDateValue, value), DbErr_NoError);
  EXPECT_EQ(value.date, 37716);
  ASSERT_EQ(DbBufferToVariant(buffer.data(), QEDatetimeValue, value), DbErr_NoError);
  EXPECT_EQ(value.date, 37716.5);
  ASSERT_EQ(DbBufferToVariant(&buffer[1], QETimeValue, value), DbErr_NoError);
  // A time without a date gets the day -656600. In an automation date the fraction counts forward
  // even when the day is negative, so .5 is noon.
  EXPECT_EQ(value.date, -656600.5);

  EXPECT_EQ(DbBufferToVariant(nullptr, QEDateValue, value), DbErr_NoError);
  // A null buffer is no error and leaves the variant as it was.
  EXPECT_EQ(value.date, -656600.5);
  EXPECT_EQ(DbBufferToVariant(buffer.data(), QEInterfacePtrValue, value), DbErr_Unexpected);
}

TEST(ValueConversion, BlobsComeFromRowsAndFromValues) {
  HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 2);
  // A movable block has a handle, not an address, so it must be locked before bytes are written.
  std::memcpy(GlobalLock(block), "\x01\x02", 2);
  GlobalUnlock(block);
  const std::vector<std::uint8_t> bytes{1, 2};

  Variant value;
  EXPECT_EQ(DbBufferToVariant(block, QEBlobValue, value), DbErr_NoError);
  EXPECT_EQ(VariantToBytes(value), bytes);
  // The row conversion above takes the handle itself, while makeValue gets the address of the
  // variable that holds it.
  EXPECT_EQ(DbValueBufferToVariant(*makeValue(QEBlobValue, &block), value), DbErr_NoError);
  EXPECT_EQ(VariantToBytes(value), bytes);

  GlobalFree(block);
  EXPECT_EQ(DbBufferToVariant(block, QEBlobValue, value), DbErr_Unexpected);
  EXPECT_EQ(value.vt, VT_EMPTY);
}

}  // namespace
}  // namespace tv
