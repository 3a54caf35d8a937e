#include "session/tables/aliases.h"

#include <algorithm>

#include "driverkit/settings.h"

namespace tv {

namespace {

constexpr std::u16string_view neverAllowed = u"\t\n\r";
constexpr std::u16string_view usuallyNotAllowed = u" !\"#$%&()*+,-./:<>@\\^`{|}~";
constexpr std::size_t settingCapacity = 200;

std::u16string invalidCharacters() {
  std::u16string characters =
      ReadDatabaseRegistryValue(settingsKey, u"Database", u"InvalidAliasCharList", settingCapacity);
  if (characters.empty()) characters = usuallyNotAllowed;
  return characters.append(neverAllowed);
}

}  // namespace

bool IsValidAlias(std::u16string_view alias) {
  return !alias.empty() && alias.find_first_of(invalidCharacters()) == std::u16string_view::npos;
}

std::u16string MakeValidTableAlias(std::u16string alias) {
  const std::u16string invalid = invalidCharacters();
  std::ranges::replace_if(
      alias, [&](char16_t character) { return invalid.find(character) != invalid.npos; }, u'_');
  return alias;
}

void makeValidAlias(TableSource& source, DbTableInfo& table, const std::u16string& text) {
  if (text.empty()) return;
  setText(table.alias, text);
  const auto wanted = source.checkAlias(table);
  if (wanted != text) setText(table.alias, wanted ? *wanted : MakeValidTableAlias(text));
}

}  // namespace tv
