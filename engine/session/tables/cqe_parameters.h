#pragma once

#include "core/collection.h"
#include "session/tables/cqe_parameter.h"

namespace tv {

// The parameters of a connection or, when a table is given, that table's own: those are its children
// in the object tree, and the list holds no references. Hosts can't add or remove any, but make new ones.
class CQEParameters final : public QEObjectCollectionWithNameLookup<IQEParameters, IQEParameter> {
 public:
  explicit CQEParameters(SessionLink session, IQETable* table = nullptr)
      : QEObjectCollectionWithNameLookup(std::move(session), {.readOnlyMembers = true, .holdsReferences = !table}),
        table_(table) {}

  HRESULT MakeParameterWithId(IQETable* table, BSTR id, BSTR name, BSTR description, QEParameterDirectionEnum direction,
                              QEValueTypeEnum type, std::int32_t size, std::int32_t attributes, VARIANT_BOOL isNullable,
                              VARIANT_BOOL allowsMultipleValues, VARIANT_BOOL allowsRanges, VARIANT defaultValue,
                              IQEParameter** parameter) override;

  // Makes a parameter at the end of the list. The list's own table goes before the given one.
  ComPtr<CQEParameter> makeParameter(ParameterDescription description, IQETable* table = nullptr);

  IQETable* table() const { return table_; }
  void forgetItems() override;
  void holdItems() override;

 protected:
  std::u16string getItemName(IQEParameter* parameter) const override;

 private:
  IQETable* table_;
};

}  // namespace tv
