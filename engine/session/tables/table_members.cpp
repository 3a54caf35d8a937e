#include "session/tables/table_members.h"

#include "session/tables/cqe_fields.h"
#include "session/tables/cqe_indexes.h"
#include "session/tables/cqe_parameters.h"
#include "session/tables/cqe_table.h"
#include "session/tables/member_merge.h"

namespace tv {

namespace {

template <class Collection>
ComPtr<Collection> makeCollection(CQETable& table) {
  if constexpr (std::is_same_v<Collection, CQEParameters>) return make<Collection>(table.sessionLink(), &table);
  else
    return make<Collection>(table.sessionLink(), CollectionSettings{.readOnlyMembers = true, .holdsReferences = false});
}

// Every member is an object of the engine's own.
QEConnectedObject* nodeOf(IUnknown* member) { return engineObjectPointer<QEConnectedObject>(member); }

}  // namespace

template <class Collection, class IItem>
TableMembers<Collection, IItem>::TableMembers(CQETable& table) : table_(table) {}

template <class Collection, class IItem>
TableMembers<Collection, IItem>::~TableMembers() {
  if (collection_) collection_->forgetItems();
}

template <class Collection, class IItem>
auto TableMembers<Collection, IItem>::items() const -> Items {
  return collection_ ? itemsOf<IItem>(collection_.get()) : Items();
}

template <class Collection, class IItem>
void TableMembers<Collection, IItem>::add(const ComPtr<IItem>& item) {
  if (!collection_) collection_ = makeCollection<Collection>(table_);
  table_.addChild(nodeOf(item.get()));
  collection_->addObject(item.get());
}

template <class Collection, class IItem>
void TableMembers<Collection, IItem>::replace(const Items& items) {
  TableMembers latest(table_);
  latest.collection_ = makeCollection<Collection>(table_);
  for (const auto& item : items) latest.add(item);
  std::swap(collection_, latest.collection_);
  latest.reset();  // members of both were attached twice
}

template <class Collection, class IItem>
void TableMembers<Collection, IItem>::reset() {
  if (!collection_) return;
  const Items members = items();
  collection_->holdItems();
  collection_.reset();
  for (const auto& member : members) table_.removeChild(nodeOf(member.get()));
}

template <class Collection, class IItem>
std::int32_t TableMembers<Collection, IItem>::follow(Items latest) {
  const auto merged = mergeMembers(items(), std::move(latest));
  replace(merged.items);
  return merged.changes;
}

template class TableMembers<CQEFields, IQEField>;
template class TableMembers<CQEParameters, IQEParameter>;
template class TableMembers<CQEIndexes, IQEIndex>;

}  // namespace tv
