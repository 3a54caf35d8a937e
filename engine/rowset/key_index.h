#pragma once

#include <limits>
#include <vector>

#include "rowset/row_key.h"
#include "rowset/stored_rows.h"

namespace tv {

// Finds stored rows by their keys, those with one key in the order in which they were added.
class KeyIndex {
 public:
  using Places = std::vector<StoredRows::Place>;

  void add(const RowKey& key, StoredRows::Place place) { entries_.push_back({key, place, none, none}); }
  // All rows have been added.
  void build();
  // Appends those with the same key. False when some source may take other keys of the index for equal.
  bool find(const RowKey& key, Places& places) const;
  // Appends those, too.
  void findSimilar(const RowKey& key, Places& places) const;
  std::size_t size() const { return entries_.size(); }

 private:
  using Row = std::uint32_t;
  static constexpr Row none = std::numeric_limits<Row>::max();

  struct Entry {
    RowKey key;
    StoredRows::Place place;
    Row next;       // with the same key
    Row otherKeys;  // the first row with another key in the same list
  };
  // Keys may differ in a few bits only.
  std::size_t listOf(const RowKey& key) const { return (key.loose ^ (key.loose >> 15)) & (lists_.size() - 1); }

  std::vector<Entry> entries_;
  std::vector<Row> lists_;
};

}  // namespace tv
