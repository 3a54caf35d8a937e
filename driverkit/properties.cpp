#include "driverkit/properties.h"

#include <tvplatform/text.h>

#include <algorithm>
#include <bit>

namespace tv {

bool isValueEmpty(const DbProperty& property) {
  return !property.value || property.value->valueKind == DbValueKind_None || !property.value->data;
}

void addChild(DbProperty& property, const DbProperty* child) {
  if (!child) return;
  if (!property.children) property.children = Owned<DbPropertyCollection>().release();
  add(*property.children, child);
}

bool add(DbPropertyCollection& collection, const DbProperty* property) {
  if (!property) return false;
  Owned<DbProperty> copy(property);
  if (isValueEmpty(*copy)) freeRecord(*copy->value);

  // Arrays are as long as the next power of two.
  if (collection.count == 0 || std::has_single_bit(collection.count)) {
    DbProperty** items = newList<DbProperty>(std::size_t{collection.count} + 1);
    std::copy_n(collection.items, collection.count, items);
    delete[] std::exchange(collection.items, items);
  }
  collection.items[collection.count] = copy.release();
  ++collection.count;
  return true;
}

void addAll(DbPropertyCollection& collection, const DbPropertyCollection& source) {
  const std::uint32_t count = source.count;
  for (std::uint32_t i = 0; i < count; ++i) add(collection, source.items[i]);
}

std::uint32_t indexOfName(const DbPropertyCollection& collection, std::u16string_view name) {
  if (name.empty()) return noIndex;
  for (const auto field : {&DbProperty::name, &DbProperty::localizedName}) {
    for (std::uint32_t i = 0; i < collection.count; ++i) {
      const DbProperty* property = collection.items[i];
      if (property && property->*field && equalNoCase(property->*field, name)) return i;
    }
  }
  return noIndex;
}

std::uint32_t find(const DbPropertyCollection& collection, std::u16string_view name, std::u16string_view alternative) {
  const std::uint32_t index = indexOfName(collection, name);
  return index == noIndex ? indexOfName(collection, alternative) : index;
}

std::optional<Owned<DbProperty>> detach(DbPropertyCollection& collection, std::u16string_view name,
                                        std::u16string_view alternative) {
  const std::uint32_t index = find(collection, name, alternative);
  if (index == noIndex) return std::nullopt;
  DbProperty** item = collection.items + index;
  Owned<DbProperty> property = Owned<DbProperty>::take(*item);
  std::copy(item + 1, collection.items + collection.count, item);
  --collection.count;
  return property;
}

void remove(DbPropertyCollection& collection, std::u16string_view name, std::u16string_view alternative) {
  detach(collection, name, alternative);
}

}  // namespace tv
