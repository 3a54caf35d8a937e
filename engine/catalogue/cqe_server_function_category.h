#pragma once

#include "catalogue/cqe_server_function.h"

namespace tv {

class CQEServerFunctionCategory final : public EngineObject<IQEServerFunctionCategory> {
 public:
  CQEServerFunctionCategory(SessionLink session, const DbServerFunctionCategory& category);

  HRESULT get_Name(BSTR* name) override { return getter(name, name_); }
  HRESULT get_ServerFunctions(IQEServerFunctions** functions) override { return getter(functions, functions_); }

 private:
  const std::u16string name_;
  const ComPtr<CQEServerFunctions> functions_;
};

class CQEServerFunctionCategories final
    : public QEObjectCollectionWithNameLookup<IQEServerFunctionCategories, IQEServerFunctionCategory,
                                              &IQEServerFunctionCategory::get_Name> {
 public:
  CQEServerFunctionCategories(SessionLink session, const DbServerFunctionInfoList& list);
};

}  // namespace tv
