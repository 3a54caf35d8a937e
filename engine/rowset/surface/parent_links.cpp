/*
 * Keeps a copy of a link tree between a rowset and its ancestors and turns it into other forms on
 * demand. The constructor reads the tree once into Nodes; afterwards nodes rebuilds link objects
 * from them, comparisons flattens them into key pairs, and criteria makes conditions for the
 * parent's current row. Fields are recognized by their identity pointer, and the caller's Fields
 * callbacks supply their current values or the field objects. The criteria depend on those values,
 * so they have to be built again when an ancestor moves.
 */
#include "rowset/surface/parent_links.h"

#include "core/getters.h"
#include "core/messages.h"
#include "core/value_types.h"
#include "core/variants.h"
#include "criteria/cqe_link_node.h"
#include "criteria/cqe_range_info_node.h"
#include "criteria/range_info_walks.h"
#include "driverkit/values.h"
#include "rowset/surface/cqe_rowset.h"

namespace tv {

namespace {

// The operators for a field on the link's from side, and for one on the other side.
struct Operators {
  QERangeOperatorEnum straight;
  QERangeOperatorEnum mirrored;
};
Operators operatorsOf(QELinkOperatorEnum link) {
  switch (link) {
    case QEEqualLink:
      return {QESelectIfEqual, QESelectIfEqual};
    case QENotEqualLink:
      return {QESelectIfNotEqual, QESelectIfNotEqual};
    // If the from side is an outer value of 5 and the to side the rowset's field, 5 < field has to
    // be asked as field > 5, hence the mirrored operator.
    case QELessThanLink:
      return {QESelectIfLessThan, QESelectIfGreaterThan};
    case QELessThanOrEqualLink:
      return {QESelectIfNotGreaterThan, QESelectIfNotLessThan};
    case QEGreaterThanLink:
      return {QESelectIfGreaterThan, QESelectIfLessThan};
    case QEGreaterThanOrEqualLink:
      return {QESelectIfNotLessThan, QESelectIfNotGreaterThan};
    default:
      throw QEException(E_INVALIDARG);
  }
}

// Another source's number is neither true nor false unless it is 1 or 0.
bool isNoTruth(IQEField* field, const VARIANT& value) {
  if (ask(field, &IQEField::get_DataType, QEUnknownValue) != QEBooleanValue) return false;
  if (!isNumber(VarTypeToValueType(VariantGetType(value)))) return false;
  const double number = VariantGetDouble(value);
  return number != 0 && number != 1;
}

// What a field must equal, or must not. A text may have a date at midnight with its time or without.
Variant formsOf(const Variant& value, IQEField* field) {
  // A date of 0 is the zero day of automation dates, so it isn't expanded into several texts.
  const bool isDate = value.vt == VT_DATE && value.date != 0;
  if (!isDate || !isText(ask(field, &IQEField::get_DataType, QEUnknownValue))) return value;
  const std::vector<std::u16string> texts = textsOfDate(VariantToString(value));
  return texts.size() == 1 ? value : Variant(StringVectorToSafeArray(texts), VT_BSTR);
}

// Climbs the parents until it meets a rowset. A field that isn't an engine object, or has no
// rowset above it, gives false.
bool belongsToRowset(IQEField* field) {
  const QEConnectedObject* node = engineObjectPointer<QEConnectedObject>(field);
  while (node && !dynamic_cast<const CQERowset*>(node)) node = node->parent();
  return node != nullptr;
}

}  // namespace

// ---- What is kept of the links ----

ParentLinks::Node::Node(IQELinkNode* node, int level)
    : linkOperator(ask(node, &IQELinkNode::get_LinkOperator, QEUnknownLink)),
      from{ask(node, &IQELinkNode::get_FromOperandType, QELinkUnknownOperand)},
      to{ask(node, &IQELinkNode::get_ToOperandType, QELinkUnknownOperand)} {
  // A missing subtree adds nothing to parts, which is why users of parts check its size.
  const auto fill = [&](Operand& operand, auto getField, auto getValue, auto getSubTree) {
    if (operand.type == QELinkLiteralOperand) operand.value = ask(node, getValue);
    if (operand.type == QELinkSubtreeOperand)
      if (const auto subTree = ask(node, getSubTree)) parts.emplace_back(subTree.get(), nextTreeLevel(level));
    if (operand.type != QELinkFieldOperand) return;
    auto field = ask(node, getField);
    // COM gives an object one IUnknown pointer, so it serves as a key for comparing. No reference
    // is held through it, so it must not be used to call the object.
    operand.identity = query<IUnknown>(field).get();
    if (!belongsToRowset(field.get())) operand.field = std::move(field);
  };
  // From goes before to, as both append to parts; copy and build rely on this order.
  fill(from, &IQELinkNode::get_FromField, &IQELinkNode::get_FromValue, &IQELinkNode::get_FromSubTree);
  fill(to, &IQELinkNode::get_ToField, &IQELinkNode::get_ToValue, &IQELinkNode::get_ToSubTree);
}

ComPtr<IQELinkNode> ParentLinks::nodes(const Fields& fields, const SessionRef& session) const {
  return copy(top_, fields, session);
}

ComPtr<IQELinkNode> ParentLinks::copy(const Node& node, const Fields& fields, const SessionRef& session) {
  auto copied = make<CQELinkNode>(SessionLink::counted(session.get()));
  // Both calls of fill advance this same iterator, so they must run in the order in which the
  // constructor filled parts.
  auto part = node.parts.begin();
  const auto fill = [&](const Operand& operand, auto putField, auto putValue, auto putSubTree) {
    if (operand.type == QELinkLiteralOperand) (copied.get()->*putValue)(operand.value);
    if (operand.type == QELinkFieldOperand) (copied.get()->*putField)(operand.find(fields).get());
    if (operand.type == QELinkSubtreeOperand && part != node.parts.end())
      (copied.get()->*putSubTree)(copy(*part++, fields, session).get());
  };
  copied->put_LinkOperator(node.linkOperator);
  fill(node.from, &IQELinkNode::put_FromField, &IQELinkNode::put_FromValue, &IQELinkNode::put_FromSubTree);
  fill(node.to, &IQELinkNode::put_ToField, &IQELinkNode::put_ToValue, &IQELinkNode::put_ToSubTree);
  return copied;
}

// ---- Keys ----

std::optional<std::vector<ParentLinks::Comparison>> ParentLinks::comparisons() const {
  std::vector<Comparison> comparisons;
  // One unsuitable link spoils the whole list: what was collected before it is dropped, so callers
  // never see a partial key.
  return addComparisons(top_, comparisons) ? std::optional(std::move(comparisons)) : std::nullopt;
}

bool ParentLinks::addComparisons(const Node& node, std::vector<Comparison>& comparisons) {
  // Nested Ands become one list from left to right: (a=b And c=d) And e=f gives three comparisons.
  // An Or fails the test below.
  if (node.linkOperator == QEAndLink && node.parts.size() == 2)
    return addComparisons(node.parts[0], comparisons) && addComparisons(node.parts[1], comparisons);
  // Relies on the six comparison operators lying next to each other in the enum, from QEEqualLink
  // to QEGreaterThanOrEqualLink.
  const bool isComparison = node.linkOperator >= QEEqualLink && node.linkOperator <= QEGreaterThanOrEqualLink;
  // Literals and subtrees have no identity, so a link with one of them is refused here.
  if (!isComparison || !node.from.identity || !node.to.identity) return false;
  comparisons.push_back({node.linkOperator, node.from.identity, node.to.identity});
  return true;
}

// ---- Criteria ----

class ParentLinks::CriteriaBuilder {
 public:
  // Holds only references, so the builder must not outlive the arguments of the call that made it.
  CriteriaBuilder(const Fields& fields, const SessionRef& session) : fields_(fields), session_(session) {}

