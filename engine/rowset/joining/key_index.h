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
  // To be called when all rows have been added, before the first search.
  void build();
  // Appends the rows with exactly this key.
  void findSame(const RowKey& key, Places& places);
  // The same, but gives up and returns false when it meets a similar key (see RowKey).
  bool find(const RowKey& key, Places& places);
  // Appends the rows with this key, and with each similar key for whose first row `accepts` returns true. Gives up and
  // returns false when `accepts` returns nothing.
  using Accepts = std::function<std::optional<bool>(StoredRows::Place firstRow)>;
  bool findSimilar(const RowKey& key, Places& places, const Accepts& accepts);

 private:
  using Row = std::uint32_t;
  static constexpr Row none = std::numeric_limits<Row>::max();

  struct Entry {
    RowKey key;
    StoredRows::Place place;
    Row next;       // the next row with the same key
    Row otherKeys;  // the first row with another key in the same list
  };
  static std::uint64_t sortKeyOf(const RowKey& key) { return std::uint64_t{key.loose} << 32 | key.folded; }

  void moveToSorter();
  void buildFile();
  void listByLooseKey();
  // Both call `visit` for all keys that may be equal to the wanted one, and for some others: in memory with the first
  // row of each key, in the file with every row. They stop and return false when `visit` does.
  template <class Visit>
  bool visitSimilar(const RowKey& key, Visit&& visit);
  template <class Visit>
  bool visitFile(std::uint64_t firstKey, std::uint64_t lastKey, Visit&& visit);
  // Like findSimilar, but `accepts` is asked about every other key that is visited.
  template <class Accept>
  bool collect(const RowKey& key, Places& places, Accept&& accepts);

  const std::size_t memoryLimit_;
  std::vector<Entry> entries_;
  std::vector<Row> lists_;                     // the hash table: the first row of each list
  bool hasPlain_ = false, hasOthers_ = false;  // kinds of keys
  std::vector<Row> looseLists_, looseLinks_;   // a second table, by loose hashes, made when first needed

  std::unique_ptr<RowSorter> sorter_;  // takes the entries once there are too many for memory
  std::unique_ptr<Spool> file_;        // the entries in the order of their sort keys
  std::vector<std::uint64_t> pages_;   // the first sort key of each page of the file
};

}  // namespace tv
