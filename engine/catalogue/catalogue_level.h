#pragma once

#include <map>
#include <string>
#include <vector>

#include "driverkit/records.h"

namespace tv {

// What a connection offers below one of its qualifiers: further qualifiers by name, and tables.
struct CatalogueLevel {
  std::u16string description{};
  std::map<std::u16string, CatalogueLevel> levels{};
  std::vector<Owned<DbTableInfo>> tables{};

  void addQualifier(const DbNameList& qualifier);
  // Below the levels that the table's own qualifiers name. The first one to name a level describes it.
  void fileTable(Owned<DbTableInfo> table);
};

}  // namespace tv
