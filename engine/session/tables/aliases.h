#pragma once

#include <string>
#include <string_view>

#include "session/tables/table_source.h"

// Which names queries may give to tables, where the driver doesn't decide. An installation may list the
// characters that are not allowed.
namespace tv {

bool IsValidAlias(std::u16string_view alias);  // an empty one isn't
// Puts underscores in place of what isn't allowed.
std::u16string MakeValidTableAlias(std::u16string alias);
// Gives the record a valid alias made of the text.
void makeValidAlias(TableSource& source, DbTableInfo& table, const std::u16string& text);

}  // namespace tv
