/*
 * Finds the joins that a report's query needs, by asking the planner which tables it reads. The
 * constructor numbers the tables, those of required fields first, and addLinks turns the joins'
 * field links into edges between these numbers. neededJoins then compares what is read with all
 * joins and with a selection of them. addLinks has to run before it, and once only, as it appends.
 */
#include "trimmer/report_graph.h"

#include <tvqe/repository.h>

#include <algorithm>

#include "core/messages.h"
#include "core/object_list.h"
#include "core/report_objects.h"
#include "planner/table_nodes.h"

namespace tv {

ReportGraph::ReportGraph(IReportFields& requiredFields, IReportTableJoins& joins) {
  forEachItem(requiredFields, &IReportFields::get_Item, [&](IUnknown& field) { addRequiredField(field); });
  // Taken between the two loops, so that numbers below it mean wanted tables. With fields of A and
  // B and a join from A to C, A is 0, B is 1, the count is 2, and C gets 2.
  wantedCount_ = tableNumbers_.size();
  forEachItem(joins, &IReportTableJoins::get_Item, [&](IReportTableJoin& join) { addJoin(join); });
}

// A field that is neither in the database nor a formula needs no table.
void ReportGraph::addRequiredField(IUnknown& field) {
  if (const auto own = query<IReportDatabaseField>(&field)) {
    numberOf(read(*own, &IReportDatabaseField::get_TableAlias));
  } else if (const auto formula = query<IFormulaDependencies>(&field)) {
    const auto tables = read(*formula, &IFormulaDependencies::get_UsedObjects);
    forEachItem(*tables, &IRepositoryCollection<IRepositoryTable>::get_Item,
                [&](IRepositoryTable& table) { numberOf(read(table, &IRepositoryTable::get_Alias)); });
  }
}

void ReportGraph::addJoin(IReportTableJoin& join) {
  const TableLink tables{.from = numberOf(read(join, &IReportTableJoin::get_FromTableAlias)),
                         .to = numberOf(read(join, &IReportTableJoin::get_ToTableAlias)),
                         .joinType = read(join, &IReportTableJoin::get_JoinType),
                         .enforced = read(join, &IReportTableJoin::get_EnforceJoin)};
  joins_.push_back({ComPtr(&join), read(join, &IReportTableJoin::get_FieldLinks), tables, {}});
}

// A join may hold links of other tables than the two that it names, as those do that close a circle.
void ReportGraph::addLinks() {
  for (Join& join : joins_) {
    forEachItem(*join.fieldLinks, &IReportFieldLinks::get_Item, [&](IReportFieldLink& link) {
      // Starts as a copy of the join's own ends, type and enforcement; a field whose table isn't
      // known leaves that end as it is.
      TableLink& added = join.links.emplace_back(join.tables);
      added.from = ownTableOf(*read(link, &IReportFieldLink::get_FromField)).value_or(added.from);
      added.to = ownTableOf(*read(link, &IReportFieldLink::get_ToField)).value_or(added.to);
      added.comparison = read(link, &IReportFieldLink::get_LinkOperator);
    });
  }
}

// The size is read before the insertion, so a new alias gets the next free number, and a known one
// keeps its own. Numbers thus run from 0 without gaps and can serve as indexes.
std::size_t ReportGraph::numberOf(const std::u16string& alias) {
  return tableNumbers_.emplace(ObjectList::normalizedName(alias), tableNumbers_.size()).first->second;
}

// Only looks up and never numbers a table, so adding links can't change the number of tables.
std::optional<std::size_t> ReportGraph::ownTableOf(IUnknown& field) const {
  const auto own = query<IReportDatabaseField>(&field);
  if (!own) return std::nullopt;
  const auto found = tableNumbers_.find(ObjectList::normalizedName(read(*own, &IReportDatabaseField::get_TableAlias)));
  return found == tableNumbers_.end() ? std::nullopt : std::optional(found->second);
}

// A join stays if at least one of its links has both ends among the tables read: with 0, 1 and 2
// read, a link from 1 to 2 keeps its join, one from 2 to 3 doesn't. A join without links goes. The
// selection counts only if the planner then reads the same tables in the same order; otherwise all
// joins are returned.
std::vector<ComPtr<IReportTableJoin>> ReportGraph::neededJoins() const {
  Joins all;
  for (const Join& join : joins_) all.push_back(&join);
  const std::vector<std::size_t> tables = tablesReadWith(all);
  TableSet areRead(tableNumbers_.size());
  for (const std::size_t table : tables) areRead.add(table);

  Joins needed;
  std::ranges::copy_if(all, std::back_inserter(needed), [&](const Join* join) {
    return std::ranges::any_of(join->links,
                               [&](const TableLink& link) { return areRead.has(link.from) && areRead.has(link.to); });
  });
  // Links to tables that aren't read may still decide which others are, as in a circle.
  if (tablesReadWith(needed) != tables) needed = all;
  std::vector<ComPtr<IReportTableJoin>> joins;
  for (const Join* join : needed) joins.push_back(join->join);
  return joins;
}

// Every table gets a place in the graph, even one that none of these joins touches, so the numbers
// mean the same in each call.
std::vector<std::size_t> ReportGraph::tablesReadWith(const Joins& joins) const {
  TableGraph graph;
  graph.tables.resize(tableNumbers_.size());
  for (const Join* join : joins) graph.links.insert(graph.links.end(), join->links.begin(), join->links.end());
  TableSet wanted(tableNumbers_.size());
  for (std::size_t i = 0; i < wantedCount_; ++i) wanted.add(i);
  const auto first = splitTables(graph, wanted, true);
  if (!first) throw QEException(E_FAIL, message::queryWithoutFields);
  std::vector<std::size_t> tables = first->tables;
  for (const auto& other : first->children) tables.insert(tables.end(), other->tables.begin(), other->tables.end());
  return tables;
}

}  // namespace tv