  // Null stands for a condition that no row meets, not for one that all rows meet. Callers must
  // not take it for missing criteria.
  ComPtr<IQERangeInfoNode> build(const Node& link) const {
    if (link.linkOperator != QEAndLink && link.linkOperator != QEOrLink) return compare(link);
    if (link.parts.size() != 2) throw QEException(E_INVALIDARG);
    auto first = build(link.parts[0]);
    auto second = build(link.parts[1]);
    // If the first part can't be met and the second is b=3, And gives null, while Or leaves just
    // b=3. With both null, Or is null as well.
    if (!first || !second) return link.linkOperator == QEAndLink ? nullptr : first ? first : second;
    // The second tree is appended to the first, whose node then stands for both.
    ThrowIfFailed(link.linkOperator == QEAndLink ? first->AppendANDedCriteria(second.get())
                                                 : first->AppendORedCriteria(second.get()));
    return first;
  }

 private:
  // A field of the rowset, or a value.
  struct Side {
    ComPtr<IQEField> field;
    Variant value;
  };

  ComPtr<IQERangeInfoNode> compare(const Node& link) const {
    const Operators operators = operatorsOf(link.linkOperator);
    const Side from = sideOf(link.from);
    const Side to = sideOf(link.to);
    // When both fields are the rowset's own, the to field itself becomes the value, so that the
    // two columns are compared in each row.
    if (from.field) return condition(from.field, operators.straight, to.field ? Variant(to.field.get()) : to.value);
    if (to.field) return condition(to.field, operators.mirrored, from.value);
    throw QEException(E_INVALIDARG);
  }

