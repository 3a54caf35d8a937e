/*
 * Tests how FieldBuffer puts values into a client's bound memory. Small makers build the values
 * and the field, and write binds a block of an exact size, stores one value and gives back the raw
 * bytes. Its result tells three outcomes apart: the bytes, "declined" when no buffer could be made
 * for the binding, and nothing when the buffer refused the value by throwing. The last test asks
 * FieldBuffer::of directly, without storing anything.
 */
#include "driverkit/field_buffer.h"

#include <gtest/gtest.h>
#include <tvplatform/values.h>

#include <array>
#include <cstring>
#include <limits>
#include <vector>

#include "driverkit/dates.h"
#include "driverkit/driver.h"
#include "driverkit/variant_dates.h"

namespace tv {
namespace {

template <class T>
std::string bytesOf(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// The value is magnitude divided by 10 to the power of scale, so 15 with scale 1 is 1.5. The top
// bit of sign makes it negative.
DECIMAL decimal(std::uint64_t magnitude, bool isNegative = false, std::uint8_t scale = 0) {
  DECIMAL value{};
  value.scale = scale;
  value.sign = isNegative ? 0x80 : 0;
  value.Lo64 = magnitude;
  return value;
}

template <class T>
Variant scalar(VARTYPE type, T number) {
  Variant value;
  // Members of the union start at the same address, so the bytes written here are read back
  // through the member that belongs to the type.
  std::memcpy(&value.llVal, &number, sizeof number);
  value.vt = type;
  return value;
}

Variant date(std::int32_t date, std::int32_t time, std::uint32_t nanoseconds = 0) {
  return Variant::fromDate(DbDateToVariantDate({date, time, nanoseconds}));
}

Owned<DbFieldInfo> field(std::uint32_t type, std::uint32_t size = 0) {
  Owned<DbFieldInfo> field;
  // The name that write looks for in the error message.
  setText(field->name, u"Amount");
  field->valueType = type;
  field->fieldSize = size;
  return field;
}

// The buffer's bytes, on a heap block of their size for sanitizers to watch; none when the value was refused.
std::optional<std::string> write(const Variant& value, std::uint32_t type, std::size_t size) {
  const auto memory = std::make_unique<char[]>(size);
  DbBindInfo binding;
  binding.clientBuffer = memory.get();
  binding.clientBufferSize = static_cast<std::uint32_t>(size);
  auto buffer = FieldBuffer::of(binding, *field(type));
  if (!buffer) return "declined";
  try {
    EXPECT_TRUE(buffer->write(value, type));
  } catch (const DriverError& error) {
    EXPECT_NE(error.texts()[0].find(u"Amount"), std::u16string::npos);
    // The block starts out zeroed, so this shows that a refused value left none of its bytes
    // behind.
    EXPECT_EQ(std::string(memory.get(), size), std::string(size, '\0'));
    return std::nullopt;
  }
  return std::string(memory.get(), size);
}

TEST(FieldBuffer, HoldsValuesAsTheyAre) {
  const std::int32_t day = MakeDbDate(2026, 12, 31);
  const std::int32_t oldDay = MakeDbDate(1700, 2, 28);
  // Number and currency fields hold hundredths: 12.5 is stored as 1250.0, and a VT_CY of 123456,
  // which is 12.3456, as 1234.56. The value -1e306 still fits after this scaling.
  const struct {
    std::uint32_t type;
    Variant value;
    std::string expected;
  } cases[] = {
      {QEInt8sValue, scalar(VT_I1, std::int8_t{-128}), bytesOf(std::int8_t{-128})},
      {QEInt8uValue, scalar(VT_UI1, std::uint8_t{255}), bytesOf(std::uint8_t{255})},
      {QEInt16sValue, scalar(VT_I2, std::int16_t{-2}), bytesOf(std::int16_t{-2})},
      {QEInt16uValue, scalar(VT_UI2, std::uint16_t{65535}), bytesOf(std::uint16_t{65535})},
      {QEInt32sValue, Variant(INT32_MIN), bytesOf(INT32_MIN)},
      {QEInt32uValue, scalar(VT_UI4, UINT32_MAX), bytesOf(UINT32_MAX)},
      {QEInt64sValue, Variant(decimal(std::uint64_t{1} << 63, true)), bytesOf(INT64_MIN)},
      {QEInt64sValue, Variant(decimal(INT64_MAX)), bytesOf(INT64_MAX)},
      {QEInt64uValue, Variant(decimal(UINT64_MAX)), bytesOf(UINT64_MAX)},
      {QENumberValue, Variant(12.5), bytesOf(1250.0)},
      {QENumberValue, Variant(-1e306), bytesOf(-1e308)},
      {QECurrencyValue, scalar(VT_CY, std::int64_t{123456}), bytesOf(1234.56)},
      {QEDecimalValue, Variant(decimal(15, true, 1)), bytesOf(decimal(15, true, 1))},
      {QEBooleanValue, Variant(true), bytesOf(std::uint16_t{1})},
      {QEBooleanValue, Variant(false), bytesOf(std::uint16_t{0})},
      {QEDateValue, date(day, noDbTime), bytesOf(day)},
      {QEDateValue, date(oldDay, noDbTime), bytesOf(oldDay)},
      {QEDateValue, date(noDbDate, noDbTime), bytesOf(noDbDate)},
      {QETimeValue, date(noDbDate, 86399), bytesOf(86399)},
      {QEDatetimeValue, date(day, 86399), bytesOf(std::array{day, 86399})},
      {QEDatetimeValue, date(oldDay, 1), bytesOf(std::array{oldDay, 1})},
      {QEDatetimeValue, date(day, 1, 500'000'000), bytesOf(std::array{day, 1})},  // in whole seconds
      {QEStringValue, Variant(u"K\u00e4se"), bytesOf(std::array{u'K', u'\u00e4', u's', u'e', u'\0'})},
      {QEStringValue, Variant(u""), bytesOf(u'\0')},
  };
  for (const auto& [type, value, expected] : cases) {
    EXPECT_EQ(write(value, type, expected.size()), expected) << "type " << type;
    const bool isText = type == QEStringValue;  // whose length is known only now
    // A type of fixed size is declined beforehand. "Käse" with its final zero takes 10 bytes, so 9
    // are refused on writing. The empty text needs 2, and a block of 1 is declined.
    const auto tooSmall = write(value, type, expected.size() - 1);
    if (isText && expected.size() > 2) EXPECT_EQ(tooSmall, std::nullopt);
    else EXPECT_EQ(tooSmall, "declined") << "type " << type;
  }
}

TEST(FieldBuffer, RefusesWhatItCantHold) {
  const std::int32_t day = MakeDbDate(2026, 12, 31);
  // Among these are 2^40 for 32 bits, 1.5 for an integer, -1 for a type without sign, a time of
  // day in a pure date field and a text with a zero inside, which would end it early.
  const struct {
    std::uint32_t type;
    Variant value;
  } cases[] = {
      {QEInt32sValue, Variant(u"7")},
      {QEInt32sValue, Variant(decimal(1ull << 40))},
      {QEInt64sValue, Variant(decimal(INT64_MAX + 1ull))},
      {QEInt64sValue, Variant(decimal(15, false, 1))},
      {QEInt64uValue, Variant(decimal(1, true))},
      {QENumberValue, Variant(std::numeric_limits<double>::lowest())},
      {QENumberValue, Variant(decimal(1))},
      {QECurrencyValue, scalar(VT_CY, INT64_MAX - 1)},
      {QEDecimalValue, Variant(1e300)},
      {QEDateValue, date(day, 1)},
      {QETimeValue, date(day, 1)},
      {QEDatetimeValue, Variant::fromDate(std::numeric_limits<double>::infinity())},
      {QEStringValue, Variant(Bstr(std::u16string_view(u"a\0b", 3)))},
      {QEStringValue, Variant(7)},
  };
  // These types need fewer than 32 bytes, so the refusal is due to the value, not to lack of room.
  for (const auto& [type, value] : cases) EXPECT_EQ(write(value, type, 32), std::nullopt) << "type " << type;
}

TEST(FieldBuffer, IsDeclinedForFieldsThatItCantServe) {
  // Room for 10 characters and the final zero.
  std::array<char16_t, 11> memory{};
  const auto takes = [&](const Owned<DbFieldInfo>& field, std::uint32_t wantedType = QEUnknownValue) {
    DbBindInfo binding;
    binding.clientBuffer = memory.data();
    binding.clientBufferSize = sizeof memory;
    binding.clientBufferType = wantedType;
    return FieldBuffer::of(binding, *field).has_value();
  };
  EXPECT_TRUE(takes(field(QEStringValue, 10)));
  EXPECT_TRUE(takes(field(QEStringValue, 10), QEStringValue));
  EXPECT_FALSE(takes(field(QEStringValue, 11)));
  // In 32 bits, this length plus one for the final zero would wrap round to 0 and seem to fit.
  EXPECT_FALSE(takes(field(QEStringValue, UINT32_MAX)));
  // A wanted type other than the field's own is declined, not converted to.
  EXPECT_FALSE(takes(field(QEInt32sValue), QENumberValue));
  for (const std::uint32_t type : {QEMemoValue, QEBlobValue, QEPointerValue, QEInterfacePtrValue, QEUnknownValue})
    EXPECT_FALSE(takes(field(type))) << "type " << type;
}

}  // namespace
}  // namespace tv
