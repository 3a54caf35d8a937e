/*
 * Works out which of several table objects of one name stand for a single table, first within one
 * query and then across several. Both searches sort the objects by connection, name and alias, cut
 * the list into runs of namesakes and split each run into groups. Within one query, a link between
 * two objects keeps them apart. Across queries, the groups found for each query become role
 * numbers, and objects are united as long as no query gives them different roles. The first search
 * returns positions in the caller's list, the second owned references.
 */
#include "query/same_tables.h"

#include <algorithm>
#include <compare>
#include <map>
#include <set>
#include <span>
#include <string_view>

#include "query/query_walks.h"
#include "session/tables/cqe_table.h"

namespace tv {

namespace {

// In the order in which those of one name are taken: loaded tables as their file has them, and copies last.
struct NamedTable {
  // Members are compared from top to bottom, and false sorts before true, so the order of
  // declaration is the sort order. The position differs for each entry, so the pointer below it
  // never decides.
  std::size_t connection;
  // Views don't own their text: the tables must outlive the list and keep their names.
  std::u16string_view name;
  std::u16string_view alias;
  bool isPlainCopy;
  bool isListed;
  PlaceInFile placeInFile;
  std::size_t position;
  const CQETable* table;

  auto operator<=>(const NamedTable&) const = default;
  bool isNamedAs(const NamedTable& other) const {
    return connection == other.connection && name == other.name && alias == other.alias;
  }
};

std::vector<NamedTable> sortByName(const std::vector<ComPtr<IQETable>>& tables) {
  std::vector<NamedTable> named;
  std::vector<ComPtr<IQEConnection>> connections;
  for (std::size_t i = 0; i < tables.size(); ++i) {
    const auto* const table = engineObjectPointer<CQETable>(tables[i].get());
    // The index still counts skipped tables, so positions stay valid in the caller's list.
    if (!table) continue;
    const auto connection = ask(tables[i].get(), &IQETable::get_Connection);
    // Connections are numbered as they first turn up, so tables on connections A, B and A get 0, 1
    // and 0, and the order doesn't hang on addresses.
    const auto known = std::ranges::find(connections, connection);
    const auto number = static_cast<std::size_t>(known - connections.begin());
    if (known == connections.end()) connections.push_back(connection);
    const PlaceInFile& place = table->placeInFile();
    named.push_back({number, table->sourceName(), table->aliasInCommands(), table->isPlainCopy(), place.file == 0,
                     place, i, table});
  }
  std::ranges::sort(named);
  return named;
}

// All objects of one name, where there are several.
using Namesakes = std::span<const NamedTable>;

// Needs the sorted list, where equal names are neighbours: a, a, b, c, c gives the runs 0 to 1 and
// 3 to 4, and b is left out. The spans point into the list, which must stay unchanged.
std::vector<Namesakes> findNamesakes(const std::vector<NamedTable>& named) {
  std::vector<Namesakes> found;
  for (auto first = named.begin(); first != named.end();) {
    const auto end =
        std::find_if_not(first, named.end(), [&](const NamedTable& each) { return each.isNamedAs(*first); });
    if (end - first > 1) found.emplace_back(first, end);
    first = end;
  }
  return found;
}

// Pairs of tables that a link joins directly.
class LinkedTables {
 public:
  explicit LinkedTables(const CQELinks& links) {
    for (std::size_t i = 0; i < links.size(); ++i)
      pairs_.emplace(tableOf(ask(links.item(i), &IQELink::get_FromField)),
                     tableOf(ask(links.item(i), &IQELink::get_ToField)));
  }
  bool contain(const CQETable* a, const CQETable* b) const {
    return pairs_.contains({a, b}) || pairs_.contains({b, a});
  }

 private:
  // An expression is linked by its first table.
  static const CQETable* tableOf(const ComPtr<IQEField>& field) {
    UniqueObjects<IQETable> tables;
    AddFieldTables(field.get(), tables);
    return tables.objects().empty() ? nullptr : engineObjectPointer<CQETable>(tables.objects().front().get());
  }

  std::set<std::pair<const CQETable*, const CQETable*>> pairs_;
};

// By query, what a table is there. Objects that the query takes for one table have the same number.
using RolesByQuery = std::map<std::size_t, std::size_t>;

// Objects that may be one table to all queries.
struct SharedTable {
  std::vector<const NamedTable*> objects;
  RolesByQuery roles;

