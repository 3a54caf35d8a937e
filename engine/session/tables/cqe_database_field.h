#pragma once

#include <tvqe/tables.h>

#include "session/tables/described_field.h"
#include "session/tables/field_description.h"

namespace tv {

// A column of a table. The table is its parent in the object tree.
class CQEDatabaseField final : public DescribedField<EngineTreeObject<IQEDatabaseField, Persistent>, FieldDescription> {
 public:
  CQEDatabaseField(SessionLink session, IQETable& table, FieldDescription&& field)
      : DescribedField(std::move(session), std::move(field)), table_(table) {}

  HRESULT get_IsConstant(VARIANT_BOOL* isConstant) override;
  HRESULT get_FieldKind(QEFieldKindEnum* kind) override { return getter(kind, QEFieldKind_Database); }
  HRESULT get_FullName(BSTR* name) override { return getFullName(name, &table_); }
  HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) override {
    return getter(canBeProcessed, description_.canBeProcessedOnServer);
  }
  HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL canBeProcessed) override {
    return setter(description_.canBeProcessedOnServer, canBeProcessed == VARIANT_TRUE);
  }

  HRESULT get_table(IQETable** table) override { return getter(table, &table_); }
  HRESULT Update(IQEDatabaseField* field, QEChangeTypeEnum* change) override;

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  IQETable& table_;
};

}  // namespace tv
