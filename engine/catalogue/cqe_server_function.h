#pragma once

#include <tvqe/server_functions.h>

#include <string>

#include "core/collection.h"
#include "driverkit/records.h"
#include "session/tables/cqe_type_mapping_item.h"

namespace tv {

// These objects hold what the driver told once, and need neither it nor the connection any more.

class CQEServerFunctionArgument final : public EngineObject<IQEServerFunctionArgument> {
 public:
  CQEServerFunctionArgument(SessionLink session, const DbServerFunctionArgument& argument)
      : EngineObject(std::move(session)),
        name_(textOf(argument.name)),
        dataType_(static_cast<QEValueTypeEnum>(argument.valueType)) {}

  HRESULT get_Name(BSTR* name) override { return getter(name, name_); }
  HRESULT get_DataType(QEValueTypeEnum* type) override { return getter(type, dataType_); }

 private:
  const std::u16string name_;
  const QEValueTypeEnum dataType_;
};

using CQEServerFunctionArguments =
    QEObjectCollectionWithNameLookup<IQEServerFunctionArguments, IQEServerFunctionArgument,
                                     &IQEServerFunctionArgument::get_Name>;

class CQEServerFunction final : public EngineObject<IQEServerFunction> {
 public:
  CQEServerFunction(SessionLink session, const DbServerFunctionInfo& function, std::u16string_view categoryName);

  HRESULT get_Name(BSTR* name) override { return getter(name, name_); }
  HRESULT get_ReturnType(QEValueTypeEnum* type) override { return getter(type, returnType_); }
  HRESULT get_Arguments(IQEServerFunctionArguments** arguments) override { return getter(arguments, arguments_); }
  HRESULT get_Attributes(std::int32_t* attributes) override { return getter(attributes, attributes_); }
  HRESULT get_TypeMappingInfo(IQETypeMappingItems** mappings) override;
  HRESULT get_TypeMappingArgumentIndex(std::int32_t* index) override { return getter(index, typeMappingArgument_); }
  HRESULT get_CategoryName(BSTR* name) override { return getter(name, categoryName_); }

 private:
  const std::u16string categoryName_;
  const std::u16string name_;
  const QEValueTypeEnum returnType_;
  const std::int32_t attributes_;
  const ComPtr<CQEServerFunctionArguments> arguments_;
  ComPtr<CQETypeMappingItems> typeMapping_;
  std::int32_t typeMappingArgument_ = 0;
};

class CQEServerFunctions final
    : public QEObjectCollectionWithNameLookup<IQEServerFunctions, IQEServerFunction, &IQEServerFunction::get_Name> {
 public:
  explicit CQEServerFunctions(SessionLink session)
      : QEObjectCollectionWithNameLookup(std::move(session), readOnlyCollection) {}
};

}  // namespace tv