  Side sideOf(const Operand& operand) const {
    if (operand.type == QELinkLiteralOperand) return {nullptr, operand.value};
    if (operand.type != QELinkFieldOperand || !operand.identity) throw QEException(E_INVALIDARG);
    // Has to come before find, which also knows the ancestors' columns: an ancestor's field must
    // become its current value, not a field of the condition.
    if (auto outer = fields_.outerValue(operand.identity)) return {nullptr, *std::move(outer)};
    auto field = operand.find(fields_);
    if (!field) throw QEException(E_UNEXPECTED);  // its rowset is gone
    return {std::move(field), {}};
  }

  ComPtr<IQERangeInfoNode> condition(const ComPtr<IQEField>& field, QERangeOperatorEnum rangeOperator,
                                     const Variant& value) const {
    // Holds for every operator, not equal included: a comparison with null is met by no row.
    if (VariantIsNull(value)) return nullptr;
    const auto node = make<CQERangeInfoNode>(SessionLink::counted(session_.get()));
    ThrowIfFailed(node->put_Field(field.get()));
    ThrowIfFailed(node->put_Operator(rangeOperator));
    const bool isEquality = rangeOperator == QESelectIfEqual || rangeOperator == QESelectIfNotEqual;
    // Starting with a mismatch sends a number such as 5 for a Boolean field down the same path as
    // a value that put_Value refuses.
    HRESULT result = DISP_E_TYPEMISMATCH;
    if (!isNoTruth(field.get(), value)) result = node->put_Value(isEquality ? formsOf(value, field.get()) : value);
    // For equality, a value out of the field's range simply matches nothing. For an order such as
    // less than, that would give a wrong answer, so the host gets an error that names the field.
    if (result == DISP_E_OVERFLOW && !isEquality)
      throw QEException(result, message::unsuitedLink, ask(field.get(), &IQEField::get_FullName));
    // Success and unrelated failures end here; only the two codes for an unsuitable value go on.
    if (result != DISP_E_TYPEMISMATCH && result != DISP_E_OVERFLOW) {
      ThrowIfFailed(result);
      return node;
    }
    // What the field can't hold differs from all of its values, and can't be compared otherwise.
    if (rangeOperator != QESelectIfNotEqual) return nullptr;
    // Replaces the operator set above. Rows with a null in the field stay out, as they would in a
    // real comparison.
    ThrowIfFailed(node->put_Operator(QESelectIfNotIsNull));
    return node;
  }

  const Fields& fields_;
  const SessionRef& session_;
};

// The tree is walked anew on each call, with the outer values of that moment.
ComPtr<IQERangeInfoNode> ParentLinks::criteria(const Fields& fields, const SessionRef& session) const {
  return CriteriaBuilder(fields, session).build(top_);
}

}  // namespace tv
