/*
 * Tests property collections: finding by name, adding, removing, detaching and copying. The
 * collection stores a copy of what is added, so the helpers can hand it temporaries and the tests
 * look at its items afterwards.
 */
#include "driverkit/properties.h"

#include <gtest/gtest.h>

#include "driverkit/values.h"

namespace tv {
namespace {

// An empty name leaves the pointer as it was in the fresh record instead of storing an empty text.
Owned<DbProperty> property(std::u16string_view name, std::u16string_view localizedName = {}) {
  Owned<DbProperty> property;
  if (!name.empty()) property->name = newText(name);
  if (!localizedName.empty()) property->localizedName = newText(localizedName);
  return property;
}

Owned<DbPropertyCollection> collection(std::initializer_list<std::u16string_view> names) {
  Owned<DbPropertyCollection> collection;
  for (auto name : names) add(*collection, property(name).get());
  return collection;
}

TEST(Properties, FoundByNameBeforeLocalizedName) {
  Owned<DbPropertyCollection> properties;
  add(*properties, property({}, u"Serveur").get());
  add(*properties, property(u"port", u"server").get());
  add(*properties, property(u"Server").get());
  add(*properties, property(u"server").get());
  EXPECT_EQ(properties->count, 4u);
  // Index 1 matches by localized name but 2 by name, which counts first; of the equal names at 2
  // and 3 the first wins.
  EXPECT_EQ(indexOfName(*properties, u"SERVER"), 2u);
  EXPECT_EQ(indexOfName(*properties, u"serveur"), 0u);
  EXPECT_EQ(indexOfName(*properties, u""), noIndex);
  // The second name is tried when the first finds nothing.
  EXPECT_EQ(find(*properties, u"host", u"PORT"), 1u);
  EXPECT_EQ(find(*properties, u"Database DLL", u"DATABASE DLL"), noIndex);
}

TEST(Properties, AddingKeepsTheOrderOfAnyCollection) {
  auto properties = collection({u"a", u"b", u"c"});
  properties = Owned(properties);  // a copy's array has another length than a grown one
  // Adding a collection to itself gives abcabc, so the items must not be read through an array
  // that growing has already freed.
  addAll(*properties, *properties);
  // Takes away the first b only, which leaves acabc.
  remove(*properties, u"b");
  for (int i = 0; i < 20; ++i) add(*properties, property(u"x").get());
  EXPECT_FALSE(add(*properties, nullptr));
  std::u16string names;
  for (std::uint32_t i = 0; i < properties->count; ++i) names += properties->items[i]->name;
  EXPECT_EQ(names, u"acabc" + std::u16string(20, u'x'));
}

TEST(Properties, DetachedPropertyLivesOn) {
  auto properties = collection({u"only"});
  const auto detached = detach(*properties, u"missing", u"ONLY");
  ASSERT_TRUE(detached);
  EXPECT_EQ(textOf((*detached)->name), u"only");
  EXPECT_EQ(properties->count, 0u);
  EXPECT_FALSE(detach(*properties, u"only"));
  // Removing a name from an empty collection must do no harm.
  remove(*properties, u"only");
}

TEST(Properties, AddedEmptyValueLosesItsTypeAndACopyKeepsIt) {
  auto source = property(u"name");
  // Both the property and its still empty value get the type; adding keeps the first and drops the
  // second.
  source->valueType = source->value->valueType = QEDateValue;
  Owned<DbPropertyCollection> properties;
  add(*properties, source.get());
  EXPECT_EQ(properties->items[0]->valueType, QEDateValue);
  EXPECT_EQ(properties->items[0]->value->valueType, QEUnknownValue);
  EXPECT_EQ(Owned(source)->value->valueType, QEDateValue);
}

TEST(Properties, ChildrenAreCopiedAlong) {
  auto parent = property(u"parent");
  // A null child is ignored and doesn't even create the collection.
  addChild(*parent, nullptr);
  EXPECT_FALSE(parent->children);
  auto child = property(u"child");
  SetDbValueBuffer(*child->value, QEStringValue, newText(u"value"));
  addChild(*parent, child.get());
  Owned<DbPropertyCollection> properties;
  add(*properties, parent.get());
  const DbProperty& copied = *properties->items[0]->children->items[0];
  EXPECT_FALSE(isValueEmpty(copied));
  EXPECT_EQ(textOf(static_cast<char16_t*>(copied.value->data)), u"value");
}

}  // namespace
}  // namespace tv
