#pragma once

#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rowset/keeping/stored_rows.h"

namespace tv {

// Sorts any number of rows by their keys. Rows with the same key stay in the order in which they were added. What
// exceeds the memory limit lies in temporary files.
class RowSorter {
 public:
  explicit RowSorter(std::size_t memoryLimit = std::size_t{64} << 20) : memoryLimit_(memoryLimit) {}

  // Only the first `count` rows in the order are wanted. To be called before rows are added.
  void keepFirst(std::size_t count) { wantedRows_ = count; }
  void add(std::u16string_view key, std::span<const Variant> row);
  // From the first call on nothing can be added. False behind the last row.
  bool next(std::u16string& key, std::vector<Variant>& row);

 private:
  struct Entry {
    std::size_t keyStart;
    std::size_t keySize;
    StoredRows::Place place;
  };
  // Sorted rows in a file, each behind its key, and the row of them that comes next.
  struct Run {
    std::unique_ptr<StoredRows> rows;
    StoredRows::Place place = 0;
    std::vector<Variant> next = {};

    bool isAtEnd() const { return place == rows->end(); }
    std::u16string_view key() const { return view(next[0].bstrVal); }
    void read();
    void advance();
  };

  std::u16string_view keyOf(const Entry& entry) const { return {keys_.data() + entry.keyStart, entry.keySize}; }
  void sort();
  void writeRun();
  void mergeRuns();
  Run* firstRun();

  const std::size_t memoryLimit_;
  std::size_t wantedRows_ = std::numeric_limits<std::size_t>::max();
  std::optional<std::u16string> end_;  // the key from which on no row is wanted
  std::size_t columnCount_ = 0;
  std::unique_ptr<StoredRows> rows_;
  std::u16string keys_;
  std::vector<Entry> entries_;
  std::vector<Run> runs_;
  bool isSorted_ = false;
  std::size_t position_ = 0;
};

}  // namespace tv
