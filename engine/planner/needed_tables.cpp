#include "planner/needed_tables.h"

namespace tv {

namespace {

// Goes down from the join that brings the wanted tables together to those that connect each side.
class Connector {
 public:
  explicit Connector(std::size_t tableCount) : needed_(tableCount), group_(tableCount) {
    for (std::size_t i = 0; i < tableCount; ++i) group_[i] = i;
  }

  void connect(const TableJoin& tree, TableSet wanted) {
    needed_ |= wanted;
    if (areConnected(wanted)) return;
    const TableJoin& join = lowestWith(tree, wanted);
    // Conditions between wanted tables do without the others.
    const auto isDirect = [&](const JoinCondition& condition) {
      return wanted.has(condition.from) && wanted.has(condition.to);
    };
    const bool onlyDirect = std::ranges::any_of(join.conditions, isDirect);
    TableSet ends = wanted;
    for (const JoinCondition& condition : join.conditions) {
      if (onlyDirect && !isDirect(condition)) continue;
      ends.add(condition.from);
      ends.add(condition.to);
      std::ranges::replace(group_, std::size_t{group_[condition.from]}, std::size_t{group_[condition.to]});
    }
    connect(*join.from, ends & join.from->tables);
    connect(*join.to, ends & join.to->tables);
  }

  const TableSet& needed() const { return needed_; }

 private:
  bool areConnected(const TableSet& tables) const {
    const std::vector<std::size_t> list = tables.tables();
    return std::ranges::all_of(list, [&](std::size_t table) { return group_[table] == group_[list.front()]; });
  }

  TableSet needed_;
  std::vector<std::size_t> group_;  // for each table, which of the connected parts it is in
};

// Adds what the enforced joins of a tree want beside the tables that are there.
void enforceJoins(const TableJoin& join, const TableSet& present, TableSet& wanted) {
  if (join.isTable()) return;
  enforceJoins(*join.from, present, wanted);
  enforceJoins(*join.to, present, wanted);
  const auto enforce = [&](QETableJoinEnforcedEnum side, std::size_t JoinCondition::*added,
                           std::size_t JoinCondition::*other) {
    if (join.enforced != side && join.enforced != QETableJoinEnforcedBoth) return;
    if (std::ranges::none_of(join.conditions, [&](const JoinCondition& condition) {
          return present.has(condition.*other) || wanted.has(condition.*other);
        }))
      return;
    for (const JoinCondition& condition : join.conditions) wanted.add(condition.*added);
  };
  enforce(QETableJoinEnforcedFrom, &JoinCondition::from, &JoinCondition::to);
  enforce(QETableJoinEnforcedTo, &JoinCondition::to, &JoinCondition::from);
}

}  // namespace

TableSet neededTables(const TableGraph& graph, const TableJoin& tree, const TableSet& wanted) {
  TableSet enforced = wanted;
  for (;;) {
    Connector connector(graph.tables.size());
    connector.connect(tree, enforced);
    const TableSet before = enforced;
    enforceJoins(tree, connector.needed(), enforced);
    if (enforced == before) return connector.needed();
  }
}

}  // namespace tv
