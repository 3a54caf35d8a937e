#include <numeric>

#include "criteria/range_info_walks.h"
#include "planner/query_graph.h"
#include "query/query_walks.h"
#include "session/tables/cqe_table.h"

namespace tv {

namespace {

struct NamedTable {
  std::size_t connection;
  std::u16string_view name;
  std::u16string_view alias;
  bool isCopy;
  std::size_t number;

  auto operator<=>(const NamedTable&) const = default;
  bool isNamedAs(const NamedTable& other) const {
    return connection == other.connection && name == other.name && alias == other.alias;
  }
};

}  // namespace

// A loaded table is another object than the listed one, from which hosts take further fields. The two are one table to
// the query, unless it relates them to each other: then it joins the table with itself. Where both the listed table and
// a copy of it could be meant, it is the former. Each call of a procedure or a command has parameters of its own.
void QueryGraph::uniteSameTables(const QueryParts& query) {
  std::vector<NamedTable> tables;
  for (std::size_t i = 0; i < tables_.size(); ++i) {
    auto* const own = engineObjectPointer<CQETable>(tables_[i].get());
    const QETableTypeEnum type = ask(own, &IQETable::get_Type);
    if (!own || type == QETableType_StoredProc || type == QETableType_RowsetTable) continue;
    tables.push_back({graph_.tables[i].connection, own->sourceName(), own->aliasInCommands(), own->isCopy(), i});
  }
  std::ranges::sort(tables);
  const auto areSame = [](const NamedTable& a, const NamedTable& b) { return a.isNamedAs(b); };
  if (std::ranges::adjacent_find(tables, areSame) == tables.end()) return;

  const std::vector<std::size_t> parts = relatedParts(query);
  std::vector<std::size_t> numbers(tables_.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  for (auto first = tables.begin(); first != tables.end(); ++first) {
    if (numbers[first->number] != first->number) continue;
    std::vector<std::size_t> partsOfSame{parts[first->number]};
    for (auto other = first + 1; other != tables.end() && other->isNamedAs(*first); ++other) {
      const std::size_t part = parts[other->number];
      if (numbers[other->number] != other->number || std::ranges::count(partsOfSame, part)) continue;
      partsOfSame.push_back(part);
      numbers[other->number] = first->number;
      sameTables_.push_back({tables_[other->number], tables_[first->number]});
    }
  }

  const auto renumber = [&](std::size_t& table) { table = numbers[table]; };
  std::ranges::for_each(wanted_, renumber);
  for (auto& [table, number] : tableNumbers_) renumber(number);
  for (auto& [field, tablesOfField] : fieldTables_) std::ranges::for_each(tablesOfField, renumber);
  for (TableLink& link : graph_.links) {
    renumber(link.from);
    renumber(link.to);
  }
}

// For each table, which part of the query it is in. Links, conditions and expressions hold a part together.
std::vector<std::size_t> QueryGraph::relatedParts(const QueryParts& query) {
  std::vector<std::size_t> parts(tables_.size());
  std::iota(parts.begin(), parts.end(), 0);
  const auto relate = [&](std::size_t a, std::size_t b) {
    std::ranges::replace(parts, std::size_t{parts[a]}, std::size_t{parts[b]});
  };
  for (const TableLink& link : graph_.links) relate(link.from, link.to);
  for (const auto& [field, tables] : fieldTables_)
    for (const std::size_t table : tables) relate(tables.front(), table);
  for (const auto& criteria : {query.rangeInfo, query.groupRangeInfo}) {
    for (const auto& condition : conditionsOf(criteria.get())) {
      FieldSet fields;
      CollectRangeInfoFields(condition.get(), fields, false);
      std::optional<std::size_t> first;
      for (const auto& field : fields.objects())
        for (const std::size_t table : tablesOf(field.get())) relate(first.emplace(first.value_or(table)), table);
    }
  }
  return parts;
}

}  // namespace tv
