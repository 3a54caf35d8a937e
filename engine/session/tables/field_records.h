#pragma once

#include <tvqe/tables.h>

#include <unordered_map>

#include "driverkit/records.h"

namespace tv {

// The driver's records of a query's tables.
using TableRecords = std::unordered_map<IQETable*, DbTableInfo*>;

// How a driver gets to know a field of any kind but a parameter. A summary stands in it as the field that
// it summarizes, with its operation. Throws QEException, also for a field of a table without a record.
Owned<DbFieldInfo> MakeDbFieldInfo(IQEField* field, const TableRecords& tables);

}  // namespace tv
