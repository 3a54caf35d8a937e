#pragma once

#include <tvqe/tables.h>

#include <string>
#include <unordered_map>

#include "core/collection.h"
#include "session/tables/table_source.h"

namespace tv {

// The tables of a connection: these and the list itself are its children in the object tree, so they stay
// for as long as any of them is referenced. A table asked for by name is fetched alone; whatever needs the whole list
// fetches that once.
class CQETables final : public QEObjectCollectionWithNameLookup<IQETables, IQETable, &IQETable::get_QualifiedName> {
 public:
  explicit CQETables(TableConnection& connection);

  HRESULT get__NewEnum(IUnknown** enumerator) override;
  HRESULT get_Item(VARIANT index, IQETable** table) override;
  HRESULT get_Count(std::int32_t* count) override;
  HRESULT Refresh() override;

  // Of a source that has made all its tables itself.
  void setComplete() { haveAllTables_ = true; }
  void forgetPlainNames() { qualifiedNames_.clear(); }

  // As get_Item finds it, but none unless a table of that name, in any letter case, is known already.
  ComPtr<IQETable> findKnown(std::u16string_view name);
  // For each record the known table with exactly its qualified name and type, or else a new one.
  std::vector<ComPtr<IQETable>> findOrAddTables(std::vector<Owned<DbTableInfo>> records);

 private:
  void fetchAll();
  ComPtr<IQETable> findInAnyCase(std::u16string_view name);
  ComPtr<IQETable> findExactly(std::u16string_view name, std::optional<QETableTypeEnum> type = {});
  ComPtr<IQETable> findOrFetch(const std::u16string& name);
  ComPtr<IQETable> add(const DbTableInfo& record);

  TableConnection& connection_;
  bool haveAllTables_ = false;
  // What the source said that other names mean. It may have changed since, so Refresh and the next logon forget them.
  std::unordered_map<std::u16string, std::u16string> qualifiedNames_;
};

}  // namespace tv
