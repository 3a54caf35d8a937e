// Which rows of its source belong to a rowset.

#include <algorithm>
#include <compare>

#include "core/getters.h"
#include "core/variants.h"
#include "driverkit/values.h"
#include "rowset/surface/cqe_rowset.h"
#include "rowset/surface/cqe_rowset_column.h"
#include "rowset/surface/cqe_rowset_columns.h"

namespace tv {
namespace {

// The value of a column of integers. None for other values, which take longer to compare.
std::optional<std::int64_t> wholeNumber(const VARIANT& value) {
  if (value.vt == VT_I4) return value.lVal;
  if (value.vt != VT_DECIMAL) return std::nullopt;
  const DECIMAL decimal = getDecimal(value);
  const auto magnitude = static_cast<std::int64_t>(decimal.Lo64);
  if (decimal.scale != 0 || decimal.Hi32 != 0 || magnitude < 0) return std::nullopt;
  return decimal.sign ? -magnitude : magnitude;
}

// A source with loose types may keep texts among numbers or dates. It keeps dates as texts, and sorts numbers first.
std::partial_ordering compareWithText(const VARIANT& first, const VARIANT& second) {
  const auto isNumber = [](const VARIANT& value) { return value.vt != VT_BSTR && value.vt != VT_DATE; };
  if (isNumber(first) || isNumber(second)) return isNumber(second) <=> isNumber(first);
  return VariantToString(first) <=> VariantToString(second);
}

// Compares numbers and dates to their last digit.
std::partial_ordering compare(const VARIANT& first, const VARIANT& second) {
  const auto firstWhole = wholeNumber(first), secondWhole = wholeNumber(second);
  if (firstWhole && secondWhole) return *firstWhole <=> *secondWhole;
  if (first.vt == VT_BSTR || second.vt == VT_BSTR) return compareWithText(first, second);
  if (first.vt == VT_DECIMAL || second.vt == VT_DECIMAL || first.vt == VT_DATE)
    return CompareVariants(first, second, QEUnknownValue, false) <=> HRESULT{VARCMP_EQ};
  return VariantGetDouble(first) <=> VariantGetDouble(second);
}

}  // namespace

// The first column that stands for the field, from the rowset upwards.
CQERowsetColumn* CQERowset::findColumn(CQERowset* rowset, IUnknown* field) {
  for (ComPtr<CQERowset> next(rowset); next; next = next->parentRowset()) {
    const auto columns = next->columns();
    if (const auto position = columns->findField(field)) return &columns->column(*position);
  }
  return nullptr;
}

ParentLinks::Fields CQERowset::linkedFields(bool forSource) {
  return {
      .outerValue = [=, this](IUnknown* field) -> std::optional<Variant> {
        // The host may let go of the parent while its value is read.
        const ComPtr<CQERowsetColumn> column(findColumn(parentRowset().get(), field));
        if (!column) return std::nullopt;
        return forSource ? column->valueForSources() : column->valueForHosts();
      },
      .find =
          [=, this](IUnknown* field) {
            CQERowsetColumn* const column = findColumn(this, field);
            return ComPtr<IQEField>(column ? &column->field() : nullptr);
          },
  };
}

bool CQERowset::followParent() {
  if (knowsParentRow_) return true;
  const auto lookup = source_->findsRowsByKey() ? lookUpByKey() : RowsByKey::Unknown;
  if (!lookup) return standWithoutRow();
  isFoundByKey_ = *lookup == RowsByKey::Found;
  if (isFoundByKey_) {
    parentTest_.reset();
    return knowsParentRow_ = true;
  }
  ComPtr<IQERangeInfoNode> criteria;
  // Criteria on fields of the rowset's own would keep it alive, and no source could use them.
  const bool isForSource = !hasOwnFields_ && *lookup == RowsByKey::Unknown;
  const auto build = [&](bool forSource) {
    return parentLinks_ ? parentLinks_->criteria(linkedFields(forSource), session()) : nullptr;
  };
  if (parentLinks_ && !(criteria = build(isForSource))) return standWithoutRow();
  parentTest_.reset();
  // What the source has tested isn't tested again: it may compare texts in another way.
  const bool isTestedBySource =
      *lookup == RowsByKey::Unknown &&
      source_->restrictTo({!parent_.expired(), isForSource ? criteria : nullptr}) == Restriction::Exact;
  if (criteria && !isTestedBySource)
    parentTest_.emplace(compile((isForSource ? build(false) : criteria).get(), nullptr));
  knowsParentRow_ = true;
  return true;
}

bool CQERowset::standWithoutRow() {
  leaveRow();
  isEmpty_ = true;
  position_ = Position::BehindLast;
  return false;
}

// The links that ask for equal values make the key. The other links test the rows that the key finds. Where one of
// these is no OrderTest, or links are joined by Or, there is no key, and the source gets all links as criteria.
void CQERowset::findKeyLinks() {
  knowsKeyLinks_ = true;
  keyLinks_.reset();
  orderTests_.clear();
  const auto comparisons =
      parentLinks_ ? parentLinks_->comparisons() : std::optional(std::vector<ParentLinks::Comparison>());
  if (!comparisons) return;
  const auto parent = parentRowset();
  std::vector<KeyLink> found;
  std::vector<OrderTest> tests;
  for (const auto& [linkOperator, from, to] : *comparisons) {
    CQERowsetColumn* const outer[] = {findColumn(parent.get(), from), findColumn(parent.get(), to)};
    const auto own = columns()->findField(outer[0] ? to : from);
    if (!outer[0] == !outer[1] || !own) return;
    CQERowsetColumn& ownColumn = columns()->column(*own);
    if (linkOperator == QEEqualLink) {
      found.push_back({*own, outer[0] ? outer[0] : outer[1]});
    } else {
      tests.push_back({linkOperator, outer[0] ? outer[0] : &ownColumn, outer[1] ? outer[1] : &ownColumn});
      if (!tests.back().isPossible()) return;
    }
  }
  if (found.empty() && !tests.empty()) return;
  outerColumns_.clear();
  if (std::ranges::all_of(found, [&](const KeyLink& link) { return &link.outer->rowset() == parent.get(); }))
    for (const KeyLink& link : found) outerColumns_.push_back(link.outer->position());
  keyLinks_ = std::move(found);
  orderTests_ = std::move(tests);
}

bool CQERowset::OrderTest::isPossible() const {
  const auto typeOf = [](const CQERowsetColumn* column) {
    return ask(&column->field(), &IQEField::get_DataType, QEUnknownValue);
  };
  const auto isDate = [](QEValueTypeEnum type) { return type == QEDateValue || type == QEDatetimeValue; };
  const QEValueTypeEnum first = typeOf(from), second = typeOf(to);
  return (isNumber(first) && isNumber(second)) || (isDate(first) && isDate(second));
}

bool CQERowset::OrderTest::passes() const {
  const VARIANT& first = from->valueForHosts();
  const VARIANT& second = to->valueForHosts();
  if (VariantIsNull(first) || VariantIsNull(second)) return false;
  const std::partial_ordering order = compare(first, second);
  switch (linkOperator) {
    case QENotEqualLink:
      return order != 0;
    case QELessThanLink:
      return order < 0;
    case QELessThanOrEqualLink:
      return order <= 0;
    case QEGreaterThanLink:
      return order > 0;
    default:
      return order >= 0;
  }
}

std::optional<RowsByKey> CQERowset::lookUpByKey() {
  if (!knowsKeyLinks_) findKeyLinks();
  if (!keyLinks_) return RowsByKey::Unknown;
  key_.clear();
  for (const KeyLink& link : *keyLinks_) {
    const VARIANT& value = link.outer->valueForSources();
    if (VariantIsNull(value)) return std::nullopt;
    key_.push_back({link.own, &value});
  }
  const auto parent = outerColumns_.empty() ? nullptr : parentRowset();
  return callSource([&] { return source_->findRows(key_, {parent ? parent->source_.get() : nullptr, outerColumns_}); });
}

CompiledCriteria CQERowset::compile(IQERangeInfoNode* criteria, IQEParameterValues* parameterValues) {
  const auto columns = this->columns();
  const auto resolve = [&](IQEField* field) -> FieldSource {
    if (const auto position = columns->findField(query<IUnknown>(field).get())) return *position;
    if (!query<IQEParameter>(field)) throw QEException(report(E_UNEXPECTED));
    Variant value;  // stays empty where the parameter has none
    const HRESULT result = parameterValues ? parameterValues->get_Value(Variant(field), &value) : S_OK;
    if (result != DISP_E_BADINDEX) ThrowIfFailed(result);
    return value;
  };
  return CompiledCriteria(criteria, resolve, description_.isCaseSensitive);
}

void CQERowset::select(const RowConditions& conditions, bool isCaseSensitive) {
  description_.isCaseSensitive = isCaseSensitive;
  if (!conditions.criteria && !selection_) return;
  selection_.reset();
  if (conditions.criteria) selection_.emplace(compile(conditions.criteria.get(), conditions.parameterValues.get()));
  ThrowIfFailed(Invalidate());
}

bool CQERowset::isMember() {
  if (!hasOwnTest_) {
    const RowConditions own = source_->conditions();
    ownTest_.reset();
    if (own.criteria) ownTest_.emplace(compile(own.criteria.get(), own.parameterValues.get()));
    hasOwnTest_ = true;
  }
  return (!isFoundByKey_ || std::ranges::all_of(orderTests_, &OrderTest::passes)) &&
         (!parentTest_ || parentTest_->matches(*this)) && (!ownTest_ || ownTest_->matches(*this)) &&
         (!selection_ || selection_->matches(*this));
}

const VARIANT& CQERowset::value(std::size_t column) { return columns_->column(column).valueForHosts(); }

}  // namespace tv
