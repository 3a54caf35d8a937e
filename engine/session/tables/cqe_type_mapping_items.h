#pragma once

#include "core/collection.h"
#include "core/getters.h"
#include "session/tables/cqe_type_mapping_item.h"

namespace tv {

// What a server function returns for each native type of the argument that decides.
class CQETypeMappingItems final : public QEObjectCollectionWithNameLookup<IQETypeMappingItems, IQETypeMappingItem> {
 public:
  CQETypeMappingItems(SessionLink session, const DbTypeMappingList& mappings)
      : QEObjectCollectionWithNameLookup(std::move(session), {.readOnlyMembers = true}) {
    for (std::uint32_t i = 0; i < mappings.count; ++i)
      if (mappings.items[i]) addObject(make<CQETypeMappingItem>(sessionLink(), *mappings.items[i]).get());
  }

 protected:
  std::u16string getItemName(IQETypeMappingItem* item) const override {
    return ask(item, &IQETypeMappingItem::get_NativeTypeName);
  }
};

}  // namespace tv
