#pragma once

#include "planner/table_joins.h"

// Which connection's sub-query reads which tables, and how the engine joins their rows.
namespace tv {

struct TableNode {
  std::vector<std::size_t> tables;
  std::unique_ptr<TableJoin> join;         // null for a single table
  std::vector<JoinCondition> parentLinks;  // with tables of the nodes above
  QEJoinTypeEnum parentJoin = QEUnknownJoin;
  bool keepsParentRows = true;  // also those without a match
  std::vector<std::unique_ptr<TableNode>> children;
};

// An outer join that can't be made across connections. The message leaves its name to the caller.
class UnsupportedJoin : public QEException {
 public:
  explicit UnsupportedJoin(std::size_t link);
  std::size_t link() const { return link_; }

 private:
  std::size_t link_;
};

// Null when no table is wanted. Tables that no links connect stand side by side below the first ones. Who
// only asks for tables and joins may ignore what the connections can do.
std::unique_ptr<TableNode> splitTables(const TableGraph& graph, const TableSet& wanted, bool ignoreConnections = false);

}  // namespace tv
