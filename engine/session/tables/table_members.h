#pragma once

#include <tvqe/tables.h>

#include <cstdint>
#include <vector>

namespace tv {

class CQETable;

// The fields, parameters or indexes of a table. Hosts see them in a collection, which the table has once it
// asked its source or got a member by hand.
template <class Collection, class IItem>
class TableMembers {
 public:
  using Items = std::vector<ComPtr<IItem>>;

  explicit TableMembers(CQETable& table) : table_(table) {}

  explicit operator bool() const { return collection_ != nullptr; }
  Collection* collection() const { return collection_; }
  Items items() const;

  void add(const ComPtr<IItem>& item);
  // A new collection takes the place of the one that hosts may have, which stays as it is.
  void replace(const Items& items);
  void reset();
  // Takes over what the source has now, and gives the change bits.
  std::int32_t follow(Items latest);

 private:
  CQETable& table_;
  Collection* collection_ = nullptr;  // a child in the object tree
};

}  // namespace tv
