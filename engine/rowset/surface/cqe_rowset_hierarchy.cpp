/*
 * Ties rowsets together as parents and children and hands a parent's change of row down the tree.
 * AttachChildRowset() makes the child accept its parent, lists it and then gives it the links,
 * from which followParent() later restricts the child's rows. The parent's lists hold references
 * to the child, which refers back only weakly. Changes of parent or links are refused while a call
 * is running, whereas Invalidate() is put off.
 */
#include <algorithm>

#include "core/getters.h"
#include "rowset/surface/cqe_rowset.h"
#include "rowset/surface/cqe_rowsets.h"

namespace tv {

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
  for (ComPtr<CQERowset> ancestor = own; ancestor; ancestor = ancestor->parentRowset())
    if (ancestor.get() == this) return report(E_INVALIDARG);  // moves would have no end
  return method([&] {
    requireIdle();
    const ComPtr<CQERowset> kept(this);  // the former parent may be the only one that holds it
    if (const auto former = parentRowset(); former && former != own) former->removeChildRowset(*this);
    if (own && !own->self_) own->self_ = std::make_shared<CQERowset*>(own.get());
    parent_ = own ? own->self_ : nullptr;
    // The key links point to columns of the former ancestors, so they have to be found anew along
    // with the parent's row.
    knowsParentRow_ = knowsKeyLinks_ = false;
  });
}

void CQERowset::removeChildRowset(CQERowset& child) {
  requireIdle();
  // An entry in childHierarchies_ implies that children_ exists, since AttachChildRowset() fills
  // both.
  if (std::erase(childHierarchies_, ComPtr<IQERowsetHierarchy>(&child)) > 0) children_->removeObject(&child);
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
    // Comes before the listing because it can refuse the child, for example when that would close
    // a circle. It also takes the child off a former parent's lists. Attaching a child again to
    // the same parent leaves the lists alone and only replaces its links.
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
    requireIdle();
    parentLinks_.reset();
    knowsParentRow_ = knowsKeyLinks_ = false;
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
  // The running call still needs its row, so the request is only noted; followInvalidation()
  // carries it out later.
  if (isBusy()) {
    isOutdated_ = true;
    return S_OK;
  }
  return method([&] {
    // Done even for a fresh rowset, so that columns and children start over in any case.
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
    ThrowIfFailed(Invalidate());
    // Set after Invalidate(), which clears this flag. With it hasRow() is false although the
    // position is Row, so columns don't look for values kept by the source.
    useNullRecord_ = true;
    position_ = Position::Row;
    for (const auto& child : childHierarchies_) child->UseNullRecord();
  });
}

}  // namespace tv
