/*
 * Builds the driver's form of the criteria before it swaps out and destroys the old one, so a
 * failed build leaves the definition intact.
 */
#include "rowset/driver/prepared_query.h"

#include "criteria/driver_range_info.h"

namespace tv {

void PreparedQuery::select(IQERangeInfoNode* selected, const SessionRef& session) {
  DbRangeInfoNode* const selection =
      selected ? BuildDriverRangeInfo(selected, session, tables, parameterValues.get()).release() : nullptr;
  Owned<DbRangeInfoNode>::destroy(std::exchange(definition->recordSelection, selection));
}

}  // namespace tv
