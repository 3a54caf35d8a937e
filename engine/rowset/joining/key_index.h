#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "rowset/joining/hash_lists.h"
#include "rowset/joining/row_key.h"
#include "rowset/keeping/row_sorter.h"
#include "rowset/keeping/stored_rows.h"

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
  // Appends those with the same key.
  void findSame(const RowKey& key, Places& places);
  // The same. False when some source may take other keys of the index for equal, with which the search ends.
  bool find(const RowKey& key, Places& places);
  // Appends the rows with this key, and with those that are accepted among the ones that some source takes for equal.
  // False when it isn't known of one whether it is, with which the search ends.
  using Accepts = std::function<std::optional<bool>(StoredRows::Place firstRow)>;
  bool findSimilar(const RowKey& key, Places& places, const Accepts& accepts);

 private:
  using Row = std::uint32_t;
  static constexpr Row none = std::numeric_limits<Row>::max();

  struct Entry {
    RowKey key;
    StoredRows::Place place;
    Row next;       // with the same key
    Row otherKeys;  // the first row with another key in the same list
  };
  static std::uint64_t sortKeyOf(const RowKey& key) { return std::uint64_t{key.loose} << 32 | key.folded; }

  void moveToSorter();
  void buildFile();
  void listByLooseKey();
  // Call `visit` with the first row of each key, or with each row in the file, that may be equal to the key, and with
  // some others, until it returns false. Whether it never did.
  template <class Visit>
  bool visitSimilar(const RowKey& key, Visit&& visit);
  template <class Visit>
  bool visitFile(std::uint64_t firstKey, std::uint64_t lastKey, Visit&& visit);
  // Appends the rows with this key, and with others that may be equal, for whose first row `accepts` returns true.
  // False when it returned nothing, with which the search ends.
  template <class Accept>
  bool collect(const RowKey& key, Places& places, Accept&& accepts);

  const std::size_t memoryLimit_;
  std::vector<Entry> entries_;
  std::vector<Row> lists_;
  bool hasPlain_ = false, hasOthers_ = false;
  std::vector<Row> looseLists_, looseLinks_;  // all keys, once one that isn't plain is looked up among plain ones

  std::unique_ptr<RowSorter> sorter_;  // of all entries, once there are too many
  std::unique_ptr<Spool> file_;        // these, by their sort keys
  std::vector<std::uint64_t> pages_;   // the first sort key of each
};

}  // namespace tv
