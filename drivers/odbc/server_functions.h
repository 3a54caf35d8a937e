#pragma once

#include "driverkit/records.h"
#include "odbc/source.h"

namespace tv::odbc {

// The functions that the source reports, by category.
Owned<DbServerFunctionInfoList> serverFunctions(const Source& source, bool includeScalar, bool includeAggregate);

}  // namespace tv::odbc
