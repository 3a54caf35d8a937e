#pragma once

#include <tvqe/tables.h>

#include <string>

#include "session/tables/csimple_qe_tables.h"
#include "session/tables/described_field.h"
#include "session/tables/field_description.h"
#include "session/tables/table_source.h"

namespace tv {

// A formula that the server of a connection evaluates. The server is asked for the type of the result
// unless the host knew it.
class CQEExpressionField final : public DescribedField<EngineObject<IQEExpressionField, Persistent>, FieldDescription> {
 public:
  CQEExpressionField(TableConnection& connection, std::u16string_view text, FieldDescription field);
  ~CQEExpressionField() override;

  HRESULT get_IsConstant(VARIANT_BOOL* isConstant) override { return getter(isConstant, false); }
  HRESULT get_DataType(QEValueTypeEnum* type) override;
  HRESULT get_FieldSize(std::int32_t* size) override;
  HRESULT get_FieldKind(QEFieldKindEnum* kind) override { return getter(kind, QEFieldKind_Expression); }
  HRESULT get_FullName(BSTR* name) override { return get_Name(name); }
  HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) override { return getter(canBeProcessed, true); }
  HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL) override { return S_OK; }  // nobody else could

  HRESULT get_Connection(IQEConnection** connection) override { return getter(connection, publicConnection_); }
  HRESULT get_Tables(IQETables** tables) override { return getter(tables, tables_); }
  HRESULT get_ExpressionText(BSTR* text) override { return getter(text, text_); }
  HRESULT get_IsParsed(VARIANT_BOOL* isParsed) override { return getter(isParsed, isParsed_); }
  HRESULT Parse() override;

  const std::u16string& name() const { return description_.name; }
  void setConnection(TableConnection& connection);

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  TableConnection* connection_;
  ComPtr<IQEConnection> publicConnection_;
  std::u16string text_;
  bool isParsed_;
  const ComPtr<CSimpleQETables> tables_;
};

}  // namespace tv
