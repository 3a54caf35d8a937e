#include "criteria/source_abilities.h"

#include "core/connection_properties.h"
#include "criteria/range_info_walks.h"

namespace tv {

bool SourceAbilities::canTest(IQERangeInfoNode* criteria) const {
  if (!criteria) return true;
  if (!selection) return false;
  const RangeInfoFeatures needed = FindRangeInfoFeatures(criteria);
  return (!needed.hasOrNode || orSelections) && (!needed.hasNullTest || nullTests);
}

SourceAbilities abilitiesOf(IQEConnection* connection) {
  const auto can = [&](std::uint32_t nameId) { return connection && ReadBoolConnectionPropertyById(connection, nameId); };
  return {.selection = can(capability::canPushDownSelection),
          .orSelections = can(capability::canPushDownOrSelections),
          .nullTests = can(capability::canPushDownSelectIsNull),
          .grouping = can(capability::canPushDownGrouping),
          .summaries = can(capability::canPushDownAggregation) || can(capability::canPushDownGrouping)};
}

}  // namespace tv
