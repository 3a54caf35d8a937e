#include "criteria/cqe_join_node.h"
#include "criteria/cqe_link.h"
#include "criteria/cqe_link_node.h"
#include "criteria/cqe_range_info_node.h"
#include "criteria/cqe_sort_field.h"
#include "query/cqe_top_n_info.h"
#include "saving/saved_record.h"
#include "session/cqe_session.h"

namespace tv {

RecordKind CQERangeInfoNode::recordKind() const { return {tag::rangeInfoNode}; }

void CQERangeInfoNode::keep(SavedRecord& record) {
  record.value(u"NodeType", nodeType_, enumNames::rangeNodeTypes);
  switch (nodeType_) {
    case QERange_AndNode:
    case QERange_OrNode:
      record.parts(
          {tag::rangeInfoNodes, tag::rangeInfoNode}, savedItems(&childNodes()),
          [&] { return make<CQERangeInfoNode>(sessionLink()); },
          [&](const auto& node) { childNodes().addObject(node.get()); });
      break;
    case QERange_FieldRangeNode:
      record.reference(u"Field", condition_.field);
      record.value(u"Operator", condition_.rangeOperator, enumNames::rangeOperators);
      record.value(tag::value, condition_.value);
      break;
    default:
      throw QEException(record.isLoading() ? E_UNEXPECTED : E_INVALIDARG);
  }
}

RecordKind CQESortField::recordKind() const { return {tag::sortField}; }

void CQESortField::keep(SavedRecord& record) {
  record.reference(u"Field", field_);
  record.value(u"Ascending", isAscending_);
}

RecordKind CQETopNInfo::recordKind() const { return {tag::topNInfo, 2306}; }

// Older records are empty.
void CQETopNInfo::keep(SavedRecord& record) {
  if (!record.since(2306)) return;
  record.reference(u"GroupField", groupField_);
  record.reference(u"SummaryField", summaryField_);
  record.value(u"DoTopN", doTopN_);
  record.value(u"NumberToDo", numberToDo_);
  record.value(u"IncludeTies", includeTies_);
  record.value(u"IncludeOthers", includeOthers_);
}

// ---- Joins ----

RecordKind CQELink::recordKind() const { return {tag::link, 2305}; }

Persistent* CQELink::savedWithin() { return sessionOf(*this); }

void CQELink::keep(SavedRecord& record) {
  record.reference(u"FromField", fromField_);
  record.reference(u"ToField", toField_);
  record.value(u"LinkOperator", operator_, enumNames::linkOperators);
  record.value(u"JoinType", joinType_, enumNames::joinTypes);
  if (record.since(2305)) record.value(u"TableJoinEnforced", enforced_, enumNames::joinEnforcements);
}

RecordKind CQEJoinNode::recordKind() const { return {tag::joinNode}; }

void CQEJoinNode::keep(SavedRecord& record) {
  const auto newNode = [&] { return make<CQEJoinNode>(sessionLink()); };
  record.value(u"JoinType", joinType_, enumNames::joinTypes);
  record.value(u"TableJoinEnforced", enforced_, enumNames::joinEnforcements);
  record.reference(u"FromTable", fromTable_);
  record.reference(u"ToTable", toTable_);
  record.part(u"HasFromSubTree", fromSubTree_, newNode);
  record.part(u"HasToSubTree", toSubTree_, newNode);
  record.part(u"HasLinks", links_, [&] { return make<CQELinkNode>(sessionLink()); });
}

RecordKind CQELinkNode::recordKind() const { return {tag::linkNode}; }

void CQELinkNode::keep(SavedRecord& record) {
  record.value(u"LinkOperator", operator_, enumNames::linkOperators);
  for (Operand* const operand : {&from_, &to_}) {
    record.value(u"OperandType", operand->type, {});
    record.reference(u"Field", operand->field);
    record.value(tag::value, operand->value);
    record.part(u"HasSubTree", operand->subTree, [&] { return make<CQELinkNode>(sessionLink()); });
  }
}

}  // namespace tv
