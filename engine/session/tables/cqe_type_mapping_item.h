#pragma once

#include <tvqe/driver_records.h>
#include <tvqe/fields.h>

#include <string>

#include "core/collection.h"
#include "driverkit/records.h"

namespace tv {

class CQETypeMappingItem final : public EngineObject<IQETypeMappingItem> {
 public:
  CQETypeMappingItem(SessionLink session, const DbServerFunctionArgument& mapping)
      : EngineObject(std::move(session)),
        nativeTypeName_(textOf(mapping.name)),
        mappedType_(static_cast<QEValueTypeEnum>(mapping.valueType)) {}

  HRESULT get_NativeTypeName(BSTR* name) override { return getter(name, nativeTypeName_); }
  HRESULT get_MappedType(QEValueTypeEnum* type) override { return getter(type, mappedType_); }

 private:
  const std::u16string nativeTypeName_;
  const QEValueTypeEnum mappedType_;
};

// What a server function returns for each native type of the argument that decides.
class CQETypeMappingItems final : public QEObjectCollectionWithNameLookup<IQETypeMappingItems, IQETypeMappingItem,
                                                                          &IQETypeMappingItem::get_NativeTypeName> {
 public:
  CQETypeMappingItems(SessionLink session, const DbTypeMappingList& mappings)
      : QEObjectCollectionWithNameLookup(std::move(session), readOnlyCollection) {
    for (std::uint32_t i = 0; i < mappings.count; ++i)
      if (mappings.items[i]) addObject(make<CQETypeMappingItem>(sessionLink(), *mappings.items[i]).get());
  }
};

}  // namespace tv
