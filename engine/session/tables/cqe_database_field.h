#pragma once

#include <tvqe/tables.h>

#include "core/object_base.h"
#include "session/tables/field_description.h"

namespace tv {

// A column of a table. The table is its parent in the object tree.
class CQEDatabaseField final : public EngineTreeObject<IQEDatabaseField> {
 public:
  CQEDatabaseField(SessionLink session, IQETable& table, FieldDescription field)
      : EngineTreeObject(std::move(session)), table_(table), field_(std::move(field)) {}

  HRESULT get_Name(BSTR* name) override { return getter(name, field_.name); }
  HRESULT get_Description(BSTR* description) override { return getter(description, field_.description); }
  HRESULT get_IsConstant(VARIANT_BOOL* isConstant) override;
  HRESULT get_DataType(QEValueTypeEnum* type) override { return getter(type, field_.type); }
  HRESULT get_FieldSize(std::int32_t* size) override { return getter(size, field_.size); }
  HRESULT get_FieldKind(QEFieldKindEnum* kind) override { return getter(kind, QEFieldKind_Database); }
  HRESULT get_FullName(BSTR* name) override;
  HRESULT get_Attributes(std::int32_t* attributes) override { return getter(attributes, field_.attributes); }
  HRESULT get_Precision(std::int32_t* precision) override { return getter(precision, field_.precision); }
  HRESULT get_Id(BSTR* id) override { return getter(id, field_.id); }
  HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) override {
    return getter(canBeProcessed, field_.canBeProcessedOnServer);
  }
  HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL canBeProcessed) override {
    field_.canBeProcessedOnServer = canBeProcessed == VARIANT_TRUE;
    return S_OK;
  }

  HRESULT get_table(IQETable** table) override { return getter(table, ComPtr<IQETable>(&table_)); }
  HRESULT Update(IQEDatabaseField* field, QEChangeTypeEnum* change) override;

 private:
  IQETable& table_;
  FieldDescription field_;
};

}  // namespace tv
