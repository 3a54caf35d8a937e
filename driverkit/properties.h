#pragma once

#include <optional>

#include "driverkit/records.h"

// Property collections keep their order and may hold a name more than once. Names are compared
// without regard to case, first with the names and then with the localized ones.
namespace tv {

bool isValueEmpty(const DbProperty& property);
// Adds a copy; null is ignored.
void addChild(DbProperty& property, const DbProperty* child);

inline constexpr std::uint32_t noIndex = 0xFFFFFFFF;

// Adds a copy, in which an empty value has lost its type. False for null.
bool add(DbPropertyCollection& collection, const DbProperty* property);
void addAll(DbPropertyCollection& collection, const DbPropertyCollection& source);
std::uint32_t indexOfName(const DbPropertyCollection& collection, std::u16string_view name);
// Looks for the alternative name when there is none of the first.
std::uint32_t find(const DbPropertyCollection& collection, std::u16string_view name,
                   std::u16string_view alternative = {});
std::optional<Owned<DbProperty>> detach(DbPropertyCollection& collection, std::u16string_view name,
                                        std::u16string_view alternative = {});
void remove(DbPropertyCollection& collection, std::u16string_view name, std::u16string_view alternative = {});

}  // namespace tv
