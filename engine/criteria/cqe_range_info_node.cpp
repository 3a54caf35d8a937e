/*
 * Implements a criteria node that is either a condition on a field or an And or Or over child
 * nodes. The condition properties work only on a condition and the child list only on an And or Or
 * node. Appending may turn the node itself into a logical one; its former content then moves into
 * a new first child, so the caller's pointer stays the root of the grown tree.
 */
#include "criteria/cqe_range_info_node.h"

#include "core/getters.h"
#include "core/value_types.h"
#include "criteria/range_info_walks.h"

namespace tv {

HRESULT CQERangeInfoNode::notAvailable(std::source_location place) const {
  return report(QE_E_NOT_AVAILABLE, message::propertyNotAvailable, {}, place);
}

HRESULT CQERangeInfoNode::put_NodeType(QERangeNodeTypeEnum type) {
  if (type == nodeType_) return S_OK;
  // This check comes after the comparison, so putting the current type succeeds even on a locked
  // node. A list that is empty doesn't lock the type.
  if (isMadeByAppend_ || (childNodes_ && childNodes_->size() > 0))
    return report(QE_E_READ_ONLY, message::readOnlyProperty);
  // Going from a condition to And and back loses the field, operator and value.
  if (type == QERange_FieldRangeNode) childNodes_ = nullptr;
  else condition_ = {};
  nodeType_ = type;
  return S_OK;
}

// ---- The condition ----

HRESULT CQERangeInfoNode::get_Field(IQEField** field) {
  if (!isCondition()) return notAvailable();
  if (!field) return report(E_POINTER);
  condition_.field.copyTo(field);
  // StatesNothing looks for this E_FAIL together with a null field to find conditions without a
  // field.
  return condition_.field ? S_OK : report(E_FAIL);
}

HRESULT CQERangeInfoNode::put_Field(IQEField* field) {
  if (!isCondition()) return notAvailable();
  if (!field) return report(E_POINTER);
  condition_.field = ComPtr<IQEField>(field);
  return S_OK;
}

HRESULT CQERangeInfoNode::get_Operator(QERangeOperatorEnum* rangeOperator) {
  return isCondition() ? getter(rangeOperator, condition_.rangeOperator) : notAvailable();
}

HRESULT CQERangeInfoNode::put_Operator(QERangeOperatorEnum rangeOperator) {
  if (!isCondition()) return notAvailable();
  condition_.rangeOperator = rangeOperator;
  return S_OK;
}

HRESULT CQERangeInfoNode::get_Value(VARIANT* value) {
  return isCondition() ? getter(value, condition_.value) : notAvailable();
}

HRESULT CQERangeInfoNode::put_Value(VARIANT value) {
  if (!isCondition()) return notAvailable();
  return method([&] {
    Variant copy;
    // What a by-reference value points to is gone after the call.
    ThrowIfFailed(VariantCopyInd(&copy, &value));
    // From here the old value is gone: a conversion that throws leaves the condition with an empty
    // value.
    condition_.value.clear();
    // put_Field doesn't convert a value that is already held, so a value must be put after its
    // field to take the field's type.
    const QEValueTypeEnum type = ask(condition_.field.get(), &IQEField::get_DataType, QEUnknownValue);
    condition_.value = type == QEUnknownValue ? std::move(copy) : ConvertComparedValue(type, std::move(copy));
  });
}

// ---- Nodes below ----

CQERangeInfoNodes& CQERangeInfoNode::childNodes() {
  if (!childNodes_) childNodes_ = make<CQERangeInfoNodes>(sessionLink());
  return *childNodes_;
}

HRESULT CQERangeInfoNode::get_ChildNodes(IQERangeInfoNodes** nodes) {
  if (nodeType_ != QERange_AndNode && nodeType_ != QERange_OrNode) return notAvailable();
  return method([&] {
    childNodes();
    return assignOut(nodes, childNodes_);
  });
}

HRESULT CQERangeInfoNode::append(QERangeNodeTypeEnum type, IQERangeInfoNode* criteria) {
  if (!criteria) return report(E_POINTER);
  return method([&] {
    // With b appended by And, condition a becomes And(a, b); appending c by Or then gives
    // Or(And(a, b), c).
    if (nodeType_ != type) moveContentDown(type);
    // And(c, d) appended to And(a, b) gives And(a, b, c, d). childNodesOf returns a separate list,
    // so a node can even be appended to itself without an endless loop.
    if (ask(criteria, &IQERangeInfoNode::get_NodeType, QERange_FieldRangeNode) != type) {
      childNodes().addObject(criteria);
      return;
    }
    // Nodes that join in the same way become one.
    for (const auto& node : childNodesOf(criteria)) childNodes().addObject(node.get());
  });
}

// The new list and child are made and joined before this node is touched, so a failure there
// leaves it unchanged.
void CQERangeInfoNode::moveContentDown(QERangeNodeTypeEnum type) {
  auto nodes = make<CQERangeInfoNodes>(sessionLink());
  const auto child = make<CQERangeInfoNode>(sessionLink());
  nodes->addObject(child.get());
  child->isMadeByAppend_ = true;
  child->nodeType_ = std::exchange(nodeType_, type);
  child->condition_ = std::exchange(condition_, {});
  child->childNodes_ = std::exchange(childNodes_, std::move(nodes));
}

}  // namespace tv
