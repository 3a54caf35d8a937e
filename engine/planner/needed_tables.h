#pragma once

#include "planner/table_joins.h"

namespace tv {

// The wanted tables of a tree with those that connect them, and with the ones that enforced joins add.
TableSet neededTables(const TableGraph& graph, const TableJoin& tree, const TableSet& wanted);

}  // namespace tv
