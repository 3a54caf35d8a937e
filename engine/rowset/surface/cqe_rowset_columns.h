#pragma once

#include <tvqe/rowset.h>

#include <optional>
#include <string>
#include <unordered_map>

#include "core/collection.h"
#include "core/getters.h"
#include "rowset/surface/cqe_rowset_column.h"

namespace tv {

inline std::u16string fullNameOf(IQERowsetColumn* column) {
  return ask(ask(column, &IQERowsetColumn::get_Field).get(), &IQEField::get_FullName);
}

// The columns of a rowset. They are found by their field's full name, or else by its plain name.
class CQERowsetColumns final : public QEObjectCollectionWithNameLookup<IQERowsetColumns, IQERowsetColumn, &fullNameOf> {
 public:
  // With an owner, the columns are its children in the object tree.
  explicit CQERowsetColumns(SessionLink session, QEConnectedObject* owner = nullptr)
      : QEObjectCollectionWithNameLookup(std::move(session), {.readOnlyMembers = true, .owner = owner}) {}

  HRESULT get_Item(VARIANT index, IQERowsetColumn** column) override;

  void addColumn(CQERowsetColumn* column);
  CQERowsetColumn& column(std::size_t position) const { return static_cast<CQERowsetColumn&>(*item(position)); }
  std::optional<std::size_t> findField(IUnknown* identity) const;

 private:
  std::unordered_map<std::u16string, std::size_t> byPlainName_;  // the last one of a name
  std::unordered_map<IUnknown*, std::size_t> byField_;
};

}  // namespace tv
