#pragma once

#include <optional>

#include "driverkit/records.h"
#include "odbc/sql/dialect.h"

namespace tv::odbc {

// Sources keep some values more exactly than they are read: times to the microsecond, of which the
// engine knows milliseconds. What equals a value that was read lies from `start` on and before `end`.
struct Interval {
  Owned<DbValue> start;
  Owned<DbValue> end;  // empty when the source has no greater value
};

// None where a value equals only itself. `type` is that of the field it is compared with.
std::optional<Interval> intervalOf(const Dialect& dialect, const DbValue& value, std::uint32_t type);

// A value of any numeric type as a double.
double toDouble(const DbValue& number);

}  // namespace tv::odbc
