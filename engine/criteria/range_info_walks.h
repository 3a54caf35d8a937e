#pragma once

#include <tvqe/criteria.h>

#include <vector>

#include "core/errors.h"
#include "core/tree_levels.h"

namespace tv {

// Hosts can hang a node below itself. Every walk through criteria, joins or links counts its levels with
// this, so that it ends with an error.
inline int nextTreeLevel(int level) {
  if (level >= mostTreeLevels) throw QEException(E_UNEXPECTED);
  return level + 1;
}

// An append to a new node leaves a node without a condition behind, which asks nothing of a row.
bool StatesNothing(IQERangeInfoNode* node);

// The nodes that an And or an Or node joins, whoever implements it. None is left out: with one condition less
// a query would give other rows. Throws QEException.
std::vector<ComPtr<IQERangeInfoNode>> childNodesOf(IQERangeInfoNode* node);
// All but those that state nothing: what everyone reads who wants to know the rows.
std::vector<ComPtr<IQERangeInfoNode>> statedNodesOf(IQERangeInfoNode* node);

// The conditions of criteria, without the nodes that join them. Null criteria have none. Throws QEException.
std::vector<ComPtr<IQERangeInfoNode>> conditionsOf(IQERangeInfoNode* criteria);

// What a source must be able to do to test the criteria.
struct RangeInfoFeatures {
  bool hasOrNode = false;
  bool hasNullTest = false;
};
// Null criteria need nothing. Throws QEException.
RangeInfoFeatures FindRangeInfoFeatures(IQERangeInfoNode* criteria);

}  // namespace tv
