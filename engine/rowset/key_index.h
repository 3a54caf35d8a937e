#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <vector>

#include "rowset/hash_lists.h"
#include "rowset/row_key.h"
#include "rowset/row_sorter.h"
#include "rowset/stored_rows.h"

namespace tv {

// Finds stored rows by their keys, those with one key in the order in which they were added. When there are too many
// for memory, their keys are sorted into a temporary file, of which each look-up reads a page.
class KeyIndex {
 public:
  using Places = std::vector<StoredRows::Place>;

  explicit KeyIndex(std::size_t memoryLimit) : memoryLimit_(memoryLimit) {}

  void add(const RowKey& key, StoredRows::Place place);
  // All rows have been added.
  void build();
  // Appends those with the same key. False when some source may take other keys of the index for equal.
  bool find(const RowKey& key, Places& places);
  // Whether it gives all that any source takes for equal.
  bool isSure(const RowKey& key);
  // Appends the rows with this key, and with those that are accepted among the ones that some source takes for equal.
  using Accepts = std::function<bool(const RowKey& key)>;
  void findSimilar(const RowKey& key, Places& places, const Accepts& accepts);
  // How many different ones there are, as far as that is known.
  std::size_t keyCount() const { return keyCount_; }

 private:
  using Row = std::uint32_t;
  static constexpr Row none = std::numeric_limits<Row>::max();

  struct Entry {
    RowKey key;
    StoredRows::Place place;
    Row next;       // with the same key
    Row otherKeys;  // the first row with another key in the same list
  };
  std::size_t listOf(const RowKey& key) const { return placeOfHash(key.loose, lists_.size()); }

  void moveToSorter();
  void buildFile();
  // Calls `visit` with each entry that has the same loose key in the file.
  template <class Visit>
  void visitFile(const RowKey& key, Visit&& visit);
  // Calls `accepts` with the keys that may be this one, and appends the rows with those for which it returns true.
  template <class Accept>
  void collect(const RowKey& key, Places& places, Accept&& accepts);

  const std::size_t memoryLimit_;
  std::vector<Entry> entries_;
  std::vector<Row> lists_;
  std::size_t keyCount_ = 0;

  std::unique_ptr<RowSorter> sorter_;  // of all entries, once there are too many
  std::unique_ptr<Spool> file_;        // these, by their loose keys
  std::vector<std::uint32_t> pages_;   // the first loose key of each
};

}  // namespace tv
