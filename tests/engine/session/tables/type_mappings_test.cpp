/*
 * Checks that a list of type mappings, built from a driver's array of pointers, is searched by
 * native name or position.
 */
#include "engine/session/session_fixture.h"
#include "session/tables/cqe_type_mapping_item.h"

namespace tv {
namespace {

using TypeMappings = SessionTest;

TEST_F(TypeMappings, AreFoundByNativeName) {
  const std::u16string names[] = {u"NUMBER", u"Number"};
  DbServerFunctionArgument number{.name = const_cast<char16_t*>(names[0].data()), .valueType = QENumberValue};
  DbServerFunctionArgument other{.name = const_cast<char16_t*>(names[1].data()), .valueType = QEInt32sValue};
  DbServerFunctionArgument nameless;
  // The null entry is skipped, so four pointers give three items; the nameless one stays, at
  // position 2, with an unknown type.
  DbServerFunctionArgument* items[] = {&number, nullptr, &other, &nameless};
  const auto list = make<CQETypeMappingItems>(session->sessionLink(), DbTypeMappingList{.count = 4, .items = items});

  ComPtr<IQETypeMappingItem> item;
  EXPECT_EQ(ask(list.get(), &IQETypeMappingItems::get_Count), 3);
  // Fits both names, as case and outer spaces don't count; the first one wins.
  ASSERT_EQ(list->get_Item(Variant(u" number "), item.put()), S_OK);
  EXPECT_EQ(ask(item.get(), &IQETypeMappingItem::get_MappedType), QENumberValue);
  ASSERT_EQ(list->get_Item(Variant(2), item.put()), S_OK);
  EXPECT_EQ(ask(item.get(), &IQETypeMappingItem::get_MappedType), QEUnknownValue);
}

}  // namespace
}  // namespace tv
