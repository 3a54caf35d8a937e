#include "planner/table_joins.h"

#include "core/messages.h"

namespace tv {

namespace {

using Tree = std::unique_ptr<TableJoin>;

QELinkOperatorEnum mirrored(QELinkOperatorEnum comparison) {
  switch (comparison) {
    case QELessThanLink:
      return QEGreaterThanLink;
    case QELessThanOrEqualLink:
      return QEGreaterThanOrEqualLink;
    case QEGreaterThanLink:
      return QELessThanLink;
    case QEGreaterThanOrEqualLink:
      return QELessThanOrEqualLink;
    default:
      return comparison;
  }
}

void addCondition(TableJoin& join, const TableLink& link, std::size_t number) {
  if (!join.conditions.empty()) {
    const bool isSameType = join.joinType == QEUnknownJoin || join.joinType == link.joinType;
    if (!isSameType || join.enforced != link.enforced) throw QEException(E_FAIL, message::joinTypeDiffers);
  }
  join.joinType = link.joinType;
  join.enforced = link.enforced;
  if (join.from->tables.has(link.from)) return join.conditions.push_back({number, link.from, link.to});
  // From their other end only these mean the same.
  if (link.joinType != QEInnerJoin || link.comparison == QEDivideLink) throw QEException(E_FAIL, message::linkCycle);
  join.conditions.push_back({number, link.to, link.from, true});
}

// Conditions never match the nulls that stand for a missing row, so joins above an outer one can undo it.
// The compared tables are those that must have a row for that reason.
void findKeptRows(TableJoin& join, TableSet compared) {
  if (join.isTable()) return;
  const QEJoinTypeEnum type = join.joinType;
  // All that are neither inner nor right keep the rows of the from side, also the joins that only the engine makes.
  join.keepsFromRows = type != QEInnerJoin && type != QERightOuterJoin && !compared.meets(join.to->tables);
  join.keepsToRows = (type == QERightOuterJoin || type == QEFullOuterJoin) && !compared.meets(join.from->tables);
  for (const JoinCondition& condition : join.conditions) {
    if (!join.keepsFromRows) compared.add(condition.from);
    if (!join.keepsToRows) compared.add(condition.to);
  }
  findKeptRows(*join.from, compared);
  findKeptRows(*join.to, std::move(compared));
}

class Forest {
 public:
  explicit Forest(const TableGraph& graph) : graph_(graph) {}

  void followLink(std::size_t number) {
    const TableLink& link = graph_.links[number];
    if (link.from == link.to) throw QEException(E_FAIL, message::linkCycle);
    const TableSet ends = tableSet({link.from, link.to});
    for (const Tree& tree : trees_) {
      if (tree->tables.includes(ends)) return addCondition(lowestWith(*tree, ends), link, number);
    }
    Tree from = take(link.from);
    Tree to = take(link.to);
    trees_.push_back(std::make_unique<TableJoin>(std::move(from), std::move(to)));
    addCondition(*trees_.back(), link, number);
  }
  void add(std::size_t table) {
    if (treeOf(table) == trees_.end()) trees_.push_back(take(table));
  }

  std::vector<Tree>& trees() { return trees_; }

 private:
  std::vector<Tree>::iterator treeOf(std::size_t table) {
    return std::ranges::find_if(trees_, [&](const Tree& tree) { return tree->tables.has(table); });
  }
  // The table itself when it is in no tree yet.
  Tree take(std::size_t table) {
    if (const auto found = treeOf(table); found != trees_.end()) {
      Tree tree = std::move(*found);
      trees_.erase(found);
      return tree;
    }
    return std::make_unique<TableJoin>(tableSet({table}));
  }
  TableSet tableSet(std::initializer_list<std::size_t> tables) const {
    TableSet set(graph_.tables.size());
    for (const std::size_t table : tables) set.add(table);
    return set;
  }

  const TableGraph& graph_;
  std::vector<Tree> trees_;
};

}  // namespace

QELinkOperatorEnum TableGraph::comparisonOf(const JoinCondition& condition) const {
  const QELinkOperatorEnum comparison = links[condition.link].comparison;
  return condition.isReversed ? mirrored(comparison) : comparison;
}

std::vector<Tree> joinTables(const TableGraph& graph, const TableSet& wanted) {
  Forest forest(graph);
  for (std::size_t i = 0; i < graph.links.size(); ++i) forest.followLink(i);
  for (const std::size_t table : wanted.tables()) forest.add(table);
  return std::move(forest.trees());
}

Tree joinOnly(const TableGraph& graph, const TableSet& tables) {
  Forest forest(graph);
  for (std::size_t i = 0; i < graph.links.size(); ++i) {
    if (tables.has(graph.links[i].from) && tables.has(graph.links[i].to)) forest.followLink(i);
  }
  for (const std::size_t table : tables.tables()) forest.add(table);
  if (forest.trees().size() != 1) throw QEException(QE_E_JOIN);
  findKeptRows(*forest.trees().front(), TableSet(graph.tables.size()));
  return std::move(forest.trees().front());
}

}  // namespace tv
