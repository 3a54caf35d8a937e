#pragma once

#include <tvplatform/values.h>
#include <tvqe/driver_api.h>

#include "driverkit/values.h"

namespace tv {

// ---- Towards a driver ----

// A single value. An empty value stays empty; DbErr_UnsupportedType for what the driver contract has no
// type for: 64-bit integers, references, arrays.
DbErr VariantToDbValue(const VARIANT& source, Owned<DbValue>& value);

// ---- From a driver ----

// A single value.
DbErr DbValueBufferToVariant(const DbValue& source, Variant& value);

// A value in a row's buffer, where dates are 4-byte day numbers, times 4 bytes of seconds and
// date-times both, and where the buffer of a blob is its memory handle. No buffer leaves the value as
// it is.
DbErr DbBufferToVariant(const void* buffer, std::uint32_t type, Variant& value);

}  // namespace tv
