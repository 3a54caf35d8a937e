/*
 * Walks criteria trees for the code that converts, copies or examines them. childNodesOf reads the
 * children of one node, statedNodesOf drops those that state nothing, and the two recursive walks
 * build on that to list conditions or to find Or nodes and null tests. The level they pass down
 * stops a tree that holds itself.
 */
#include "criteria/range_info_walks.h"

#include "core/getters.h"

namespace tv {

bool StatesNothing(IQERangeInfoNode* node) {
  switch (ask(node, &IQERangeInfoNode::get_NodeType, QERange_FieldRangeNode)) {
    case QERange_AndNode:
    case QERange_OrNode:
      // This holds even for an empty And or Or node, so statedNodesOf keeps it.
      return false;
    case QERange_FieldRangeNode: {
      ComPtr<IQEField> field;
      // Any other failure doesn't count as stating nothing: the node stays in, and its error can
      // come up when it is used.
      return node->get_Field(field.put()) == E_FAIL && !field;
    }
    default:
      return true;
  }
}

std::vector<ComPtr<IQERangeInfoNode>> childNodesOf(IQERangeInfoNode* node) {
  ComPtr<IQERangeInfoNodes> list;
  std::int32_t count = 0;
  ThrowIfFailed(node->get_ChildNodes(list.put()));
  if (!list) throw QEException(E_UNEXPECTED);
  ThrowIfFailed(list->get_Count(&count));
  std::vector<ComPtr<IQERangeInfoNode>> nodes;
  for (std::int32_t i = 0; i < count; ++i) {
    ThrowIfFailed(list->get_Item(i, nodes.emplace_back().put()));
    // Success with a null node is refused too, so callers can use each node without a check.
    if (!nodes.back()) throw QEException(E_UNEXPECTED);
  }
  return nodes;
}

std::vector<ComPtr<IQERangeInfoNode>> statedNodesOf(IQERangeInfoNode* node) {
  auto nodes = childNodesOf(node);
  // Tests the children only; the node passed in and deeper levels are left to the caller.
  std::erase_if(nodes, [](const auto& child) { return StatesNothing(child.get()); });
  return nodes;
}

namespace {

void collectConditions(IQERangeInfoNode* node, std::vector<ComPtr<IQERangeInfoNode>>& conditions, int level) {
  switch (ask(node, &IQERangeInfoNode::get_NodeType, QERange_AndNode)) {
    case QERange_AndNode:
    case QERange_OrNode:
      for (const auto& child : statedNodesOf(node)) collectConditions(child.get(), conditions, nextTreeLevel(level));
      break;
    case QERange_FieldRangeNode:
      // A root condition is listed even if it has no field, as only children are filtered.
      conditions.emplace_back(node);
      break;
    case QERange_UnspecifiedNode:
      // Only the root can be such a node here. It gives no conditions, whereas findFeatures throws
      // for it.
      break;
  }
}

void findFeatures(IQERangeInfoNode* node, RangeInfoFeatures& features, int level) {
  switch (ask(node, &IQERangeInfoNode::get_NodeType, QERange_AndNode)) {
    case QERange_OrNode:
      features.hasOrNode = true;
      [[fallthrough]];
    case QERange_AndNode:
      for (const auto& child : statedNodesOf(node)) findFeatures(child.get(), features, nextTreeLevel(level));
      return;
    case QERange_FieldRangeNode: {
      const QERangeOperatorEnum rangeOperator = ask(node, &IQERangeInfoNode::get_Operator, QESelectIfEqual);
      if (rangeOperator == QESelectIfIsNull || rangeOperator == QESelectIfNotIsNull) features.hasNullTest = true;
      return;
    }
    default:
      throw QEException(E_INVALIDARG);
  }
}

}  // namespace

std::vector<ComPtr<IQERangeInfoNode>> conditionsOf(IQERangeInfoNode* criteria) {
  std::vector<ComPtr<IQERangeInfoNode>> conditions;
  // Null criteria are valid and give an empty list.
  if (criteria) collectConditions(criteria, conditions, 0);
  return conditions;
}

RangeInfoFeatures FindRangeInfoFeatures(IQERangeInfoNode* criteria) {
  RangeInfoFeatures features;
  if (criteria) findFeatures(criteria, features, 0);
  return features;
}

}  // namespace tv
