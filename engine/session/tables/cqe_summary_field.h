/*
 * Presents an operation over another field through the field interface, so a summary can be used
 * as a field and even be summarized in turn. The short getters answer here from the members, while
 * the others combine the operation with answers of the summarized field. Both dataType() and
 * keepsForm() sort the operations into groups, so a new operation has to be placed in each of
 * them.
 */
#pragma once

#include <tvqe/fields.h>

#include "core/object_base.h"
#include "core/persistent.h"

namespace tv {

// The sum, average, count or the like of another field.
class CQESummaryField final : public EngineObject<IQESummaryField, Persistent> {
 public:
  explicit CQESummaryField(SessionLink session) : EngineObject(std::move(session)) {}

  HRESULT get_Name(BSTR* name) override;
  HRESULT get_Description(BSTR* description) override;
  HRESULT get_IsConstant(VARIANT_BOOL* isConstant) override;
  HRESULT get_DataType(QEValueTypeEnum* type) override { return getter(type, dataType()); }
  HRESULT get_FieldSize(std::int32_t* size) override;
  HRESULT get_FieldKind(QEFieldKindEnum* kind) override { return getter(kind, QEFieldKind_SummaryField); }
  // The full name is the description, so a summary of a summary carries the inner one's whole
  // description within its own text.
  HRESULT get_FullName(BSTR* name) override { return get_Description(name); }
  HRESULT get_Attributes(std::int32_t* attributes) override;
  HRESULT get_Precision(std::int32_t* precision) override;
  HRESULT get_Id(BSTR* id) override { return getter(id, id_); }
  HRESULT get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) override;
  HRESULT put_CanBeProcessedOnServer(VARIANT_BOOL canBeProcessed) override;

  HRESULT get_SummaryOperation(QESummaryOpTypeEnum* operation) override { return getter(operation, operation_); }
  HRESULT put_SummaryOperation(QESummaryOpTypeEnum operation) override;
  HRESULT get_SummarizedField(IQEField** field) override { return objectGetter(field, field_); }
  HRESULT put_SummarizedField(IQEField* field) override;

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  Persistent* savedWithin() override;
  void keep(SavedRecord& record) override;

 private:
  std::u16string operationText(std::uint32_t messageBefore) const;
  // An operation that it doesn't list has the type QEUnknownValue.
  QEValueTypeEnum dataType() const;
  // Whether a result looks like the values it is made of.
  bool keepsForm() const { return operation_ >= QESummaryOp_Sum && operation_ <= QESummaryOp_Min; }

  // A new summary starts with a usable operation, and put_SummaryOperation() keeps
  // QESummaryOp_None out afterwards.
  QESummaryOpTypeEnum operation_ = QESummaryOp_Sum;
  ComPtr<IQEField> field_;
  std::u16string id_;  // only of files
};

}  // namespace tv
