#pragma once

#include "core/collection.h"
#include "session/tables/cqe_parameter.h"

namespace tv {

// The parameters of a connection or, when a table is given, that table's own. Hosts can't add or remove any,
// but make new ones.
class CQEParameters final
    : public QEObjectCollectionWithNameLookup<IQEParameters, IQEParameter, &IQEParameter::get_Name> {
 public:
  explicit CQEParameters(SessionLink session) : CQEParameters(std::move(session), nullptr, nullptr) {}
  template <class Table>
  CQEParameters(SessionLink session, Table& table) : CQEParameters(std::move(session), &table, &table) {}

  HRESULT MakeParameterWithId(IQETable* table, BSTR id, BSTR name, BSTR description, QEParameterDirectionEnum direction,
                              QEValueTypeEnum type, std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                              VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                              IQEParameter** parameter) override;

  // Makes a parameter at the end of the list. The list's own table goes before the given one.
  ComPtr<CQEParameter> makeParameter(ParameterDescription description, IQETable* table = nullptr);

 private:
  CQEParameters(SessionLink session, IQETable* table, QEConnectedObject* owner)
      : QEObjectCollectionWithNameLookup(std::move(session), {.readOnlyMembers = true, .owner = owner}),
        table_(table) {}

  IQETable* const table_;
};

}  // namespace tv
