#pragma once

#include <tvqe/tables.h>

#include "core/collection.h"
#include "core/getters.h"

namespace tv {

// Tables that whoever made the list has put into it: those below a table, those of an expression.
class CSimpleQETables final : public QEObjectCollectionWithNameLookup<IQETables, IQETable> {
 public:
  explicit CSimpleQETables(SessionLink session)
      : QEObjectCollectionWithNameLookup(std::move(session), {.allowDuplicateNames = true}) {}

  HRESULT Refresh() override { return E_NOTIMPL; }

 protected:
  std::u16string getItemName(IQETable* table) const override { return ask(table, &IQETable::get_QualifiedName); }
};

}  // namespace tv
