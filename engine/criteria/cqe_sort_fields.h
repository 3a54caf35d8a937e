#pragma once

#include <tvqe/query.h>

#include "core/collection.h"

namespace tv {

inline std::u16string nameOfSortedField(IQESortField* item) {
  return ask(ask(item, &IQESortField::get_Field).get(), &IQEField::get_Name);
}

// The order of a query's rows. A field may stand in it several times.
class CQESortFields final : public QEObjectCollectionWithNameLookup<IQESortFields, IQESortField, nameOfSortedField> {
 public:
  explicit CQESortFields(SessionLink session)
      : QEObjectCollectionWithNameLookup(std::move(session), {.allowDuplicateNames = true, .keepsNamesakes = true}) {}

  HRESULT Add(IQEField* field, VARIANT_BOOL ascending) override;
  HRESULT Remove(VARIANT index) override;
  HRESULT GetSortInfo(VARIANT index, IQEField** field, VARIANT_BOOL* ascending) override;
};

}  // namespace tv
