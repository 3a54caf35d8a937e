#pragma once

#include <tvqe/joins.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "core/errors.h"
#include "planner/table_set.h"

// How the links of a query join its tables. Tables, links and connections go by their numbers.
namespace tv {

struct TableLink {
  std::size_t from;
  std::size_t to;
  QEJoinTypeEnum joinType = QEInnerJoin;
  QELinkOperatorEnum comparison = QEEqualLink;
  QETableJoinEnforcedEnum enforced = QETableJoinEnforcedNotEnforced;
};

// The same comparison with its sides exchanged.
QELinkOperatorEnum mirrored(QELinkOperatorEnum comparison);

// A link as a condition of a join: its from table stands on the join's from side.
struct JoinCondition {
  std::size_t link;
  std::size_t from;
  std::size_t to;
  bool isReversed = false;  // against the link as it was given
};

struct TableGraph {
  struct Table {
    std::size_t connection = 0;
    bool isLinkable = true;  // its connection can join it with others
  };
  struct Connection {
    bool joinsExternally = false;  // also tables that only links to other connections hold together
  };
  std::vector<Table> tables;
  std::vector<TableLink> links;
  std::vector<Connection> connections;

  // As it holds from the condition's from side.
  QELinkOperatorEnum comparisonOf(const JoinCondition& condition) const;
};

// Only the engine makes these joins, whichever of their sides it reads first.
inline bool isOfEngine(QEJoinTypeEnum type) { return type >= QEParallelJoin && type <= QEProductJoin; }

// A table, or a join of two such trees.
struct TableJoin {
  explicit TableJoin(TableSet tables) : tables(std::move(tables)) {}
  TableJoin(std::unique_ptr<TableJoin> from, std::unique_ptr<TableJoin> to)
      : tables(from->tables | to->tables),
        levels(1 + std::max(from->levels, to->levels)),
        from(std::move(from)),
        to(std::move(to)) {}

  TableSet tables;  // all below
  int levels = 0;   // of joins, down to the lowest table
  std::unique_ptr<TableJoin> from;
  std::unique_ptr<TableJoin> to;
  QEJoinTypeEnum joinType = QEUnknownJoin;
  QETableJoinEnforcedEnum enforced = QETableJoinEnforcedNotEnforced;
  std::vector<JoinCondition> conditions;
  // Whether rows without a match reach the result. An outer join may lose them to a join above it.
  bool keepsFromRows = false;
  bool keepsToRows = false;

  bool isTable() const { return !from; }
};

// The lowest part of a tree that has all these tables.
template <class Tree>
Tree& lowestWith(Tree& tree, const TableSet& tables) {
  if (tree.isTable()) return tree;
  if (tree.from->tables.includes(tables)) return lowestWith<Tree>(*tree.from, tables);
  if (tree.to->tables.includes(tables)) return lowestWith<Tree>(*tree.to, tables);
  return tree;
}

// Each link in its order joins two trees to one, or adds a condition to a join. Of the tables without links,
// the wanted ones stand alone.
std::vector<std::unique_ptr<TableJoin>> joinTables(const TableGraph& graph, const TableSet& wanted);
// The same with these tables only; they must be connected by links.
std::unique_ptr<TableJoin> joinOnly(const TableGraph& graph, const TableSet& tables);

}  // namespace tv
