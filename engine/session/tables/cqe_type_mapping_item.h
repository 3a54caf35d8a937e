#pragma once

#include <tvqe/driver_records.h>
#include <tvqe/fields.h>

#include <string>

#include "core/object_base.h"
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

}  // namespace tv
