#include "planner/table_nodes.h"

#include <optional>
#include <utility>

#include "core/messages.h"
#include "planner/needed_tables.h"

namespace tv {

namespace {

// Rows of several connections are joined by looking up, for a row of one node, those of the nodes below it.
// That keeps the rows of one side without a match, but not those of both; joins of the engine's own have no sides.
bool canLookUp(const TableJoin& join) {
  if (isOfEngine(join.joinType)) return true;
  if (join.keepsFromRows && join.keepsToRows) return false;
  return join.joinType != QEUnionJoin && join.joinType != QECrossJoin;
}

// The part of a tree that joins these tables; null when it has none of them.
std::unique_ptr<TableJoin> joinWithin(const TableJoin& join, const TableSet& tables) {
  if (!join.tables.meets(tables)) return nullptr;
  if (join.isTable()) return std::make_unique<TableJoin>(join.tables);
  auto from = joinWithin(*join.from, tables);
  auto to = joinWithin(*join.to, tables);
  if (!from || !to) return from ? std::move(from) : std::move(to);
  auto part = std::make_unique<TableJoin>(std::move(from), std::move(to));
  part->joinType = join.joinType;
  part->enforced = join.enforced;
  std::ranges::copy_if(join.conditions, std::back_inserter(part->conditions), [&](const JoinCondition& condition) {
    return tables.has(condition.from) && tables.has(condition.to);
  });
  return part;
}

// Splits one tree of joins into nodes.
class Splitter {
 public:
  Splitter(const TableGraph& graph, bool ignoreConnections, const TableJoin& tree)
      : graph_(graph),
        ignoreConnections_(ignoreConnections),
        tree_(tree),
        placed_(graph.tables.size()),
        nodeOf_(graph.tables.size()) {}

  std::unique_ptr<TableNode> split() {
    if (tree_.isTable()) {
      addNode(tree_);
    } else {
      gather(tree_);
      closeGroup();
    }
    findConditions(tree_);
    hangUp();
    return build();
  }

 private:
  // A condition between two nodes.
  struct Crossing {
    const TableJoin* join;
    const JoinCondition* condition;
    std::size_t from;
    std::size_t to;
  };

  // ---- Which tables are read together ----

  // Joins follow each other from the lowest up, and go to one group for as long as one connection can make
  // them.
  void gather(const TableJoin& join) {
    if (join.isTable()) return;
    gather(*join.from);
    gather(*join.to);
    if (!fitsGroup(join)) {
      closeGroup();
      if (join.from->isTable() && join.to->isTable()) addNode(*join.from);
      groupKeepsRows_ = join.keepsFromRows || join.keepsToRows;
    }
    group_ = &join;
  }

  bool fitsGroup(const TableJoin& join) const {
    if (ignoreConnections_ || join.joinType == QETableRelationJoin) return true;
    if (isOfEngine(join.joinType)) return false;
    const TableSet tables = group_ ? join.tables | group_->tables : join.tables;
    const std::optional<std::size_t> connection = commonConnection(tables - placed_);
    if (!connection) return false;
    TableSet linked(graph_.tables.size());
    for (const JoinCondition& condition : join.conditions) {
      linked.add(condition.from);
      linked.add(condition.to);
    }
    // What an outer join leaves out depends on its whole condition and on all that it may leave out.
    if (join.keepsFromRows && placed_.meets(linked | join.to->tables)) return false;
    if (join.keepsToRows && placed_.meets(linked | join.from->tables)) return false;
    if (!group_ || (linked - placed_).count() > 1) return true;
    return graph_.connections[*connection].joinsExternally && !groupKeepsRows_;
  }
  // The one that can join the tables.
  std::optional<std::size_t> commonConnection(const TableSet& tables) const {
    std::optional<std::size_t> connection;
    for (const std::size_t number : tables.tables()) {
      const TableGraph::Table& table = graph_.tables[number];
      if (!table.isLinkable || connection.value_or(table.connection) != table.connection) return {};
      connection = table.connection;
    }
    return connection;
  }

  void closeGroup() {
    if (group_) addNode(*group_);
    group_ = nullptr;
  }

