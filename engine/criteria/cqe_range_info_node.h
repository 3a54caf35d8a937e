/*
 * Declares the node that criteria trees are built from, whose type decides whether its condition
 * or its child list is in use. Both Append methods share one helper and differ only in the type
 * they pass. A new node is a condition without a field, which counts as stating nothing until a
 * field is put.
 */
#pragma once

#include "core/persistent.h"
#include "criteria/cqe_range_info_nodes.h"

namespace tv {

class CQERangeInfoNode final : public EngineObject<IQERangeInfoNode, Persistent> {
 public:
  explicit CQERangeInfoNode(SessionLink session) : EngineObject(std::move(session)) {}

  HRESULT get_NodeType(QERangeNodeTypeEnum* type) override { return getter(type, nodeType_); }
  HRESULT put_NodeType(QERangeNodeTypeEnum type) override;
  HRESULT get_Field(IQEField** field) override;
  HRESULT put_Field(IQEField* field) override;
  HRESULT get_Operator(QERangeOperatorEnum* rangeOperator) override;
  HRESULT put_Operator(QERangeOperatorEnum rangeOperator) override;
  HRESULT get_Value(VARIANT* value) override;
  HRESULT put_Value(VARIANT value) override;
  HRESULT get_ChildNodes(IQERangeInfoNodes** nodes) override;
  HRESULT AppendANDedCriteria(IQERangeInfoNode* criteria) override { return append(QERange_AndNode, criteria); }
  HRESULT AppendORedCriteria(IQERangeInfoNode* criteria) override { return append(QERange_OrNode, criteria); }

  // ---- Saving, defined in saving/ ----
  RecordKind recordKind() const override;
  void keep(SavedRecord& record) override;

 private:
  struct Condition {
    ComPtr<IQEField> field;
    QERangeOperatorEnum rangeOperator = QESelectIfEqual;
    Variant value;
  };

  bool isCondition() const { return nodeType_ == QERange_FieldRangeNode; }
  // The default argument is evaluated where the call stands, so the report names the property that
  // was asked and not this helper.
  HRESULT notAvailable(std::source_location place = std::source_location::current()) const;
  CQERangeInfoNodes& childNodes();
  HRESULT append(QERangeNodeTypeEnum type, IQERangeInfoNode* criteria);
  // Afterwards this node has the given type and a single child with the former type, condition and
  // list.
  void moveContentDown(QERangeNodeTypeEnum type);

  QERangeNodeTypeEnum nodeType_ = QERange_FieldRangeNode;
  bool isMadeByAppend_ = false;  // then hosts can't change its type
  Condition condition_;
  ComPtr<CQERangeInfoNodes> childNodes_;  // made when first needed
};

}  // namespace tv
