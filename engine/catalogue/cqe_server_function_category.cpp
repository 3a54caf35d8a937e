#include "catalogue/cqe_server_function_category.h"

namespace tv {

CQEServerFunctionCategory::CQEServerFunctionCategory(SessionLink session, const DbServerFunctionCategory& category)
    : EngineObject(std::move(session)),
      name_(textOf(category.name)),
      functions_(make<CQEServerFunctions>(sessionLink())) {
  for (std::uint32_t i = 0; i < category.functionCount; ++i)
    if (const auto* function = category.functions[i])
      functions_->addObject(make<CQEServerFunction>(sessionLink(), *function, name_).get());
}

CQEServerFunctionCategories::CQEServerFunctionCategories(SessionLink session, const DbServerFunctionInfoList& list)
    : QEObjectCollectionWithNameLookup(std::move(session), readOnlyCollection) {
  for (std::uint32_t i = 0; i < list.categoryCount; ++i)
    if (const auto* category = list.categories[i])
      addObject(make<CQEServerFunctionCategory>(sessionLink(), *category).get());
}

}  // namespace tv
