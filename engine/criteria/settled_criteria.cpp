#include "criteria/settled_criteria.h"

#include <algorithm>

#include "core/cqe_range_value.h"
#include "core/getters.h"
#include "core/messages.h"
#include "core/variants.h"
#include "criteria/compiled_criteria.h"
#include "criteria/cqe_range_info_node.h"
#include "criteria/range_info_copy.h"
#include "criteria/range_info_walks.h"

namespace tv {

namespace {

// From the other side of the comparison.
QERangeOperatorEnum mirrored(QERangeOperatorEnum comparison) {
  switch (comparison) {
    case QESelectIfEqual:
    case QESelectIfNotEqual:
      return comparison;
    case QESelectIfLessThan:
      return QESelectIfGreaterThan;
    case QESelectIfNotLessThan:
      return QESelectIfNotGreaterThan;
    case QESelectIfGreaterThan:
      return QESelectIfLessThan;
    case QESelectIfNotGreaterThan:
      return QESelectIfNotLessThan;
    default:
      throw QEException(E_INVALIDARG, message::parameterBesideField);
  }
}

// How deep lists stand within each other; 0 for a value that is no list.
int listLevelsOf(const VARIANT& value) {
  if (!VariantIsList(value)) return 0;
  int below = 0;
  for (const VARIANT& element : SafeArrayElements(VariantGetArray(value)))
    below = std::max(below, listLevelsOf(element));
  return below + 1;
}

class Settling {
 public:
  Settling(const ParameterLookup& valueOf, bool isCaseSensitive, const SessionRef& session)
      : valueOf_(valueOf), isCaseSensitive_(isCaseSensitive), session_(session) {}

  // Criteria that are left, or the answer for all rows.
  using Result = std::variant<ComPtr<IQERangeInfoNode>, bool>;

  Result settle(IQERangeInfoNode* criteria, int level = 0) const {
    if (StatesNothing(criteria)) return true;
    const QERangeNodeTypeEnum type = ask(criteria, &IQERangeInfoNode::get_NodeType, QERange_AndNode);
    if (type == QERange_FieldRangeNode) return settleCondition(criteria);
    std::vector<Result> parts;
    for (const auto& child : statedNodesOf(criteria)) parts.push_back(settle(child.get(), nextTreeLevel(level)));
    return join(type, parts);
  }

  ComPtr<IQERangeInfoNode> newNode(QERangeNodeTypeEnum type) const {
    auto node = make<CQERangeInfoNode>(SessionLink::counted(session_.get()));
    ThrowIfFailed(node->put_NodeType(type));
    return node;
  }

 private:
  Result join(QERangeNodeTypeEnum type, const std::vector<Result>& parts) const {
    const bool isOr = type == QERange_OrNode;
    const auto node = newNode(type);
    const auto children = ask(node.get(), &IQERangeInfoNode::get_ChildNodes);
    bool hasChildren = false;
    for (const Result& part : parts) {
      if (const bool* const answer = std::get_if<bool>(&part)) {
        if (*answer == isOr) return isOr;
        continue;
      }
      ThrowIfFailed(children->Add(std::get<0>(part).get()));
      hasChildren = true;
    }
    return hasChildren ? Result(node) : !isOr;
  }

  ComPtr<IQERangeInfoNode> condition(IQEField* field, QERangeOperatorEnum rangeOperator, const Variant& value) const {
    auto node = newNode(QERange_FieldRangeNode);
    ThrowIfFailed(node->put_Field(field));
    ThrowIfFailed(node->put_Operator(rangeOperator));
    ThrowIfFailed(node->put_Value(value));
    return node;
  }

  Result settleCondition(IQERangeInfoNode* source) const {
    const auto field = ask(source, &IQERangeInfoNode::get_Field);
    const QERangeOperatorEnum rangeOperator = ask(source, &IQERangeInfoNode::get_Operator, QESelectIfEqual);
    const Variant given = ask(source, &IQERangeInfoNode::get_Value);
    const Variant value = withoutParameters(given).value_or(given);
    const auto parameter = query<IQEParameter>(field);
    return parameter ? settleParameter(parameter.get(), rangeOperator, value)
                     : condition(field.get(), rangeOperator, value);
  }

