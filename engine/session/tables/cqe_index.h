#pragma once

#include <tvqe/driver_records.h>
#include <tvqe/tables.h>

#include <string>
#include <vector>

#include "core/collection.h"
#include "core/persistent.h"

namespace tv {

struct IndexDescription {
  std::u16string name;
  bool isPrimaryKey = false;
  bool hasUniqueValues = false;
  std::vector<std::u16string> fieldNames = {};

  bool operator==(const IndexDescription&) const = default;
};

IndexDescription describe(const DbIndexInfo& record);
IndexDescription describe(IQEIndex* index);  // throws QEException when its fields can't be had

// An index of a table, which is its parent in the object tree. It knows its fields by name, so they
// are always the table's fields of now.
class CQEIndex final : public EngineTreeObject<IQEIndex, Persistent> {
 public:
  CQEIndex(SessionLink session, IQETable& table, IndexDescription index)
      : EngineTreeObject(std::move(session)), table_(table), index_(std::move(index)) {}

  HRESULT get_table(IQETable** table) override { return getter(table, ComPtr<IQETable>(&table_)); }
  HRESULT get_Name(BSTR* name) override { return getter(name, index_.name); }
  HRESULT get_Fields(IQEFields** fields) override;
  HRESULT get_IsPrimaryKey(VARIANT_BOOL* isPrimaryKey) override { return getter(isPrimaryKey, index_.isPrimaryKey); }
  HRESULT get_HasUniqueValues(VARIANT_BOOL* isUnique) override { return getter(isUnique, index_.hasUniqueValues); }
  HRESULT Update(IQEIndex* index, VARIANT_BOOL* isChanged) override;

  // With the names of fields that the table doesn't have, such as expressions.
  const IndexDescription& description() const { return index_; }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  IQETable& table_;
  IndexDescription index_;
};

using CQEIndexes = QEObjectCollectionWithNameLookup<IQEIndexes, IQEIndex, &IQEIndex::get_Name>;

}  // namespace tv
