#include "driver/table_filter.h"

#include <iterator>

#include "core/logging.h"
#include "driverkit/like_pattern.h"

namespace tv {

bool TableMatchesFetchOptions(const DbFetchTableOptions* options, std::uint32_t tableType, const char16_t* tableName,
                              const char16_t* ownerName) {
  if (!tableName) return false;
  if (!options) return true;
  const bool isKnownType = tableType >= 1 && tableType <= std::size(options->includeType);
  TV_ASSERT(isKnownType);
  if (!isKnownType || options->includeType[tableType - 1] == 0) return false;

  const auto matches = [](const char16_t* name, const char16_t* pattern) {
    return !name || !pattern || !*pattern || MatchLikePattern(name, pattern, false, sqlWildcards);
  };
  return matches(tableName, options->tableNamePattern) && matches(ownerName, options->ownerNamePattern);
}

}  // namespace tv
