#include "session/tables/table_members.h"

#include <utility>

#include "session/tables/cqe_table.h"
#include "session/tables/member_merge.h"

namespace tv {

namespace {

template <class Collection>
ComPtr<Collection> makeCollection(CQETable& table) {
  if constexpr (std::is_same_v<Collection, CQEParameters>) return make<Collection>(table.sessionLink(), table);
  else return make<Collection>(table.sessionLink(), CollectionSettings{.readOnlyMembers = true, .owner = &table});
}

}  // namespace

template <class Collection, class IItem>
auto TableMembers<Collection, IItem>::items() const -> Items {
  return collection_ ? itemsOf<IItem>(collection_) : Items();
}

template <class Collection, class IItem>
void TableMembers<Collection, IItem>::add(const ComPtr<IItem>& item) {
  if (!collection_) replace({});
  collection_->addObject(item.get());
}

template <class Collection, class IItem>
void TableMembers<Collection, IItem>::replace(const Items& items) {
  const ComPtr<Collection> latest = makeCollection<Collection>(table_);
  for (const auto& item : items) latest->addObject(item.get());
  table_.addChild(latest.get());
  reset();
  collection_ = latest.get();
}

template <class Collection, class IItem>
void TableMembers<Collection, IItem>::reset() {
  table_.removeChild(std::exchange(collection_, nullptr));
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
