#pragma once

#include "core/collection.h"
#include "session/tables/cqe_parameter.h"

namespace tv {

// The parameters of a connection or a table, which is the owner, or a list of a host's. Hosts can't add or remove any,
// but make new ones.
class CQEParameters final
    : public QEObjectCollectionWithNameLookup<IQEParameters, IQEParameter, &IQEParameter::get_Name> {
 public:
  explicit CQEParameters(SessionLink session, QEConnectedObject* owner = nullptr, IQETable* table = nullptr)
      : QEObjectCollectionWithNameLookup(std::move(session), {.readOnlyMembers = true, .owner = owner}),
        table_(table) {}

  HRESULT MakeParameterWithId(IQETable* table, BSTR id, BSTR name, BSTR description, QEParameterDirectionEnum direction,
                              QEValueTypeEnum type, std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                              VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                              IQEParameter** parameter) override;

  // Makes a parameter at the end of the list. The list's own table goes before the given one.
  ComPtr<CQEParameter> makeParameter(ParameterDescription description, IQETable* table = nullptr);

 private:
  IQETable* const table_;
};

}  // namespace tv
