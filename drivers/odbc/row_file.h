#pragma once

#include <tvplatform/temporary_file.h>

#include <memory>
#include <vector>

#include "odbc/row_block.h"

namespace tv::odbc {

// Rows that don't stay in memory.
class RowFile {
 public:
  RowFile();

  void add(const RowBlock& block);
  bool contains(std::int64_t number) const { return find(number) != blocks_.end(); }
  // Fills `block` with the saved block that holds the row.
  void load(std::int64_t number, RowBlock& block);

 private:
  struct Place {
    std::int64_t end;  // the number behind the last row
    std::int64_t first;
    std::uint64_t offset;
    std::size_t size;
  };
  std::vector<Place>::const_iterator find(std::int64_t number) const;

  const std::unique_ptr<TemporaryFile> file_;
  std::vector<Place> blocks_;  // in the order of their rows
};

}  // namespace tv::odbc
