#include "trimmer/report_graph.h"

#include <tvplatform/values.h>
#include <tvqe/repository.h>

#include <utility>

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
  const TableLink tables{.from = numberOf(read(join, &IReportTableJoin::get_FromTableAlias)),
                         .to = numberOf(read(join, &IReportTableJoin::get_ToTableAlias)),
                         .joinType = read(join, &IReportTableJoin::get_JoinType),
                         .enforced = read(join, &IReportTableJoin::get_EnforceJoin)};
  joins_.push_back({tables, read(join, &IReportTableJoin::get_FieldLinks)});
}

// A join may hold links of other tables than the two that it names, as those do that close a circle.
void ReportGraph::addLinks() {
  for (const Join& join : joins_) {
    forEachItem(*join.links, &IReportFieldLinks::get_Item, [&](IReportFieldLink& link) {
      auto from = read(link, &IReportFieldLink::get_FromField);
      auto to = read(link, &IReportFieldLink::get_ToField);
      TableLink& added = graph_.links.emplace_back(join.tables);
      added.from = ownTableOf(from).value_or(added.from);
      added.to = ownTableOf(to).value_or(added.to);
      added.comparison = read(link, &IReportFieldLink::get_LinkOperator);
      // The join says which table an outer join keeps whole, in whichever order its link has the fields.
      if (added.from != added.to && added.from == join.tables.to && added.to == join.tables.from) {
        std::swap(added.from, added.to);
        std::swap(from, to);
        added.comparison = mirrored(added.comparison);
      }
      links_.push_back({firstOf(added.from, from), firstOf(added.to, to)});
    });
  }
}

std::optional<std::size_t> ReportGraph::ownTableOf(const ComPtr<IUnknown>& field) const {
  const auto own = query<IReportDatabaseField>(field);
  if (!own) return std::nullopt;
  const auto found = tableNumbers_.find(ObjectList::normalizedName(read(*own, &IReportDatabaseField::get_TableAlias)));
  return found == tableNumbers_.end() ? std::nullopt : std::optional(found->second);
}

std::size_t ReportGraph::numberOf(const std::u16string& alias) {
  const auto [found, isNew] = tableNumbers_.emplace(ObjectList::normalizedName(alias), graph_.tables.size());
  if (isNew) {
    graph_.tables.emplace_back();
    aliases_.push_back(alias);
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

// The join names the tables of its first condition. A condition on other tables gets a join of its own, unless its
// fields tell these.
void ReportGraph::write(const TableJoin& join, IReportTableJoins& joins) const {
  if (join.isTable()) return;
  const JoinCondition& first = join.conditions.front();
  std::vector<JoinCondition> together, apart;
  for (const JoinCondition& condition : join.conditions) {
    const auto [from, to] = fieldsOf(condition);
    const bool isClear =
        ownTableOf(from).value_or(first.from) == condition.from && ownTableOf(to).value_or(first.to) == condition.to;
    (isClear || &condition == &first ? together : apart).push_back(condition);
  }
  write(join.joinType, together, joins);
  for (const JoinCondition& condition : apart) write(join.joinType, {&condition, 1}, joins);
  write(*join.from, joins);
  write(*join.to, joins);
}

void ReportGraph::write(QEJoinTypeEnum type, std::span<const JoinCondition> conditions,
                        IReportTableJoins& joins) const {
  const auto own = createReportObject<IReportTableJoin>();
  ThrowIfFailed(own->put_FromTableAlias(Bstr(aliases_[conditions.front().from]).get()));
  ThrowIfFailed(own->put_ToTableAlias(Bstr(aliases_[conditions.front().to]).get()));
  ThrowIfFailed(own->put_JoinType(type));
  const auto links = createReportObject<IReportFieldLinks>();
  for (const JoinCondition& condition : conditions) ThrowIfFailed(links->Add(toFieldLink(condition).get()));
  ThrowIfFailed(own->put_FieldLinks(links.get()));
  ThrowIfFailed(joins.Add(own.get()));
}

ReportGraph::Link ReportGraph::fieldsOf(const JoinCondition& condition) const {
  const Link& link = links_[condition.link];
  return condition.isReversed ? Link{link.to, link.from} : link;
}

ComPtr<IReportFieldLink> ReportGraph::toFieldLink(const JoinCondition& condition) const {
  const auto [from, to] = fieldsOf(condition);
  auto own = createReportObject<IReportFieldLink>();
  ThrowIfFailed(own->put_FromField(from.get()));
  ThrowIfFailed(own->put_ToField(to.get()));
  ThrowIfFailed(own->put_LinkOperator(graph_.comparisonOf(condition)));
  return own;
}

}  // namespace tv
