#pragma once

#include "driverkit/driver.h"
#include "odbc/odbc_api.h"

namespace tv::odbc {

// The contract's statuses that tell hosts what failed.
inline constexpr DbErr canceled = 20;
inline constexpr DbErr logonFailed = 200;
inline constexpr DbErr queryFailed = 301;
inline constexpr DbErr noSuchField = 400;

// The texts that the source left for the last call on the handle.
DriverError lastError(SQLSMALLINT handleType, SQLHANDLE handle, bool isWide, DbErr status);

}  // namespace tv::odbc
