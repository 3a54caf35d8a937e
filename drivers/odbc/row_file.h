#pragma once

#include <fstream>
#include <vector>

#include "odbc/row_block.h"

namespace tv::odbc {

// Rows that don't stay in memory. The file has no name, and goes with its object.
class RowFile {
 public:
  RowFile();

  void add(const RowBlock& block);
  bool contains(std::int64_t number) const { return find(number) != blocks_.end(); }
  // Gets the block that has the row.
  void load(std::int64_t number, RowBlock& block);

 private:
  struct Place {
    std::int64_t end;  // the number behind the last row
    std::int64_t first;
    std::streamoff offset;
  };
  std::vector<Place>::const_iterator find(std::int64_t number) const;

  std::fstream file_;
  std::vector<Place> blocks_;  // in the order of their rows
};

}  // namespace tv::odbc
