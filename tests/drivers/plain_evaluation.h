#pragma once

#include <tvqe/driver_query.h>

#include <string>
#include <variant>
#include <vector>

// Queries over tables in memory, answered by following the definition step by step: what the rows of a
// driver are compared with.
namespace tv {

// Numbers, and texts in UTF-8. Dates and times are seconds, counted from the first date of drivers.
using Cell = std::variant<std::monostate, double, std::string>;
using Cells = std::vector<Cell>;

inline constexpr double secondsPerDay = 86400;

struct MemoryTable {
  std::u16string name;
  std::vector<std::u16string> columns;
  std::vector<Cells> rows;
};

std::vector<Cells> evaluate(const DbQueryDefinition& query, const std::vector<MemoryTable>& tables, bool nullsAreHigh);

}  // namespace tv
