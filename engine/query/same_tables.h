#pragma once

#include <cstddef>
#include <vector>

#include "query/query_parts.h"

namespace tv {

class CQETable;

// The objects that are one table to a query, as positions in its list of tables: a loaded table and the listed one,
// from which hosts take further fields. Drivers and files get to see the first.
using TableObjects = std::vector<std::size_t>;

// Only for names that several objects have. Those that the query tells apart are in groups of their own, of which the
// first is what a listed table means.
std::vector<TableObjects> findSameTables(const std::vector<ComPtr<IQETable>>& tables, const CQELinks& links);

struct QueryTables {
  std::vector<ComPtr<IQETable>> tables;
  ComPtr<CQELinks> links;
};
QueryTables referredTables(const QueryParts& query);
// The same for several queries, which may have objects in common: no two that one of them tells apart are together.
std::vector<std::vector<ComPtr<CQETable>>> findSharedTables(const std::vector<QueryTables>& queries);

}  // namespace tv
