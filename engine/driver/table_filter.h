#pragma once

#include <tvqe/driver_records.h>

namespace tv {

// Whether a table list that was asked for with these options may hold the table. Drivers need not
// filter themselves. Null options let every table with a name through.
bool TableMatchesFetchOptions(const DbFetchTableOptions* options, std::uint32_t tableType, const char16_t* tableName,
                              const char16_t* ownerName);

}  // namespace tv
