#pragma once

#include <tvqe/tables.h>

#include <cstdint>
#include <vector>

namespace tv {

// What the engine does with the rows of a flat result, where no single source can do it.
struct RowArrangement {
  struct Sort {
    ComPtr<IQEField> field;
    bool isAscending;
  };
  std::vector<Sort> order;
  std::vector<ComPtr<IQEField>> distinctFields;  // of rows with the same values there, only the first one stays
  std::uint32_t maximumRows = 0;                 // 0: all

  bool isNeeded() const { return !order.empty() || !distinctFields.empty() || maximumRows > 0; }
};

}  // namespace tv