  // A parameter's value may name others. One without a value stays.
  std::optional<Variant> withoutParameters(const VARIANT& value, int level = 0) const {
    const auto valueOf = [&](IQEField* field) -> std::optional<Variant> {
      const auto parameter = query<IQEParameter>(field);
      if (!parameter) return std::nullopt;
      Variant current = valueOf_(parameter.get());
      if (current.vt == VT_EMPTY) return std::nullopt;
      auto settled = withoutParameters(current, nextTreeLevel(level + listLevelsOf(current)));
      return settled ? std::move(*settled) : std::move(current);
    };
    return TranslateRangeValue(value, session_, valueOf, Ranges::Copied);
  }

  bool namesFields(const VARIANT& value) const {
    bool isFound = false;
    TranslateRangeValue(value, session_, [&](IQEField* field) -> std::optional<Variant> {
      if (!query<IQEParameter>(field)) isFound = true;
      return std::nullopt;
    });
    return isFound;
  }

  // A condition that tests a parameter asks something of the fields that it is compared with, or of no row at all.
  Result settleParameter(IQEParameter* parameter, QERangeOperatorEnum rangeOperator, const Variant& value) const {
    if (!namesFields(value)) return isMet(parameter, rangeOperator, value);
    const bool isNegated = rangeOperator % 2 == 0;
    std::vector<Result> parts;
    if (VariantIsArray(value)) {
      for (const VARIANT& element : SafeArrayElements(VariantGetArray(value)))
        parts.push_back(settleParameter(parameter, rangeOperator, element));
      return join(isNegated ? QERange_AndNode : QERange_OrNode, parts);
    }
    if (const auto range = query<IQERangeValue>(VariantGetInterface(value))) {
      if (rangeOperator != QESelectIfEqual && rangeOperator != QESelectIfNotEqual) throw QEException(E_INVALIDARG);
      const auto addEnd = [&](const RangeEnd& end, QERangeOperatorEnum beyond, QERangeOperatorEnum within) {
        if (VariantIsNull(end.value)) return;
        const int positive = end.isInclusive ? beyond + 1 : within;
        const int negated = end.isInclusive ? beyond : within + 1;
        parts.push_back(
            settleParameter(parameter, static_cast<QERangeOperatorEnum>(isNegated ? negated : positive), end.value));
      };
      addEnd(startOf(range.get()), QESelectIfLessThan, QESelectIfGreaterThan);
      addEnd(endOf(range.get()), QESelectIfGreaterThan, QESelectIfLessThan);
      return join(isNegated ? QERange_OrNode : QERange_AndNode, parts);
    }
    const auto field = query<IQEField>(VariantGetInterface(value));
    if (!field) throw QEException(E_INVALIDARG);
    const Variant named(parameter);
    return condition(field.get(), mirrored(rangeOperator), withoutParameters(named).value_or(named));
  }

  bool isMet(IQEParameter* parameter, QERangeOperatorEnum rangeOperator, const Variant& value) const {
    struct NoRow final : RowValues {
      const VARIANT& value(std::size_t) override { throw QEException(E_UNEXPECTED); }
    } row;
    const auto test = condition(parameter, rangeOperator, value);
    const auto resolve = [&](IQEField* field) -> FieldSource {
      return withoutParameters(Variant(field)).value_or(Variant());
    };
    return CompiledCriteria(test.get(), resolve, isCaseSensitive_).matches(row);
  }

  const ParameterLookup& valueOf_;
  const bool isCaseSensitive_;
  const SessionRef& session_;
};

}  // namespace

ComPtr<IQERangeInfoNode> SettleCriteria(IQERangeInfoNode* criteria, const ParameterLookup& valueOf,
                                        bool isCaseSensitive, const SessionRef& session) {
  if (!criteria) return nullptr;
  const Settling settling(valueOf, isCaseSensitive, session);
  auto settled = settling.settle(criteria);
  if (auto* const rest = std::get_if<ComPtr<IQERangeInfoNode>>(&settled)) return std::move(*rest);
  return std::get<bool>(settled) ? nullptr : settling.newNode(QERange_OrNode);
}

}  // namespace tv
