/*
 * Ties a rowset to its parent and decides which rows belong to it. Setting a parent or links just
 * drops what was worked out before; followParent does the work when the parent's row isn't known.
 * It tries a lookup by key first, then criteria built from the links, which the source may test
 * itself; else they are compiled into parentTest_. isMember checks a row against that test, the
 * source's own conditions and the selection. Invalidate makes the rowset forget the parent's row,
 * so that followParent starts anew.
 */
#include <algorithm>

#include "core/getters.h"
#include "core/variants.h"
#include "rowset/cqe_rowset.h"
#include "rowset/cqe_rowset_columns.h"
#include "rowset/cqe_rowsets.h"

namespace tv {

// The parent is held weakly, so a child doesn't keep it alive; the caller gets a counted
// reference, or null once the parent has gone.
ComPtr<CQERowset> CQERowset::parentRowset() const {
  const auto parent = parent_.lock();
  return parent ? ComPtr<CQERowset>(*parent) : nullptr;
}

HRESULT CQERowset::get_ParentRowset(IQERowset** rowset) {
  if (!rowset) return report(E_POINTER);
  *rowset = nullptr;
  const auto parent = parentRowset();
  return parent ? assignOut(rowset, parent) : E_FAIL;
}

HRESULT CQERowset::put_ParentRowset(IQERowset* parent) {
  const auto own = engineObject<CQERowset>(parent);
  if (parent && !own) return report(E_INVALIDARG);
  // The walk starts with the new parent itself, so a rowset can't become its own parent either.
  for (ComPtr<CQERowset> ancestor = own; ancestor; ancestor = ancestor->parentRowset())
    if (ancestor.get() == this) return report(E_INVALIDARG);  // moves would have no end
  parent_ = own ? own->self_ : nullptr;
  // The key columns point to columns of the former parent, so they go along with its row.
  knowsParentRow_ = knowsKeyColumns_ = false;
  return S_OK;
}

HRESULT CQERowset::get_ChildRowsets(IQERowsets** rowsets) {
  return answer(rowsets, [&] { return children(); });
}

const ComPtr<CQERowsets>& CQERowset::children() {
  if (!children_) children_ = make<CQERowsets>(sessionLink());
  return children_;
}

HRESULT CQERowset::AttachChildRowset(IQERowset* rowset, IQELinkNode* links) {
  const auto child = query<IQERowsetHierarchy>(rowset);
  if (!child) return E_POINTER;
  return method([&] {
    // The parent comes first: when the child refuses it, for instance because that would close a
    // circle, the list of children is left unchanged. A child that is known already isn't listed
    // twice.
    ThrowIfFailed(child->put_ParentRowset(this));
    const auto known = itemsOf<IQERowset>(children().get());
    if (std::ranges::none_of(known, [&](const auto& item) { return isSameObject(item.get(), rowset); })) {
      children_->addObject(rowset);
      childHierarchies_.push_back(child);
    }
    ThrowIfFailed(child->put_ParentRowsetLinks(links));
  });
}

HRESULT CQERowset::get_ParentRowsetLinks(IQELinkNode** links) {
  if (!links) return report(E_POINTER);
  *links = nullptr;
  if (!parentLinks_) return E_FAIL;
  return method([&] { return assignOut(links, parentLinks_->nodes(linkedFields(false), session())); });
}

HRESULT CQERowset::put_ParentRowsetLinks(IQELinkNode* links) {
  return method([&] {
    parentLinks_.reset();
    knowsParentRow_ = knowsKeyColumns_ = false;
    if (links) parentLinks_.emplace(links);
  });
}

HRESULT CQERowset::get_ChildLookupOrder(QEChildLookupOrderEnum* order) { return getter(order, childLookupOrder_); }

HRESULT CQERowset::put_ChildLookupOrder(QEChildLookupOrderEnum order) {
  childLookupOrder_ = order;
  return S_OK;
}

HRESULT CQERowset::get_DoOuterJoinWithParent(VARIANT_BOOL* doOuterJoin) {
  return getter(doOuterJoin, doOuterJoinWithParent_);
}

HRESULT CQERowset::put_DoOuterJoinWithParent(VARIANT_BOOL doOuterJoin) {
  doOuterJoinWithParent_ = doOuterJoin != VARIANT_FALSE;
  return S_OK;
}

HRESULT CQERowset::Invalidate() {
  // While the rowset is busy the request is just noted in isOutdated_, and the caller still gets
  // S_OK.
  if (isBusy()) {
    isOutdated_ = true;
    return S_OK;
  }
  return method([&] {
    leaveRow();
    if (isFresh()) return;
    useNullRecord_ = isEmpty_ = isPending_ = false;
    position_ = Position::None;
    knowsParentRow_ = false;
    callSource([&] { source_->invalidate(); });
  });
}

HRESULT CQERowset::UseNullRecord() {
  return method([&] {
    requireIdle();
    // Invalidate clears useNullRecord_ and the position, so both are set after it. Then the
    // children are told too.
    ThrowIfFailed(Invalidate());
    useNullRecord_ = true;
    position_ = Position::Row;
    for (const auto& child : childHierarchies_) child->UseNullRecord();
  });
}

// ---- Which rows belong to the rowset ----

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

// False means that no row can belong to the rowset for now. knowsParentRow_ is set last on each
// path, so an exception on the way, or no row, leaves the question open for the next call.
bool CQERowset::followParent() {
  if (knowsParentRow_) return true;
  const KeyLookup lookup = source_->findsRowsByKey() ? lookUpByKey() : KeyLookup::Unknown;
  if (lookup == KeyLookup::NoRow) return standWithoutRow();
  if (lookup == KeyLookup::Found) {
    parentTest_.reset();
    return knowsParentRow_ = true;
  }
  ComPtr<IQERangeInfoNode> criteria;
  // Criteria on fields of the rowset's own would keep it alive, and no source could use them.
  const bool isForSource = !hasOwnFields_;
  const auto build = [&](bool forSource) {
    return parentLinks_ ? parentLinks_->criteria(linkedFields(forSource), session()) : nullptr;
  };
  // Links that give no criteria for the parent's present row mean no rows, whereas a rowset
  // without links goes on with null criteria and no parent test.
  if (parentLinks_ && !(criteria = build(isForSource))) return standWithoutRow();
  parentTest_.reset();
  // What the source has tested isn't tested again: it may compare texts in another way.
  const bool isTested = source_->restrictTo({!parent_.expired(), isForSource ? criteria : nullptr});
  // isMember compares what hosts see, so criteria built with values for the source are built again
  // with values for hosts before they are compiled.
  if (criteria && !isTested) parentTest_.emplace(compile((isForSource ? build(false) : criteria).get(), nullptr));
  knowsParentRow_ = true;
  return true;
}

bool CQERowset::standWithoutRow() {
  leaveRow();
  isEmpty_ = true;
  position_ = Position::BehindLast;
  return false;
}

void CQERowset::findKeyColumns() {
  knowsKeyColumns_ = true;
  keyColumns_.reset();
  const auto fields = parentLinks_ ? parentLinks_->equalFields() : ParentLinks::EqualFields();
  if (!fields) return;
  std::vector<KeyColumn> found;
  for (const auto& [from, to] : *fields) {
    CQERowsetColumn* const outer[] = {findColumn(parentRowset().get(), from), findColumn(parentRowset().get(), to)};
    const auto own = columns()->findField(outer[0] ? to : from);
    // Of each pair, one field must come from above and the other from the rowset itself. With both
    // or neither found above, or no own column, keyColumns_ stays empty and followParent turns to
    // criteria. For Customer.ID = Order.CustomerID in a rowset of orders, the first is outer and
    // the second is own.
    if (!outer[0] == !outer[1] || !own) return;
    found.push_back({*own, outer[0] ? outer[0] : outer[1]});
  }
  keyColumns_ = std::move(found);
}

CQERowset::KeyLookup CQERowset::lookUpByKey() {
  if (!knowsKeyColumns_) findKeyColumns();
  if (!keyColumns_) return KeyLookup::Unknown;
  key_.clear();
  for (const KeyColumn& column : *keyColumns_) {
    const VARIANT& value = column.outer->valueForSources();
    // Null equals nothing, so no row can match such a key.
    if (VariantIsNull(value)) return KeyLookup::NoRow;
    key_.push_back({column.own, &value});
  }
  const std::size_t more = keyColumns_->empty() ? 0 : keyColumns_->front().outer->rowset().source_->rowsAtHand();
  return callSource([&] { return source_->findRows(key_, more); }) ? KeyLookup::Found : KeyLookup::Unknown;
}

CompiledCriteria CQERowset::compile(IQERangeInfoNode* criteria, IQEParameterValues* parameterValues) {
  const auto columns = this->columns();
  // A field of the rowset becomes a column position and is read for each row. A parameter is
  // replaced by its value now, so later changes need a new compile.
  const auto resolve = [&](IQEField* field) -> FieldSource {
    if (const auto position = columns->findField(query<IUnknown>(field).get())) return *position;
    Variant value;
    if (!parameterValues || !query<IQEParameter>(field)) throw QEException(report(E_UNEXPECTED));
    ThrowIfFailed(parameterValues->get_Value(Variant(field), &value));
    return value;
  };
  return CompiledCriteria(criteria, resolve, description_.isCaseSensitive);
}

void CQERowset::select(const RowConditions& conditions) {
  // Without old and new criteria nothing changes, and the current row is kept.
  if (!conditions.criteria && !selection_) return;
  selection_.reset();
  if (conditions.criteria) selection_.emplace(compile(conditions.criteria.get(), conditions.parameterValues.get()));
  ThrowIfFailed(Invalidate());
}

bool CQERowset::isMember() {
  // Compiled at the first row and then kept; the flag also records that there are no conditions.
  if (!hasOwnTest_) {
    const RowConditions own = source_->conditions();
    ownTest_.reset();
    if (own.criteria) ownTest_.emplace(compile(own.criteria.get(), own.parameterValues.get()));
    hasOwnTest_ = true;
  }
  return (!parentTest_ || parentTest_->matches(*this)) && (!ownTest_ || ownTest_->matches(*this)) &&
         (!selection_ || selection_->matches(*this));
}

const VARIANT& CQERowset::value(std::size_t column) { return columns_->column(column).valueForHosts(); }

}  // namespace tv
