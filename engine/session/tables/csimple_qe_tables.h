#pragma once

#include <tvqe/tables.h>

#include "core/collection.h"

namespace tv {

// Tables that whoever made the list has put into it: those below a table, those of an expression.
class CSimpleQETables final
    : public QEObjectCollectionWithNameLookup<IQETables, IQETable, &IQETable::get_QualifiedName> {
 public:
  explicit CSimpleQETables(SessionLink session)
      : QEObjectCollectionWithNameLookup(std::move(session), {.allowDuplicateNames = true}) {}

  HRESULT Refresh() override { return E_NOTIMPL; }
};

}  // namespace tv
