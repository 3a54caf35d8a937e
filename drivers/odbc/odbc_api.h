#pragma once

// ODBC's own declarations. They bring a macro that other headers may want as a name.
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

#undef BOOL