  bool isApartFrom(const SharedTable& other) const {
    // Queries that have just one of the two say nothing. Roles 0 and 2 in the same query keep them
    // apart.
    return std::ranges::any_of(roles, [&](const auto& role) {
      const auto found = other.roles.find(role.first);
      return found != other.roles.end() && found->second != role.second;
    });
  }
  // Of two that aren't apart, whether a query takes them for one table.
  bool isInQueryWith(const SharedTable& other) const {
    return std::ranges::any_of(roles, [&](const auto& role) { return other.roles.contains(role.first); });
  }
  bool isSameAs(const SharedTable& other) const {
    return std::ranges::all_of(objects, [&](const NamedTable* own) {
      return std::ranges::all_of(other.objects,
                                 [&](const NamedTable* each) { return own->table->isSameAs(*each->table); });
    });
  }
  void take(SharedTable& other) {
    objects.insert(objects.end(), other.objects.begin(), other.objects.end());
    // merge leaves the roles for queries that both have in other. They are equal here, since
    // uniteWhere has ruled out isApartFrom.
    roles.merge(other.roles);
  }
};

using Relation = bool (SharedTable::*)(const SharedTable&) const;

void uniteWhere(Relation belongTogether, std::vector<SharedTable>& tables) {
  for (std::size_t first = 0; first < tables.size(); ++first) {
    for (std::size_t next = first + 1; next < tables.size(); ++next) {
      if (tables[first].isApartFrom(tables[next]) || !(tables[first].*belongTogether)(tables[next])) continue;
      tables[first].take(tables[next]);
      tables.erase(tables.begin() + static_cast<std::ptrdiff_t>(next));
      // The loop's increment makes this first + 1. Tables before first needn't be tried again:
      // whatever kept them from one of the two parts keeps them from both together.
      next = first;  // it may belong together with more now
    }
  }
}

}  // namespace

std::vector<TableObjects> findSameTables(const std::vector<ComPtr<IQETable>>& tables, const CQELinks& links) {
  const std::vector<NamedTable> named = sortByName(tables);
  const std::vector<Namesakes> allNamesakes = findNamesakes(named);
  if (allNamesakes.empty()) return {};

  const LinkedTables linked(links);
  std::vector<TableObjects> found;
  for (const Namesakes namesakes : allNamesakes) {
    std::vector<std::vector<const NamedTable*>> groups;
    for (const NamedTable& next : namesakes) {
      const auto group = std::ranges::find_if(groups, [&](const auto& members) {
        return std::ranges::all_of(members, [&](const NamedTable* member) {
          // A link joins two tables, so its ends can't be one. If 0 and 2 are linked, a matching 5
          // goes to the first group that takes it, which gives {0, 5} and {2}.
          return member->table->isSameAs(*next.table) && !linked.contain(member->table, next.table);
        });
      });
      if (group == groups.end()) groups.push_back({&next});
      else group->push_back(&next);
    }
    for (const auto& members : groups) {
      TableObjects& objects = found.emplace_back();
      for (const NamedTable* const member : members) objects.push_back(member->position);
    }
  }
  return found;
}

QueryTables referredTables(const QueryParts& query) {
  UniqueObjects<IQETable> tables;
  for (const auto& table : CollectQueryTables(query, true)) tables.add(table);
  for (std::size_t i = 0; i < query.links->size(); ++i) {
    AddFieldTables(ask(query.links->item(i), &IQELink::get_FromField).get(), tables);
    AddFieldTables(ask(query.links->item(i), &IQELink::get_ToField).get(), tables);
  }
  return {tables.objects(), query.links};
}

std::vector<std::vector<ComPtr<CQETable>>> findSharedTables(const std::vector<QueryTables>& queries) {
  UniqueObjects<IQETable> all;
  for (const QueryTables& query : queries)
    for (const auto& table : query.tables) all.add(table);
  const std::vector<NamedTable> named = sortByName(all.objects());
  const std::vector<Namesakes> allNamesakes = findNamesakes(named);
  if (allNamesakes.empty()) return {};

  std::map<const CQETable*, RolesByQuery> roles;
  for (std::size_t query = 0; query < queries.size(); ++query) {
    const auto& [tables, links] = queries[query];
    const auto roleOf = [&](std::size_t i) -> std::size_t& {
      return roles[engineObjectPointer<CQETable>(tables[i].get())][query];
    };
    // Each table first plays its own role; a group then takes the position of its first object. If
    // 0 and 3 are one table, both get 0.
    for (std::size_t i = 0; i < tables.size(); ++i) roleOf(i) = i;
    for (const TableObjects& objects : findSameTables(tables, *links))
      for (const std::size_t i : objects) roleOf(i) = objects.front();
  }

  std::vector<std::vector<ComPtr<CQETable>>> found;
  for (const Namesakes namesakes : allNamesakes) {
    std::vector<SharedTable> tables;
    for (const NamedTable& each : namesakes) tables.push_back({{&each}, roles[each.table]});
    // What a query itself takes for one table is united first. The other way round, a match from
    // another query could bring in a role that keeps these objects apart.
    uniteWhere(&SharedTable::isInQueryWith, tables);
    uniteWhere(&SharedTable::isSameAs, tables);
    for (const SharedTable& table : tables) {
      auto& objects = found.emplace_back();
      for (const NamedTable* const object : table.objects)
        objects.push_back(engineObject<CQETable>(all.objects()[object->position].get()));
    }
  }
  return found;
}

}  // namespace tv
