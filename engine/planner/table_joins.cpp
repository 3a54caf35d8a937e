#include "planner/table_joins.h"

#include "core/messages.h"
#include "core/tree_levels.h"

namespace tv {

namespace {

using Tree = std::unique_ptr<TableJoin>;

// Every walk through a tree of joins takes stack for each level. The tree of all links may be deeper than that of the
// needed tables, since only the latter becomes commands and rowsets.
constexpr int mostLevelsOfAllLinks = 5 * mostTreeLevels;

// Why the join can't take the link as one more condition: a message, 0 when it can.
std::uint32_t refusal(const TableJoin& join, const TableLink& link) {
  const bool isSameType = join.joinType == QEUnknownJoin || join.joinType == link.joinType;
  if (!join.conditions.empty() && (!isSameType || join.enforced != link.enforced)) return message::joinTypeDiffers;
  // From their other end only these mean the same.
  const bool canTurn = link.joinType == QEInnerJoin && link.comparison != QEDivideLink;
  return canTurn || join.from->tables.has(link.from) ? 0 : message::linkCycle;
}

void addCondition(TableJoin& join, const TableLink& link, std::size_t number) {
  if (const std::uint32_t message = refusal(join, link)) throw QEException(E_FAIL, message);
  join.joinType = link.joinType;
  join.enforced = link.enforced;
  if (join.from->tables.has(link.from)) join.conditions.push_back({number, link.from, link.to});
  else join.conditions.push_back({number, link.to, link.from, true});
}

bool compares(const TableJoin& join, const TableLink& link) {
  return std::ranges::count(join.conditions, link.from, &JoinCondition::from) &&
         std::ranges::count(join.conditions, link.to, &JoinCondition::to);
}

// The link goes to a join that compares its tables already, else to the lowest one that has both. When the former
// refuses it, one above may take it. False when none did.
bool addWithin(TableJoin& tree, const TableLink& link, std::size_t number) {
  if (tree.isTable() || !tree.tables.has(link.from) || !tree.tables.has(link.to)) return false;
  if (compares(tree, link)) {
    if (refusal(tree, link)) return false;
  } else if (addWithin(*tree.from, link, number) || addWithin(*tree.to, link, number)) {
    return true;
  }
  addCondition(tree, link, number);
  return true;
}

// Conditions never match the nulls that stand for a missing row, so joins above an outer one can undo it.
// The compared tables are those that must have a row for that reason.
void findKeptRows(TableJoin& join, TableSet compared) {
  if (join.isTable()) return;
  const QEJoinTypeEnum type = join.joinType;
  const bool keepsAll = isOfEngine(type);
  const bool keepsFrom = type != QEInnerJoin && type != QERightOuterJoin;
  const bool keepsTo = type == QERightOuterJoin || type == QEFullOuterJoin;
  join.keepsFromRows = keepsAll || (keepsFrom && !compared.meets(join.to->tables));
  join.keepsToRows = keepsAll || (keepsTo && !compared.meets(join.from->tables));
  for (const JoinCondition& condition : join.conditions) {
    for (const std::size_t table : {condition.from, condition.to})
      if (!(join.from->tables.has(table) ? join.keepsFromRows : join.keepsToRows)) compared.add(table);
  }
  findKeptRows(*join.from, compared);
  findKeptRows(*join.to, std::move(compared));
}

class Forest {
 public:
  Forest(const TableGraph& graph, int mostLevels) : graph_(graph), mostLevels_(mostLevels) {}

  void followLink(std::size_t number) {
    const TableLink& link = graph_.links[number];
    if (link.from == link.to) throw QEException(E_FAIL, message::linkCycle);
    const TableSet ends = tableSet({link.from, link.to});
    for (const Tree& tree : trees_) {
      if (!tree->tables.includes(ends)) continue;
      if (!addWithin(*tree, link, number)) throw QEException(E_FAIL, refusal(*tree, link));
      return;
    }
    Tree from = take(link.from);
    Tree to = take(link.to);
    trees_.push_back(std::make_unique<TableJoin>(std::move(from), std::move(to)));
    if (trees_.back()->levels > mostLevels_) throw QEException(E_UNEXPECTED, message::tooManyLinks);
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
  const int mostLevels_;
  std::vector<Tree> trees_;
};

}  // namespace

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

QELinkOperatorEnum TableGraph::comparisonOf(const JoinCondition& condition) const {
  const QELinkOperatorEnum comparison = links[condition.link].comparison;
  return condition.isReversed ? mirrored(comparison) : comparison;
}

std::vector<Tree> joinTables(const TableGraph& graph, const TableSet& wanted) {
  Forest forest(graph, mostLevelsOfAllLinks);
  for (std::size_t i = 0; i < graph.links.size(); ++i) forest.followLink(i);
  for (const std::size_t table : wanted.tables()) forest.add(table);
  return std::move(forest.trees());
}

Tree joinOnly(const TableGraph& graph, const TableSet& tables) {
  Forest forest(graph, mostTreeLevels);
  for (std::size_t i = 0; i < graph.links.size(); ++i) {
    if (tables.has(graph.links[i].from) && tables.has(graph.links[i].to)) forest.followLink(i);
  }
  for (const std::size_t table : tables.tables()) forest.add(table);
  if (forest.trees().size() != 1) throw QEException(QE_E_JOIN);
  findKeptRows(*forest.trees().front(), TableSet(graph.tables.size()));
  return std::move(forest.trees().front());
}

}  // namespace tv
