#include "query/same_tables.h"

#include <algorithm>
#include <compare>
#include <set>
#include <string_view>

#include "query/query_walks.h"
#include "session/tables/cqe_table.h"

namespace tv {

namespace {

// In the order in which those of one name are taken: loaded tables as their file has them, and copies last.
struct NamedTable {
  std::size_t connection;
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
    if (!table) continue;
    const auto connection = ask(tables[i].get(), &IQETable::get_Connection);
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

}  // namespace

std::vector<TableObjects> findSameTables(const std::vector<ComPtr<IQETable>>& tables, const CQELinks& links) {
  const std::vector<NamedTable> named = sortByName(tables);
  const auto areNamedAlike = [](const NamedTable& a, const NamedTable& b) { return a.isNamedAs(b); };
  auto next = std::ranges::adjacent_find(named, areNamedAlike);
  if (next == named.end()) return {};

  const LinkedTables linked(links);
  std::vector<TableObjects> found;
  while (next != named.end()) {
    const NamedTable& first = *next;
    std::vector<std::vector<const NamedTable*>> groups;
    for (; next != named.end() && next->isNamedAs(first); ++next) {
      const auto group = std::ranges::find_if(groups, [&](const auto& members) {
        return std::ranges::all_of(members, [&](const NamedTable* member) {
          return member->table->isSameAs(*next->table) && !linked.contain(member->table, next->table);
        });
      });
      if (group == groups.end()) groups.push_back({&*next});
      else group->push_back(&*next);
    }
    for (const auto& members : groups) {
      TableObjects& objects = found.emplace_back();
      for (const NamedTable* const member : members) objects.push_back(member->position);
    }
    next = std::adjacent_find(next, named.end(), areNamedAlike);
  }
  return found;
}

}  // namespace tv
