#pragma once

#include <tvqe/fields.h>

struct IQERangeInfoNodes;

enum QERangeNodeTypeEnum : std::int32_t {
  QERange_UnspecifiedNode = 0,  // no condition
  QERange_AndNode = 1,
  QERange_OrNode = 2,
  QERange_FieldRangeNode = 3,  // one condition on a field
};

// An even number negates the operator before it.
enum QERangeOperatorEnum : std::int32_t {
  QESelectIfEqual = 1,
  QESelectIfNotEqual = 2,
  QESelectIfLessThan = 3,
  QESelectIfNotLessThan = 4,
  QESelectIfGreaterThan = 5,
  QESelectIfNotGreaterThan = 6,
  QESelectIfLike = 7,  // with * for any text and ? for one character, unless a backslash stands before them
  QESelectIfNotLike = 8,
  QESelectIfStartWith = 9,
  QESelectIfNotStartWith = 10,
  QESelectIfIsNull = 11,
  QESelectIfNotIsNull = 12,
};

// A condition on the rows of a query, or several of them joined by AND or OR.
struct IQERangeInfoNode : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D381E-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get_NodeType(QERangeNodeTypeEnum* type) = 0;
  virtual HRESULT put_NodeType(QERangeNodeTypeEnum type) = 0;
  virtual HRESULT get_Field(IQEField** field) = 0;
  virtual HRESULT put_Field(IQEField* field) = 0;
  virtual HRESULT get_Operator(QERangeOperatorEnum* rangeOperator) = 0;
  virtual HRESULT put_Operator(QERangeOperatorEnum rangeOperator) = 0;
  // A single value, an array of them, an IQERangeValue or another field. It is converted to the type of the
  // field, so set the field first.
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT put_Value(VARIANT value) = 0;
  virtual HRESULT get_ChildNodes(IQERangeInfoNodes** nodes) = 0;
  // Combine the node's condition with `criteria`. The node becomes an AND or OR node with both below it.
  virtual HRESULT AppendANDedCriteria(IQERangeInfoNode* criteria) = 0;
  virtual HRESULT AppendORedCriteria(IQERangeInfoNode* criteria) = 0;

  using Members =
      tv::Members<&IQERangeInfoNode::get_NodeType, &IQERangeInfoNode::put_NodeType, &IQERangeInfoNode::get_Field,
                  &IQERangeInfoNode::put_Field, &IQERangeInfoNode::get_Operator, &IQERangeInfoNode::put_Operator, 0,
                  &IQERangeInfoNode::get_Value, 0, &IQERangeInfoNode::put_Value, &IQERangeInfoNode::get_ChildNodes,
                  &IQERangeInfoNode::AppendANDedCriteria, &IQERangeInfoNode::AppendORedCriteria>;
};

struct IQERangeInfoNodes : IQEBase {
  using Parent = IQEBase;
  static constexpr GUID iid = tv::guid("210D381C-32A9-11D4-AAA2-00902741F1FC");

  virtual HRESULT get__NewEnum(IUnknown** enumerator) = 0;
  virtual HRESULT get_Item(std::int32_t index, IQERangeInfoNode** node) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(IQERangeInfoNode* node) = 0;
  virtual HRESULT Remove(VARIANT index) = 0;

  using Members = tv::Members<&IQERangeInfoNodes::get__NewEnum, &IQERangeInfoNodes::get_Item,
                              &IQERangeInfoNodes::get_Count, &IQERangeInfoNodes::Add, &IQERangeInfoNodes::Remove>;
};