  // A node hangs below the latest one of those before it that its joins link it with.
  void addNode(const TableJoin& join) {
    const TableSet tables = join.tables - placed_;
    parents_.push_back(latestLinked(join, tables));
    if (!nodes_.empty() && !parents_.back()) throw QEException(QE_E_JOIN, message::manyToOneLinks);
    for (const std::size_t table : tables.tables()) nodeOf_[table] = nodes_.size();
    placed_ |= tables;
    nodes_.push_back(tables);
  }
  std::optional<std::size_t> latestLinked(const TableJoin& join, const TableSet& tables) const {
    if (join.isTable()) return {};
    std::optional<std::size_t> latest = std::max(latestLinked(*join.from, tables), latestLinked(*join.to, tables));
    for (const JoinCondition& condition : join.conditions) {
      if (tables.has(condition.from) == tables.has(condition.to)) continue;
      latest = std::max(latest, std::optional(nodeOf_[tables.has(condition.from) ? condition.to : condition.from]));
    }
    return latest;
  }

  // ---- How the nodes hang together ----

  // The highest joins first.
  void findConditions(const TableJoin& join) {
    if (join.isTable()) return;
    for (const JoinCondition& condition : join.conditions) {
      const std::size_t from = nodeOf_[condition.from];
      const std::size_t to = nodeOf_[condition.to];
      // One that tells which rows of the other side match, but compares nothing of that side
      const bool isAside = join.from->tables.has(condition.from) == join.from->tables.has(condition.to);
      const bool isSplit = !(join.tables - nodes_[from]).empty();
      if (isSplit && isAside && (from == to || join.joinType != QEInnerJoin)) throw UnsupportedJoin(condition.link);
      if (from == to) continue;
      if (!canLookUp(join)) throw UnsupportedJoin(condition.link);
      crossings_.push_back({&join, &condition, from, to});
    }
    findConditions(*join.to);
    findConditions(*join.from);
  }

  // A row finds the rows below it by the values of its own node and of those above. Where an outer join needs
  // it the other way round, another node goes to the top.
  void hangUp() {
    for (std::size_t turns = 0; const Crossing* const crossing = findWrongWay(); ++turns) {
      if (turns == nodes_.size() + crossings_.size()) throw UnsupportedJoin(crossing->condition->link);
      const bool areApart = !isAbove(crossing->from, crossing->to) && !isAbove(crossing->to, crossing->from);
      if (areApart) hangTogether(*crossing);
      else putOnTop(crossing->join->keepsToRows ? crossing->to : crossing->from);
    }
  }

  bool isAbove(std::size_t upper, std::size_t lower) const {
    while (lower != upper && parents_[lower]) lower = *parents_[lower];
    return lower == upper;
  }
  const Crossing* findWrongWay() const {
    const auto found = std::ranges::find_if(crossings_, [&](const Crossing& crossing) {
      const bool fromAbove = isAbove(crossing.from, crossing.to);
      const bool toAbove = isAbove(crossing.to, crossing.from);
      if (crossing.join->keepsFromRows == crossing.join->keepsToRows) return !fromAbove && !toAbove;
      return crossing.join->keepsFromRows ? !fromAbove : !toAbove;
    });
    return found == crossings_.end() ? nullptr : &*found;
  }

