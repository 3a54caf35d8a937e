/*
 * Turns the fields and links of a query into numbered tables, connections and links for planning,
 * and turns planned joins back into join and link nodes. Construction does the numbering: the
 * tables of the fields that the query reads come first, then those at the ends of its links, and
 * last the objects of one table get one number. A table's number is its index in both tables_ and
 * graph_.tables, a connection's in both connections_ and graph_.connections, so the lists of a
 * pair have to grow together. Later calls use the same maps and may still add to them.
 */
#include "planner/query_graph.h"

#include <numeric>
#include <ranges>

#include "core/connection_properties.h"
#include "criteria/cqe_join_node.h"
#include "criteria/cqe_link_node.h"
#include "query/query_walks.h"
#include "query/same_tables.h"

namespace tv {

QueryGraph::QueryGraph(const QueryParts& query, const SessionLink& session) : session_(session), links_(query.links) {
  const FieldSet fields = CollectReadFields(query);
  // Called for its effect on the lists: tablesOf numbers the tables that it meets for the first
  // time.
  for (const auto& field : fields.objects()) tablesOf(field.get());
  if (tables_.empty()) return;
  // Filled before the links are read, so a table that only a link names gets a number but isn't
  // wanted. With fields from two tables and a link to a third, wanted_ is {0, 1} and the third
  // table is number 2.
  wanted_.resize(tables_.size());
  std::iota(wanted_.begin(), wanted_.end(), 0);
  for (std::size_t i = 0; i < links_->size(); ++i) {
    IQELink* const link = links_->item(i);
    graph_.links.push_back({.from = endOf(ask(link, &IQELink::get_FromField).get()),
                            .to = endOf(ask(link, &IQELink::get_ToField).get()),
                            .joinType = ask(link, &IQELink::get_JoinType, QEUnknownJoin),
                            .comparison = ask(link, &IQELink::get_LinkOperator, QEUnknownLink),
                            .enforced = ask(link, &IQELink::get_EnforceJoin, QETableJoinEnforcedNotEnforced)});
  }
  uniteSameTables();
}

// From here on the objects of one table have the number of the first.
void QueryGraph::uniteSameTables() {
  const std::vector<TableObjects> sameTables = findSameTables(tables_, *links_);
  if (sameTables.empty()) return;
  // Maps old numbers to new ones. If 1 and 3 of four tables are the same, this becomes {0, 1, 2,
  // 1}. Table 3 keeps its entries in tables_ and graph_.tables, as removing them would shift the
  // numbers behind it.
  std::vector<std::size_t> numbers(tables_.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  for (const TableObjects& objects : sameTables) {
    for (const std::size_t other : objects | std::views::drop(1)) {
      numbers[other] = objects.front();
      sameTables_.push_back({tables_[other], tables_[objects.front()]});
    }
  }

  const auto renumber = [&](std::size_t& table) { table = numbers[table]; };
  // All stored table numbers have to change together, or a lookup by a united object would still
  // lead to its old number. A list may name a table twice afterwards, which the set in
  // wantedTables evens out.
  std::ranges::for_each(wanted_, renumber);
  for (auto& [table, number] : tableNumbers_) renumber(number);
  for (auto& [field, tablesOfField] : fieldTables_) std::ranges::for_each(tablesOfField, renumber);
  for (TableLink& link : graph_.links) {
    renumber(link.from);
    renumber(link.to);
  }
}

// A link with an expression goes by its first table.
std::size_t QueryGraph::endOf(IQEField* field) {
  const QEFieldKindEnum kind = ask(field, &IQEField::get_FieldKind);
  if (kind != QEFieldKind_Database && kind != QEFieldKind_Expression) throw QEException(E_UNEXPECTED);
  const std::vector<std::size_t>& tables = tablesOf(field);
  if (tables.empty()) throw QEException(E_UNEXPECTED);
  return tables.front();
}

std::size_t QueryGraph::numberOf(const ComPtr<IQETable>& table) {
  // COM gives an object the same IUnknown pointer whichever interface it is asked through, so this
  // pointer tells whether two references mean one object. The size before the insertion is the
  // next free number.
  const auto [found, isNew] = tableNumbers_.emplace(query<IUnknown>(table).get(), tables_.size());
  if (isNew) {
    tables_.push_back(table);
    auto connection = ask(table.get(), &IQETable::get_Connection);
    // Whatever a host says, the source doesn't know a command as a table.
    const bool isLinkable = connection && ask(table.get(), &IQETable::get_IsLinkable) != VARIANT_FALSE &&
                            ask(table.get(), &IQETable::get_Type) != QETableType_RowsetTable;
    graph_.tables.push_back({.connection = numberOf(std::move(connection)), .isLinkable = isLinkable});
  }
  return found->second;
}

std::size_t QueryGraph::numberOf(ComPtr<IQEConnection> connection) {
  // A null connection is compared like the others, so tables without one share an entry, which
  // doesn't join externally.
  const auto found = std::ranges::find(connections_, connection, &Connection::connection);
  if (found != connections_.end()) return static_cast<std::size_t>(found - connections_.begin());
  const bool joinsExternally =
      connection && ReadBoolConnectionPropertyById(connection.get(), capability::canSupportExternalJoins);
  graph_.connections.push_back({.joinsExternally = joinsExternally});
  connections_.push_back({connection, tv::abilitiesOf(connection.get())});
  return connections_.size() - 1;
}

TableSet QueryGraph::wantedTables() const {
  TableSet wanted(tables_.size());
  for (const std::size_t table : wanted_) wanted.add(table);
  return wanted;
}

const ComPtr<IQEConnection>& QueryGraph::connectionOf(std::size_t table) const {
  return connections_[graph_.tables[table].connection].connection;
}

const SourceAbilities& QueryGraph::abilitiesOf(std::size_t table) const {
  return connections_[graph_.tables[table].connection].abilities;
}

const std::vector<std::size_t>& QueryGraph::tablesOf(IQEField* field) {
  // The walk through a field is done on the first call; later ones get the stored list, which may
  // be empty. References to it outlast further insertions, since an unordered_map doesn't move its
  // elements.
  const auto [found, isNew] = fieldTables_.try_emplace(query<IUnknown>(field).get());
  if (isNew) {
    UniqueObjects<IQETable> tables;
    AddFieldTables(field, tables);
    for (const auto& table : tables.objects()) found->second.push_back(numberOf(table));
  }
  return found->second;
}

std::pair<ComPtr<IQEField>, ComPtr<IQEField>> QueryGraph::fieldsOf(std::size_t link) const {
  return {ask(links_->item(link), &IQELink::get_FromField), ask(links_->item(link), &IQELink::get_ToField)};
}
std::pair<ComPtr<IQEField>, ComPtr<IQEField>> QueryGraph::fieldsOf(const JoinCondition& condition) const {
  auto [from, to] = fieldsOf(condition.link);
  // For a link from A.x to B.y, a reversed condition gives B.y first and A.x second.
  if (condition.isReversed) std::swap(from, to);
  return {std::move(from), std::move(to)};
}

ComPtr<IQEJoinNode> QueryGraph::toJoinNode(const TableJoin& join) const {
  const auto node = make<CQEJoinNode>(session_);
  const auto putSide = [&](const TableJoin& side, HRESULT (IQEJoinNode::*putTable)(IQETable*),
                           HRESULT (IQEJoinNode::*putSubTree)(IQEJoinNode*)) {
    // A side with a single table is put as that table, a joined one as a subtree built by the same
    // method.
    if (side.isTable()) {
      (node.get()->*putTable)(tables_[side.tables.tables().front()].get());
    } else {
      (node.get()->*putSubTree)(toJoinNode(side).get());
    }
  };
  putSide(*join.from, &IQEJoinNode::put_FromTable, &IQEJoinNode::put_FromSubTree);
  putSide(*join.to, &IQEJoinNode::put_ToTable, &IQEJoinNode::put_ToSubTree);
  node->put_JoinType(join.joinType);
  node->put_EnforceJoin(join.enforced);
  // A link of an unknown kind brings its tables together, but asks nothing of their rows.
  std::vector<JoinCondition> conditions = join.conditions;
  // Works on a copy, so the join keeps its conditions. If none is left, the node gets null for its
  // links.
  std::erase_if(conditions, [&](const JoinCondition& own) { return graph_.comparisonOf(own) == QEUnknownLink; });
  node->put_Links(toLinkNode(conditions).get());
  return node;
}

ComPtr<IQELinkNode> QueryGraph::toLinkNode(const std::vector<JoinCondition>& conditions) const {
  ComPtr<IQELinkNode> all;
  for (const JoinCondition& condition : conditions) {
    const auto [from, to] = fieldsOf(condition);
    ComPtr<IQELinkNode> node = make<CQELinkNode>(session_);
    node->put_FromField(from.get());
    node->put_ToField(to.get());
    node->put_LinkOperator(graph_.comparisonOf(condition));
    // The tree grows to the left: conditions a, b and c become ((a And b) And c), while a single
    // condition stands without an And node.
    if (all) {
      const auto both = make<CQELinkNode>(session_);
      both->put_LinkOperator(QEAndLink);
      both->put_FromSubTree(all.get());
      both->put_ToSubTree(node.get());
      node = both;
    }
    all = std::move(node);
  }
  return all;
}

}  // namespace tv
