#include "session/tables/table_members.h"

#include <utility>

#include "session/tables/cqe_table.h"
#include "session/tables/member_merge.h"

namespace tv {

namespace {

template <class Collection>
ComPtr<Collection> makeCollection(CQETable& table) {
  if constexpr (std::is_same_v<Collection, CQEParameters>) return make<Collection>(table.sessionLink(), &table, &table);
  else return make<Collection>(table.sessionLink(), CollectionSettings{.readOnlyMembers = true, .owner = &table});
}

template <class Record>
auto describeRecord(const Record& record, const CQETable& table) {
  if constexpr (requires { describe(record); }) return describe(record);
  else return describe(record, table.session());
}

}  // namespace

template <class Member, class Collection, class IItem, class Record>
auto TableMembers<Member, Collection, IItem, Record>::items() const -> Items {
  return collection_ ? itemsOf<IItem>(collection_) : Items();
}

template <class Member, class Collection, class IItem, class Record>
auto TableMembers<Member, Collection, IItem, Record>::make(const std::vector<Owned<Record>>& records) const -> Items {
  Items members;
  for (const auto& record : records)
    members.emplace_back(tv::make<Member>(table_.sessionLink(), table_, describeRecord(*record, table_)));
  return members;
}

template <class Member, class Collection, class IItem, class Record>
auto TableMembers<Member, Collection, IItem, Record>::make(const std::vector<Description>& descriptions) const
    -> Items {
  Items members;
  for (const Description& description : descriptions)
    members.emplace_back(tv::make<Member>(table_.sessionLink(), table_, Description(description)));
  return members;
}

template <class Member, class Collection, class IItem, class Record>
auto TableMembers<Member, Collection, IItem, Record>::copies(const Items& others) const -> Items {
  Items members;
  for (const auto& other : others) {
    // A table has no fields but its columns.
    if constexpr (std::is_same_v<IItem, IQEField>)
      if (!query<IQEDatabaseField>(other)) continue;
    members.emplace_back(tv::make<Member>(table_.sessionLink(), table_, describe(other.get())));
  }
  return members;
}

template <class Member, class Collection, class IItem, class Record>
void TableMembers<Member, Collection, IItem, Record>::add(const ComPtr<Member>& member) {
  if (!collection_) replace({});
  collection_->addObject(member.get(), member->description().name);
}

template <class Member, class Collection, class IItem, class Record>
void TableMembers<Member, Collection, IItem, Record>::replace(const Items& items) {
  const ComPtr<Collection> latest = makeCollection<Collection>(table_);
  for (const auto& item : items) latest->addObject(item.get());
  table_.setChild(collection_, latest);
}

template <class Member, class Collection, class IItem, class Record>
void TableMembers<Member, Collection, IItem, Record>::reset() {
  table_.setChild(collection_, ComPtr<Collection>());
}

template <class Member, class Collection, class IItem, class Record>
std::int32_t TableMembers<Member, Collection, IItem, Record>::follow(Items latest, std::int32_t firstChange) {
  if (!collection_) {
    replace(latest);
    return firstChange;
  }
  const auto merged = mergeMembers(items(), std::move(latest));
  replace(merged.items);
  return merged.changes;
}

template class TableMembers<CQEDatabaseField, CQEFields, IQEField, DbFieldInfo>;
template class TableMembers<CQEParameter, CQEParameters, IQEParameter, DbParameterInfo>;
template class TableMembers<CQEIndex, CQEIndexes, IQEIndex, DbIndexInfo>;

}  // namespace tv
