#include "driverkit/values.h"

#include <gtest/gtest.h>
#include <tvplatform/unknown.h>

#include <cstring>

namespace tv {
namespace {

struct Counted : IUnknown {
  HRESULT QueryInterface(const GUID&, void**) override { return E_NOINTERFACE; }
  std::uint32_t AddRef() override { return ++references; }
  std::uint32_t Release() override { return --references; }
  std::uint32_t references = 0;
};

template <class T>
const T& data(const DbValue& value) {
  return *static_cast<const T*>(value.data);
}

TEST(Values, BufferSizes) {
  struct {
    std::uint32_t type;
    std::size_t size;
  } const cases[] = {
      {QEInt8sValue, 1},
      {QEInt8uValue, 1},
      {QEInt16sValue, 2},
      {QEInt16uValue, 2},
      {QEInt32sValue, 4},
      {QEInt32uValue, 4},
      {QENumberValue, 8},
      {QECurrencyValue, 8},
      {QEBooleanValue, 2},
      {QEDateValue, 12},
      {QETimeValue, 12},
      {QEStringValue, 0},
      {12, 0},
      {QEMemoValue, 0},
      {QEBlobValue, 8},
      {QEDatetimeValue, 12},
      {QEDecimalValue, 16},
      {QEInt64sValue, 8},
      {QEInt64uValue, 8},
      {19, 0},
      {QEPointerValue, 8},
      {QEInterfacePtrValue, 8},
      {QEUnknownValue, 0},
  };
  for (const auto& [type, size] : cases) EXPECT_EQ(DbGetValueTypeSize(type), size) << type;
}

TEST(Values, InterfacePointersAreCounted) {
  Counted object;
  IUnknown* pointer = &object;
  {
    const auto value = makeValue(QEInterfacePtrValue, &pointer);
    const auto copy = value;
    EXPECT_EQ(object.references, 2u);
  }
  EXPECT_EQ(object.references, 0u);
  pointer = nullptr;
  EXPECT_EQ(makeValue(QEInterfacePtrValue, &pointer)->valueKind, DbValueKind_Single);
}

TEST(Values, BlobsGetTheirOwnMemory) {
  HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 4);
  std::memcpy(GlobalLock(block), "abc", 4);
  GlobalUnlock(block);
  auto value = makeValue(QEBlobValue, &block);
  GlobalFree(block);

  const auto copy = value;
  HGLOBAL freed = data<HGLOBAL>(*value);
  freeRecord(*value);
  EXPECT_EQ(GlobalFlags(freed), GMEM_INVALID_HANDLE);
  EXPECT_EQ(GlobalSize(data<HGLOBAL>(*copy)), 4u);
  EXPECT_STREQ(static_cast<const char*>(GlobalLock(data<HGLOBAL>(*copy))), "abc");
  GlobalUnlock(data<HGLOBAL>(*copy));

  HGLOBAL empty = GlobalAlloc(GMEM_MOVEABLE, 0);
  EXPECT_FALSE(DbCopyGlobalMemory(empty));
  GlobalFree(empty);
  EXPECT_FALSE(DbCopyGlobalMemory(nullptr));
}

TEST(Values, RangesCopyTheirEndsAndTypeTheOpenOnes) {
  const std::int32_t number = 5;
  const auto start = makeValue(QEInt32sValue, &number);
  const auto value = makeRangeValue(QEInt32sValue, MakeDbRangeValue(QEInt32sValue, start.get(), false, nullptr, true));
  const auto copy = value;
  ASSERT_TRUE(copy->hasRangeValue());
  const auto& range = data<DbRangeValue>(*copy);
  EXPECT_EQ(data<std::int32_t>(*range.startValue), 5);
  EXPECT_EQ(range.startInclusive, 0);
  EXPECT_EQ(range.endInclusive, 1);
  EXPECT_EQ(range.endValue->valueKind, DbValueKind_None);
  EXPECT_EQ(range.endValue->valueType, QEInt32sValue);
}

TEST(Values, ListsCopyTheirItems) {
  std::vector<Owned<DbValue>> items;
  for (auto text : {u"a", u"b", u"c"}) items.push_back(makeTextValue(text));
  const auto copy = Owned(makeListValue(QEStringValue, std::move(items)));
  ASSERT_TRUE(copy->hasMultipleValues());
  ASSERT_EQ(data<DbValueList>(*copy).count, 3u);
  EXPECT_EQ(textOf(static_cast<char16_t*>(data<DbValueList>(*copy).items[2]->data)), u"c");
  EXPECT_EQ(data<DbValueList>(*makeListValue(QEStringValue, {})).count, 0u);
}

TEST(Values, DescriptionsGiveTheirType) {
  Owned<DbFieldInfo> field;
  field->name = newText(u"field");
  field->valueType = QEDateValue;
  Owned<DbParameterInfo> parameter;
  parameter->valueType = QEMemoValue;

  auto value = makeTextValue(u"old");
  SetDbValueField(*value, field.get());
  EXPECT_EQ(value->valueKind, DbValueKind_Field);
  EXPECT_EQ(value->valueType, QEDateValue);
  EXPECT_EQ(textOf(data<DbFieldInfo>(*Owned(value)).name), u"field");
  SetDbValueParameter(*value, parameter.get());
  EXPECT_EQ(value->valueKind, DbValueKind_Parameter);
  EXPECT_EQ(value->valueType, QEMemoValue);
  SetDbValueField(*value, nullptr);
  EXPECT_EQ(value->valueKind, DbValueKind_Field);
  EXPECT_FALSE(value->data);
}

TEST(Values, WhatCannotBeCopiedIsEmpty) {
  DbValue strange{.valueKind = 6, .valueType = QEDateValue, .data = &strange};
  const Owned<DbValue> copy(&strange);
  EXPECT_EQ(copy->valueKind, DbValueKind_None);
  EXPECT_EQ(copy->valueType, QEDateValue);
  EXPECT_FALSE(copy->data);

  DbValue rangeless{.valueKind = DbValueKind_Range};
  EXPECT_TRUE(Owned(&rangeless)->hasRangeValue());
  EXPECT_EQ(makeValue(QEDateValue, nullptr)->valueKind, DbValueKind_None);
}

}  // namespace
}  // namespace tv
