/*
 * Holds one node of a link tree: an operator and two operands, from and to. An operand is a field,
 * a literal or another link node, and its type tells which. The put methods of both sides share
 * static helpers that switch the type first and store the content second, so putting a field,
 * value or subtree also sets the operand type. The get methods read the member directly and don't
 * check the type.
 */
#pragma once

#include <tvqe/joins.h>

#include "core/object_base.h"
#include "core/persistent.h"

namespace tv {

class CQELinkNode final : public EngineObject<IQELinkNode>, public SavedPart {
 public:
  explicit CQELinkNode(SessionLink session) : EngineObject(std::move(session)) {}

  HRESULT get_LinkOperator(QELinkOperatorEnum* linkOperator) override { return getter(linkOperator, operator_); }
  HRESULT put_LinkOperator(QELinkOperatorEnum linkOperator) override { return setter(operator_, linkOperator); }
  HRESULT get_FromOperandType(QELinkOperandTypeEnum* type) override { return getter(type, from_.type); }
  HRESULT put_FromOperandType(QELinkOperandTypeEnum type) override { return putType(from_, type); }
  HRESULT get_ToOperandType(QELinkOperandTypeEnum* type) override { return getter(type, to_.type); }
  HRESULT put_ToOperandType(QELinkOperandTypeEnum type) override { return putType(to_, type); }
  HRESULT get_FromField(IQEField** field) override { return objectGetter(field, from_.field); }
  HRESULT put_FromField(IQEField* field) override { return putField(from_, field); }
  HRESULT get_ToField(IQEField** field) override { return objectGetter(field, to_.field); }
  HRESULT put_ToField(IQEField* field) override { return putField(to_, field); }
  HRESULT get_FromValue(VARIANT* value) override { return getter(value, from_.value); }
  HRESULT put_FromValue(VARIANT value) override { return putValue(from_, value); }
  HRESULT get_ToValue(VARIANT* value) override { return getter(value, to_.value); }
  HRESULT put_ToValue(VARIANT value) override { return putValue(to_, value); }
  HRESULT get_FromSubTree(IQELinkNode** node) override { return objectGetter(node, from_.subTree); }
  HRESULT put_FromSubTree(IQELinkNode* node) override { return putSubTree(from_, node); }
  HRESULT get_ToSubTree(IQELinkNode** node) override { return objectGetter(node, to_.subTree); }
  HRESULT put_ToSubTree(IQELinkNode* node) override { return putSubTree(to_, node); }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  // Holds only what its type names.
  struct Operand {
    QELinkOperandTypeEnum type = QELinkUnknownOperand;
    ComPtr<IQEField> field{};
    Variant value{};
    ComPtr<IQELinkNode> subTree{};
  };

  // A new type replaces the whole operand, so whatever the former type held is released; putting
  // the same type again keeps the content. For example, a field operand that is told to be a
  // subtree has neither a field nor a subtree afterwards.
  static HRESULT putType(Operand& operand, QELinkOperandTypeEnum type) {
    if (operand.type != type) operand = {type};
    return S_OK;
  }
  // The type must go first, because putType may clear the operand and would wipe a field stored
  // before it. A null field still makes this a field operand.
  static HRESULT putField(Operand& operand, IQEField* field) {
    putType(operand, QELinkFieldOperand);
    return setter(operand.field, field);
  }
  static HRESULT putSubTree(Operand& operand, IQELinkNode* node) {
    putType(operand, QELinkSubtreeOperand);
    return setter(operand.subTree, node);
  }
  // If the copy fails, the operand is still a literal, but its value is a VT_ERROR that carries
  // the failure code.
  static HRESULT putValue(Operand& operand, const VARIANT& value);

  QELinkOperatorEnum operator_ = QEUnknownLink;
  Operand from_;
  Operand to_;
};

}  // namespace tv
