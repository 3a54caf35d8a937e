/*
 * Works out what a summary reports from two pieces of state, the operation and the summarized
 * field, and stores none of the results. The operation picks the message for the name or
 * description and decides whether type, size, attributes and precision come from the field or from
 * the operation itself. The getters ask the field anew at each call, so a change to it or to the
 * operation shows in the next answer. The two setters guard that state: one refuses the empty
 * operation, the other a chain of summaries that leads back to itself.
 */
#include "session/tables/cqe_summary_field.h"

#include "core/getters.h"
#include "core/messages.h"
#include "core/texts.h"
#include "core/value_types.h"

namespace tv {

namespace {

// The texts of the operations follow these, in the order of their numbers.
constexpr std::uint32_t beforeNames = 101;
// An operation numbered 3, for example, has its name in message 104 and its description in message
// 114.
constexpr std::uint32_t beforeDescriptions = 111;

}  // namespace

std::u16string CQESummaryField::operationText(std::uint32_t messageBefore) const {
  // The setter refuses only QESummaryOp_None, so other numbers outside the enumeration can get
  // here. They give an empty text rather than the message that happens to lie at that number.
  const bool isKnown = operation_ >= QESummaryOp_Sum && operation_ <= QESummaryOp_PopVariance;
  return isKnown ? loadMessageString(messageBefore + operation_) : std::u16string();
}

HRESULT CQESummaryField::get_Name(BSTR* name) {
  return method([&] {
    const std::u16string operation = operationText(beforeNames);
    // Without a text for the operation the whole name is empty, not the field's name in bare
    // brackets.
    if (operation.empty()) return getter(name, operation);
    return getter(name, operation + u'(' + ask(field_.get(), &IQEField::get_FullName) + u')');
  });
}

HRESULT CQESummaryField::get_Description(BSTR* description) {
  return method([&] {
    const std::u16string field = ask(field_.get(), &IQEField::get_FullName);
    // Both parts are needed: a field without a full name or an operation without a text leaves the
    // description empty, so no template is returned with its argument unfilled.
    std::u16string text = field.empty() ? std::u16string() : operationText(beforeDescriptions);
    if (!text.empty()) SubstituteMessageArguments(text, {&field, 1});
    return getter(description, text);
  });
}

HRESULT CQESummaryField::get_IsConstant(VARIANT_BOOL* isConstant) {
  return getter(isConstant, ask(field_.get(), &IQEField::get_IsConstant));
}

QEValueTypeEnum CQESummaryField::dataType() const {
  switch (operation_) {
    case QESummaryOp_Average:
    case QESummaryOp_Max:
    case QESummaryOp_Min:
      return ask(field_.get(), &IQEField::get_DataType, QEUnknownValue);
    case QESummaryOp_Count:
    case QESummaryOp_DistinctCount:
      return QEInt32uValue;
    case QESummaryOp_Sum:
    case QESummaryOp_StandardDev:
    case QESummaryOp_PopStandardDev:
    case QESummaryOp_Variance:
    case QESummaryOp_PopVariance:
      return QENumberValue;
    default:
      return QEUnknownValue;
  }
}

HRESULT CQESummaryField::get_FieldSize(std::int32_t* size) {
  if (keepsForm()) return getter(size, ask(field_.get(), &IQEField::get_FieldSize));
  return getter(size, ValueTypeByteSize(dataType()));
}

HRESULT CQESummaryField::get_Attributes(std::int32_t* attributes) {
  return getter(attributes, keepsForm() ? ask(field_.get(), &IQEField::get_Attributes) : 0);
}

HRESULT CQESummaryField::get_Precision(std::int32_t* precision) {
  return getter(precision, keepsForm() ? ask(field_.get(), &IQEField::get_Precision) : 0);
}

HRESULT CQESummaryField::get_CanBeProcessedOnServer(VARIANT_BOOL* canBeProcessed) {
  return getter(canBeProcessed, ask(field_.get(), &IQEField::get_CanBeProcessedOnServer));
}

HRESULT CQESummaryField::put_CanBeProcessedOnServer(VARIANT_BOOL canBeProcessed) {
  // The setting is kept by the summarized field, where the getter reads it too, so it changes for
  // everyone who uses that field.
  if (field_) field_->put_CanBeProcessedOnServer(canBeProcessed);
  return S_OK;
}

HRESULT CQESummaryField::put_SummaryOperation(QESummaryOpTypeEnum operation) {
  if (operation == QESummaryOp_None) return report(E_INVALIDARG);
  operation_ = operation;
  return S_OK;
}

HRESULT CQESummaryField::put_SummarizedField(IQEField* field) {
  // A summary of itself would never end.
  for (auto inner = engineObject<CQESummaryField>(field); inner;
       inner = engineObject<CQESummaryField>(inner->field_.get()))
    if (inner.get() == this) return report(E_INVALIDARG);
  field_ = ComPtr<IQEField>(field);
  return S_OK;
}

}  // namespace tv
