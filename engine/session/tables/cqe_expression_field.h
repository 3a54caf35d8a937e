#pragma once

#include <tvqe/tables.h>

#include <string>

#include "session/cqe_connection.h"
#include "session/tables/csimple_qe_tables.h"
#include "session/tables/field_description.h"

namespace tv {

// A formula that the server of a connection evaluates. The server is asked for the type of the result
// unless the host knew it.
class CQEExpressionField final : public EngineObject<IQEExpressionField> {
 public:
  CQEExpressionField(CQEConnection& connection, std::u16string_view text, FieldDescription field);
  ~CQEExpressionField() override;

  HRESULT get_Name(BSTR* name) override { return getter(name, field_.name); }
  HRESULT get_Description(BSTR* description) override { return getter(description, field_.description); }
  HRESULT get_IsConstant(VARIANT_BOOL* isConstant) override { return getter(isConstant, false); }
  HRESULT get_DataType(QEValueTypeEnum* type) override;
  HRESULT get_FieldSize(std::int32_t* size) override;
  HRESULT get_FieldKind(QEFieldKindEnum* kind) override { return getter(kind, QEFieldKind_Expression); }
  HRESULT get_FullName(BSTR* name) override { return get_Name(name); }
  HRESULT get_Attributes(std::int32_t* attributes) override { return getter(attributes, field_.attributes); }
  HRESULT get_Precision(std::int32_t* precision) override { return getter(precision, field_.precision); }
  HRESULT get_Id(BSTR* id) override { return getter(id, field_.id); }
  HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) override { return getter(canBeProcessed, true); }
  HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL) override { return S_OK; }  // nobody else could

  HRESULT get_Connection(IQEConnection** connection) override { return getter(connection, connection_); }
  HRESULT get_Tables(IQETables** tables) override { return getter(tables, tables_); }
  HRESULT get_ExpressionText(BSTR* text) override { return getter(text, text_); }
  HRESULT get_IsParsed(VARIANT_BOOL* isParsed) override { return getter(isParsed, isParsed_); }
  HRESULT Parse() override;

  const std::u16string& name() const { return field_.name; }

 private:
  const ComPtr<CQEConnection> connection_;
  const std::u16string text_;
  FieldDescription field_;
  bool isParsed_;
  const ComPtr<CSimpleQETables> tables_;
};

}  // namespace tv
