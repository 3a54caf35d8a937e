#include "catalogue/cqe_server_function.h"

namespace tv {

CQEServerFunction::CQEServerFunction(SessionLink session, const DbServerFunctionInfo& function,
                                     std::u16string_view categoryName)
    : EngineObject(std::move(session)),
      categoryName_(categoryName),
      name_(textOf(function.name)),
      returnType_(static_cast<QEValueTypeEnum>(function.returnType)),
      attributes_(static_cast<std::int32_t>(function.attributes)),
      arguments_(make<CQEServerFunctionArguments>(sessionLink(), readOnlyCollection)) {
  for (std::uint32_t i = 0; i < function.argumentCount; ++i)
    if (const auto* argument = function.arguments[i])
      arguments_->addObject(make<CQEServerFunctionArgument>(sessionLink(), *argument).get());
  if (!function.typeMapping) return;
  typeMapping_ = make<CQETypeMappingItems>(sessionLink(), *function.typeMapping);
  typeMappingArgument_ = static_cast<std::int32_t>(function.typeMapping->argumentIndex);
}

HRESULT CQEServerFunction::get_TypeMappingInfo(IQETypeMappingItems** mappings) {
  if (!mappings) return report(E_POINTER);
  assignOut(mappings, typeMapping_);
  return typeMapping_ ? S_OK : report(E_FAIL);
}

}  // namespace tv
