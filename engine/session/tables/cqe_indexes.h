#pragma once

#include <tvqe/tables.h>

#include "core/collection.h"
#include "core/getters.h"

namespace tv {

class CQEIndexes final : public QEObjectCollectionWithNameLookup<IQEIndexes, IQEIndex> {
 public:
  using QEObjectCollectionWithNameLookup::QEObjectCollectionWithNameLookup;

 protected:
  std::u16string getItemName(IQEIndex* index) const override { return ask(index, &IQEIndex::get_Name); }
};

}  // namespace tv
