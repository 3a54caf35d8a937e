#pragma once

#include <tvqe/fields.h>

#include "core/collection.h"
#include "core/getters.h"

namespace tv {

// Fields of any kind.
class CQEFields final : public QEObjectCollectionWithNameLookup<IQEFields, IQEField> {
 public:
  using QEObjectCollectionWithNameLookup::QEObjectCollectionWithNameLookup;

 protected:
  std::u16string getItemName(IQEField* field) const override { return ask(field, &IQEField::get_Name); }
};

}  // namespace tv
