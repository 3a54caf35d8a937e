#include "session/tables/cqe_tables.h"

#include <tvplatform/text.h>

#include <unordered_set>

#include "core/getters.h"
#include "core/messages.h"
#include "session/tables/aliases.h"
#include "session/tables/cqe_table.h"

namespace tv {

CQETables::CQETables(TableConnection& connection)
    : QEObjectCollectionWithNameLookup(connection.sessionLink(),
                                       {.readOnlyMembers = true, .owner = &connection.treeNode()}),
      connection_(connection) {}

HRESULT CQETables::get__NewEnum(IUnknown** enumerator) {
  if (!enumerator) return report(E_POINTER);
  *enumerator = nullptr;
  return method([&] {
    fetchAll();
    return QEObjectCollection::get__NewEnum(enumerator);
  });
}

HRESULT CQETables::get_Count(std::int32_t* count) {
  if (!count) return report(E_POINTER);
  return method([&] {
    fetchAll();
    return QEObjectCollection::get_Count(count);
  });
}

HRESULT CQETables::get_Item(VARIANT index, IQETable** table) {
  if (!table) return report(E_POINTER);
  *table = nullptr;
  return method([&] {
    if (!VariantIsString(index)) {
      fetchAll();
      return QEObjectCollection::get_Item(index, table);
    }
    const std::u16string name(trim(VariantGetString(index)));
    const auto found = findOrFetch(name);
    return found ? assignOut(table, found) : report(DISP_E_BADINDEX, message::noSuchTable, name);
  });
}

HRESULT CQETables::Refresh() {
  removeAllObjects();
  forgetPlainNames();
  haveAllTables_ = false;
  return S_OK;
}

ComPtr<IQETable> CQETables::findKnown(std::u16string_view name) {
  return findInAnyCase(name) ? findOrFetch(std::u16string(trim(name))) : nullptr;
}

ComPtr<IQETable> CQETables::findInAnyCase(std::u16string_view name) {
  ComPtr<IQETable> table;
  QEObjectCollection::get_Item(Variant(name), table.put());
  return table;
}

ComPtr<IQETable> CQETables::findExactly(std::u16string_view name, std::optional<QETableTypeEnum> type) {
  const auto isWanted = [&](IQETable* table) {
    return getItemName(table) == name && (!type || ask(table, &IQETable::get_Type) == *type);
  };
  const auto first = findInAnyCase(name);
  if (!first || isWanted(first.get())) return first;
  for (std::size_t i = 0; i < size(); ++i)
    if (isWanted(item(i))) return ComPtr<IQETable>(item(i));
  return nullptr;
}

// Only the source knows whether a name in another letter case is that of another table.
ComPtr<IQETable> CQETables::findOrFetch(const std::u16string& name) {
  const auto similar = findInAnyCase(name);
  if (similar && (getItemName(similar.get()) == name || !connection_.isOpenNow())) return similar;
  if (const auto asked = qualifiedNames_.find(name); asked != qualifiedNames_.end())
    if (auto known = findExactly(asked->second)) return known;
  auto fetched = connection_.tableSource().findTable(name);
  if (!fetched) return similar;
  Owned<DbTableInfo>& record = *fetched;
  const auto qualifiedName = textOf(record->qualifiedName);
  if (qualifiedName.empty()) throw QEException(report(E_UNEXPECTED));
  qualifiedNames_.insert_or_assign(name, std::u16string(qualifiedName));
  // The driver looks at an alias of its own, too.
  const auto alias = textOf(record->alias);
  makeValidAlias(connection_.tableSource(), *record, std::u16string(alias.empty() ? textOf(record->name) : alias));
  // Last, for a call within this one may have added it while the driver was asked.
  if (auto known = findExactly(qualifiedName)) return known;
  return add(*record);
}

// A closed connection has no list yet: it is asked for again.
void CQETables::fetchAll() {
  if (haveAllTables_ || !connection_.isOpenNow()) return;
  auto records = connection_.tableSource().fetchTableList();
  connection_.tableSource().completeAliases(records);
  if (haveAllTables_) return;  // by the source itself, or by a call within this one while the driver was asked
  std::unordered_set<std::u16string> known;
  for (std::size_t i = 0; i < size(); ++i) known.insert(getItemName(item(i)));
  std::erase_if(records, [&](const auto& r) { return known.contains(std::u16string(textOf(r->qualifiedName))); });
  for (const auto& record : records) add(*record);
  haveAllTables_ = true;
}

std::vector<ComPtr<IQETable>> CQETables::findOrAddTables(std::vector<Owned<DbTableInfo>> records) {
  const auto findTableOf = [&](const DbTableInfo& record) {
    return findExactly(textOf(record.qualifiedName), static_cast<QETableTypeEnum>(record.tableType));
  };
  std::vector<ComPtr<IQETable>> tables(records.size());
  std::vector<Owned<DbTableInfo>> unknown;
  std::vector<std::size_t> places;
  for (std::size_t i = 0; i < records.size(); ++i) {
    if ((tables[i] = findTableOf(*records[i]))) continue;
    unknown.push_back(std::move(records[i]));
    places.push_back(i);
  }
  connection_.tableSource().completeAliases(unknown);
  for (std::size_t i = 0; i < unknown.size(); ++i) {
    const auto listedTwice = findTableOf(*unknown[i]);
    tables[places[i]] = listedTwice ? listedTwice : add(*unknown[i]);
  }
  return tables;
}

ComPtr<IQETable> CQETables::add(const DbTableInfo& record) {
  const auto table = make<CQETable>(connection_, record);
  addObject(table.get());
  return table;
}

}  // namespace tv
