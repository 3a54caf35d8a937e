/*
 * Turns a criteria tree into the nested records that drivers get. The walk is recursive: And and
 * Or nodes become records with a list of children, and conditions become records with an operator,
 * a field and a converted value. One walker serves the whole tree and keeps the session and tables
 * by reference, so it must not outlive the call that makes it.
 */
#include "criteria/driver_range_info.h"

#include "core/getters.h"
#include "criteria/range_info_walks.h"
#include "session/tables/field_references.h"

namespace tv {

namespace {

class ToDriver {
 public:
  ToDriver(const SessionRef& session, const TableRecords& tables, IQEParameterValues* parameterValues)
      : session_(session), tables_(tables), references_(tables), parameterValues_(parameterValues) {}

  Owned<DbRangeInfoNode> convert(IQERangeInfoNode* node, int level = 0) const {
    QERangeNodeTypeEnum type = QERange_FieldRangeNode;
    ThrowIfFailed(node->get_NodeType(&type));
    Owned<DbRangeInfoNode> record;
    record->nodeType = type;
    switch (type) {
      case QERange_AndNode:
      case QERange_OrNode: {
        std::vector<Owned<DbRangeInfoNode>> children;
        // Only children are filtered. A condition without a field at the root goes on to
        // convertCondition, where get_Field fails and the exception ends the conversion. An And or
        // Or node whose children all state nothing becomes a record without children.
        for (const auto& child : statedNodesOf(node)) children.push_back(convert(child.get(), nextTreeLevel(level)));
        record->children = releaseList(std::move(children), record->childCount);
        return record;
      }
      case QERange_FieldRangeNode:
        // The record takes the condition over only when it is complete; if a step in
        // convertCondition throws, the Owned objects release what was built.
        record->condition = convertCondition(node).release();
        return record;
      default:
        throw QEException(ReportError(session_, E_UNEXPECTED));
    }
  }

 private:
  Owned<DbRangeCondition> convertCondition(IQERangeInfoNode* node) const {
    QERangeOperatorEnum rangeOperator = QESelectIfEqual;
    ComPtr<IQEField> field;
    Variant value;
    ThrowIfFailed(node->get_Operator(&rangeOperator));
    ThrowIfFailed(node->get_Field(field.put()));
    ThrowIfFailed(node->get_Value(&value));
    Owned<DbRangeCondition> condition;
    condition->rangeOperator = static_cast<std::uint32_t>(rangeOperator);
    condition->field = MakeDbFieldInfo(field.get(), tables_).release();
    condition->value = RangeValueToDriverValues(value, session_, &references_, parameterValues_).release();
    return condition;
  }

  const SessionRef& session_;
  const TableRecords& tables_;
  const FieldReferences references_;
  IQEParameterValues* const parameterValues_;
};

}  // namespace

Owned<DbRangeInfoNode> BuildDriverRangeInfo(IQERangeInfoNode* criteria, const SessionRef& session,
                                            const TableRecords& tables, IQEParameterValues* parameterValues) {
  if (!criteria) throw QEException(ReportError(session, E_POINTER));
  return ToDriver(session, tables, parameterValues).convert(criteria);
}

}  // namespace tv
