#pragma once

#include <tvqe/tables.h>

#include <cstdint>
#include <vector>

namespace tv {

class CQETable;
class CQEFields;
class CQEIndexes;
class CQEParameters;

// The fields, parameters or indexes of a table. The objects are the table's children in the object tree;
// hosts see them in a collection, which the table has once it asked its source or got a member by hand.
template <class Collection, class IItem>
class TableMembers {
 public:
  using Items = std::vector<ComPtr<IItem>>;

  explicit TableMembers(CQETable& table);
  ~TableMembers();

  explicit operator bool() const { return static_cast<bool>(collection_); }
  const ComPtr<Collection>& collection() const { return collection_; }
  Items items() const;

  void add(const ComPtr<IItem>& item);
  // A new collection takes the place of the one that hosts may have, which stays as it is. A member that
  // isn't in the new one lives on only while somebody refers to it.
  void replace(const Items& items);
  void reset();
  // Takes over what the source has now, and gives the change bits.
  std::int32_t follow(Items latest);

 private:
  CQETable& table_;
  ComPtr<Collection> collection_;
};

using TableFields = TableMembers<CQEFields, IQEField>;
using TableParameters = TableMembers<CQEParameters, IQEParameter>;
using TableIndexes = TableMembers<CQEIndexes, IQEIndex>;

}  // namespace tv
