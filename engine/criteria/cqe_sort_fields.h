#pragma once

#include <tvqe/query.h>

#include "core/collection.h"
#include "core/getters.h"

namespace tv {

// The order of a query's rows. A field may stand in it several times.
class CQESortFields final : public QEObjectCollectionWithNameLookup<IQESortFields, IQESortField> {
 public:
  explicit CQESortFields(SessionLink session)
      : QEObjectCollectionWithNameLookup(std::move(session), {.allowDuplicateNames = true, .keepsNamesakes = true}) {}

  HRESULT Add(IQEField* field, VARIANT_BOOL ascending) override;
  HRESULT Remove(VARIANT index) override;
  HRESULT GetSortInfo(VARIANT index, IQEField** field, VARIANT_BOOL* ascending) override;

 protected:
  std::u16string getItemName(IQESortField* item) const override {
    return ask(ask(item, &IQESortField::get_Field).get(), &IQEField::get_Name);
  }
};

}  // namespace tv
