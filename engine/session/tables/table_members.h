#pragma once

#include <tvqe/tables.h>

#include <cstdint>
#include <vector>

#include "driverkit/records.h"

namespace tv {

class CQETable;

// The fields, parameters or indexes of a table: objects of the class Member, made of drivers' records. Hosts
// see them in a collection, which the table has once it asked its source or got a member by hand.
template <class Member, class Collection, class IItem, class Record>
class TableMembers {
 public:
  using Class = Member;
  using Items = std::vector<ComPtr<IItem>>;
  using Description = std::remove_cvref_t<decltype(std::declval<Member>().description())>;

  explicit TableMembers(CQETable& table) : table_(table) {}

  explicit operator bool() const { return collection_ != nullptr; }
  Collection* collection() const { return collection_; }
  Items items() const;

  // New members of this table, which aren't listed yet.
  Items make(const std::vector<Owned<Record>>& records) const;
  Items make(const std::vector<Description>& descriptions) const;
  Items copies(const Items& others) const;
  void add(const ComPtr<Member>& member);
  // A new collection takes the place of the one that hosts may have, which stays as it is.
  void replace(const Items& items);
  // Fetches them unless there is a collection. One that a call within that has made stays.
  template <class Fetch>
  void ensure(Fetch&& fetch) {
    if (collection_) return;
    const Items items = fetch();
    if (!collection_) replace(items);
  }
  void reset();
  // Takes over what the source has now, and gives the change bits. The first list of all is another change.
  std::int32_t follow(Items latest, std::int32_t firstChange);

 private:
  CQETable& table_;
  Collection* collection_ = nullptr;  // a child in the object tree
};

}  // namespace tv
