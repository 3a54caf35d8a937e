#pragma once

#include <tvqe/criteria.h>

#include <vector>

#include "core/errors.h"

namespace tv {

// Hosts can hang a node below itself. Every walk through criteria, joins or links counts its levels with
// this, so that it ends with an error.
inline int nextTreeLevel(int level) {
  constexpr int mostLevels = 1000;
  if (level >= mostLevels) throw QEException(E_UNEXPECTED);
  return level + 1;
}

// The nodes that an And or an Or node joins, whoever implements it. None is left out: with one condition less
// a query would give other rows. Throws QEException.
std::vector<ComPtr<IQERangeInfoNode>> childNodesOf(IQERangeInfoNode* node);

// What a source must be able to do to test the criteria.
struct RangeInfoFeatures {
  bool hasOrNode = false;
  bool hasNullTest = false;
};
// Null criteria need nothing. Throws QEException, also for a node that states nothing.
RangeInfoFeatures FindRangeInfoFeatures(IQERangeInfoNode* criteria);

}  // namespace tv
