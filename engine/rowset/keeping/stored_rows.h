#pragma once

#include <tvplatform/values.h>

#include <span>
#include <vector>

#include "archive/spool.h"

namespace tv {

// Keeps rows of values, of which what exceeds the limit lies in a temporary file.
class StoredRows {
 public:
  using Place = std::uint64_t;

  explicit StoredRows(std::size_t memoryLimit);

  // Appends one row, and returns its place. After a failure, the earlier rows can't be relied on either.
  Place append(std::span<const Variant> values);
  void read(Place place, std::span<Variant> values);
  // The place of the next row; end() behind the last one.
  Place next(Place place);
  Place end() const { return spool_.size(); }

 private:
  Spool spool_;
  std::vector<std::byte> row_;
};

}  // namespace tv
