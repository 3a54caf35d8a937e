/*
 * Builds a tree of qualifier levels, either from nested lists of names or from the qualifiers that
 * tables carry.
 */
#include "catalogue/catalogue_level.h"

namespace tv {

void CatalogueLevel::addQualifier(const DbNameList& qualifier) {
  const auto [level, isNew] = levels.try_emplace(std::u16string(textOf(qualifier.name)));
  if (isNew) level->second.description = textOf(qualifier.description);
  // Children are added to a level that was there already, too, so lists that share a name are
  // merged.
  for (std::uint32_t i = 0; i < qualifier.childCount; ++i)
    if (const DbNameList* const child = qualifier.children[i]) level->second.addQualifier(*child);
}

void CatalogueLevel::fileTable(Owned<DbTableInfo> table) {
  CatalogueLevel* place = this;
  for (std::uint32_t i = 0; i < table->qualifierCount; ++i) {
    const auto [level, isNew] = place->levels.try_emplace(std::u16string(textOf(table->qualifiers[i])));
    place = &level->second;
    if (isNew && table->qualifierDescriptions) place->description = textOf(table->qualifierDescriptions[i]);
  }
  // A table without qualifiers stays at this level.
  place->tables.push_back(std::move(table));
}

}  // namespace tv