  // What hangs side by side may as well hang one below the other.
  void hangTogether(const Crossing& crossing) {
    const std::size_t from = crossing.from;
    const std::size_t to = crossing.to;
    const bool canFromBeAbove = !crossing.join->keepsToRows;
    const bool canToBeAbove = !crossing.join->keepsFromRows;
    const bool isHung = (canFromBeAbove && (hangBelow(from, to, true) || hangBelow(*parents_[to], from, false))) ||
                        (canToBeAbove && (hangBelow(to, from, true) || hangBelow(*parents_[from], to, false)));
    if (!isHung) throw UnsupportedJoin(crossing.condition->link);
  }
  // The lower node comes with the branch that it is in. False when the upper one may lack rows that the branch needn't
  // miss; a node that is compared with the upper one does.
  bool hangBelow(std::size_t upper, std::size_t lower, bool areCompared) {
    std::size_t branch = lower;
    while (!isAbove(*parents_[branch], upper)) branch = *parents_[branch];
    const std::size_t common = *parents_[branch];
    for (std::size_t node = upper; node != common && !(areCompared && branch == lower); node = *parents_[node])
      if (mayLackRows(node)) return false;
    parents_[branch] = upper;
    return upper != common;
  }
  // For a row of a node above.
  bool mayLackRows(std::size_t node) const {
    return std::ranges::any_of(crossings_, [&](const Crossing& crossing) {
      if (!crossing.join->keepsFromRows && !crossing.join->keepsToRows) return false;
      return (crossing.from == node && isAbove(crossing.to, node)) ||
             (crossing.to == node && isAbove(crossing.from, node));
    });
  }
  void putOnTop(std::size_t node) {
    std::optional<std::size_t> below;
    for (std::optional<std::size_t> next = node; next;) {
      const std::size_t current = *next;
      next = std::exchange(parents_[current], below);
      below = current;
    }
  }

  // ---- The nodes themselves ----

  std::unique_ptr<TableNode> build() {
    std::vector<std::unique_ptr<TableNode>> nodes;
    for (const TableSet& tables : nodes_) {
      auto node = std::make_unique<TableNode>();
      node->tables = tables.tables();
      if (node->tables.size() > 1) node->join = joinWithin(tree_, tables);
      nodes.push_back(std::move(node));
    }
    for (const Crossing& crossing : crossings_) {
      TableNode& node = *nodes[isAbove(crossing.from, crossing.to) ? crossing.to : crossing.from];
      node.parentLinks.push_back(*crossing.condition);
      node.parentJoin = crossing.join->joinType;
      node.keepsParentRows = crossing.join->keepsFromRows || crossing.join->keepsToRows;
    }
    std::unique_ptr<TableNode> top;
    std::vector<TableNode*> places;
    for (const auto& node : nodes) places.push_back(node.get());
    for (std::size_t i = 0; i < nodes.size(); ++i) {
      (parents_[i] ? places[*parents_[i]]->children.emplace_back() : top) = std::move(nodes[i]);
    }
    return top;
  }

  const TableGraph& graph_;
  bool ignoreConnections_;
  const TableJoin& tree_;

  const TableJoin* group_ = nullptr;  // the highest join of the tables that no node has yet
  bool groupKeepsRows_ = false;       // the group hangs by an outer join
  TableSet placed_;                   // the tables that are in a node
  std::vector<TableSet> nodes_;
  std::vector<std::size_t> nodeOf_;                  // by table
  std::vector<std::optional<std::size_t>> parents_;  // by node
  std::vector<Crossing> crossings_;
};

}  // namespace

UnsupportedJoin::UnsupportedJoin(std::size_t link) : QEException(QE_E_JOIN, message::manyToOneLinks), link_(link) {}

std::unique_ptr<TableNode> splitTables(const TableGraph& graph, const TableSet& wanted, bool ignoreConnections) {
  const std::vector<std::unique_ptr<TableJoin>> trees = joinTables(graph, wanted);
  std::unique_ptr<TableNode> root;
  TableSet remaining = wanted;
  while (!remaining.empty()) {
    const auto wantedCount = [&](const std::unique_ptr<TableJoin>& tree) { return (tree->tables & remaining).count(); };
    const TableJoin& tree = **std::ranges::max_element(trees, {}, wantedCount);
    const TableSet needed = neededTables(graph, tree, tree.tables & remaining);
    remaining -= tree.tables;
    const std::unique_ptr<TableJoin> joined = joinOnly(graph, needed);
    auto top = Splitter(graph, ignoreConnections, *joined).split();
    // Nothing to look up by: only what hangs below the node can leave out rows.
    top->keepsParentRows = std::ranges::all_of(top->children, &TableNode::keepsParentRows);
    (root ? root->children.emplace_back() : root) = std::move(top);
  }
  if (root) root->keepsParentRows = std::ranges::all_of(root->children, &TableNode::keepsParentRows);
  return root;
}

}  // namespace tv
