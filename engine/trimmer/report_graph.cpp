#include "trimmer/report_graph.h"

#include <tvplatform/values.h>
#include <tvqe/repository.h>

#include <utility>

#include "core/getters.h"
#include "core/object_list.h"
#include "core/report_objects.h"

namespace tv {

ReportGraph::ReportGraph(IReportFields& requiredFields, IReportTableJoins& joins) {
  forEachItem(requiredFields, &IReportFields::get_Item, [&](IUnknown& field) { addRequiredField(field); });
  wantedCount_ = graph_.tables.size();
  forEachItem(joins, &IReportTableJoins::get_Item, [&](IReportTableJoin& join) { addJoin(join); });
}

TableSet ReportGraph::wantedTables() const {
  TableSet wanted(graph_.tables.size());
  for (std::size_t i = 0; i < wantedCount_; ++i) wanted.add(i);
  return wanted;
}

// A field that is neither in the database nor a formula needs no table.
void ReportGraph::addRequiredField(IUnknown& field) {
  if (const auto own = query<IReportDatabaseField>(&field)) {
    firstOf(numberOf(read(*own, &IReportDatabaseField::get_TableAlias)), ComPtr<IUnknown>(&field));
  } else if (const auto formula = query<IFormulaDependencies>(&field)) {
    const auto tables = read(*formula, &IFormulaDependencies::get_UsedObjects);
    forEachItem(*tables, &IRepositoryCollection<IRepositoryTable>::get_Item,
                [&](IRepositoryTable& table) { numberOf(read(table, &IRepositoryTable::get_Alias)); });
  }
}

void ReportGraph::addJoin(IReportTableJoin& join) {
  // A link belongs to the join's tables, whatever its fields say of theirs.
  const std::size_t from = numberOf(read(join, &IReportTableJoin::get_FromTableAlias));
  const std::size_t to = numberOf(read(join, &IReportTableJoin::get_ToTableAlias));
  const auto joinType = read(join, &IReportTableJoin::get_JoinType);
  const auto enforced = read(join, &IReportTableJoin::get_EnforceJoin);
  const auto links = read(join, &IReportTableJoin::get_FieldLinks);
  forEachItem(*links, &IReportFieldLinks::get_Item, [&](IReportFieldLink& link) {
    graph_.links.push_back({from, to, joinType, read(link, &IReportFieldLink::get_LinkOperator), enforced});
    links_.push_back({ComPtr<IReportTableJoin>(&join), firstOf(from, ask(&link, &IReportFieldLink::get_FromField)),
                      firstOf(to, ask(&link, &IReportFieldLink::get_ToField))});
  });
}

std::size_t ReportGraph::numberOf(const std::u16string& alias) {
  const auto [found, isNew] = tableNumbers_.emplace(ObjectList::normalizedName(alias), graph_.tables.size());
  if (isNew) {
    graph_.tables.emplace_back();
    fields_.emplace_back();
  }
  return found->second;
}

ComPtr<IUnknown> ReportGraph::firstOf(std::size_t table, ComPtr<IUnknown> field) {
  const auto own = query<IReportDatabaseField>(field);
  if (!own) return field;
  Bstr name;
  ThrowIfFailed(own->get_Name(0, name.put()));
  return fields_[table].emplace(name.view(), std::move(field)).first->second;
}

ComPtr<IReportTableJoins> ReportGraph::toTableJoins(const TableNode& node) const {
  auto joins = createReportObject<IReportTableJoins>();
  write(node, *joins);
  return joins;
}

void ReportGraph::write(const TableNode& node, IReportTableJoins& joins) const {
  if (node.join) write(*node.join, joins);
  for (const auto& child : node.children) write(*child, joins);
}

void ReportGraph::write(const TableJoin& join, IReportTableJoins& joins) const {
  if (join.isTable()) return;
  const JoinCondition& first = join.conditions.front();
  const auto own = createReportObject<IReportTableJoin>();
  std::u16string from = read(*links_[first.link].join, &IReportTableJoin::get_FromTableAlias);
  std::u16string to = read(*links_[first.link].join, &IReportTableJoin::get_ToTableAlias);
  if (first.isReversed) std::swap(from, to);
  ThrowIfFailed(own->put_FromTableAlias(Bstr(from).get()));
  ThrowIfFailed(own->put_ToTableAlias(Bstr(to).get()));
  ThrowIfFailed(own->put_JoinType(join.joinType));
  const auto links = createReportObject<IReportFieldLinks>();
  for (const JoinCondition& condition : join.conditions) ThrowIfFailed(links->Add(toFieldLink(condition).get()));
  ThrowIfFailed(own->put_FieldLinks(links.get()));
  ThrowIfFailed(joins.Add(own.get()));
  write(*join.from, joins);
  write(*join.to, joins);
}

ComPtr<IReportFieldLink> ReportGraph::toFieldLink(const JoinCondition& condition) const {
  const Link& link = links_[condition.link];
  auto own = createReportObject<IReportFieldLink>();
  ThrowIfFailed(own->put_FromField((condition.isReversed ? link.to : link.from).get()));
  ThrowIfFailed(own->put_ToField((condition.isReversed ? link.from : link.to).get()));
  ThrowIfFailed(own->put_LinkOperator(graph_.comparisonOf(condition)));
  return own;
}

}  // namespace tv
