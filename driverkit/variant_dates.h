#pragma once

#include <tvplatform/variant.h>
#include <tvqe/driver_records.h>

#include <cstdint>

namespace tv {

// By how many years the dates that drivers see lie before those that hosts see. A setting, read once
// in a process.
std::int32_t GetNumberOfYearsToShift();

DATE DbDateToVariantDate(const DbDateTime& value, std::int32_t yearsToShift = GetNumberOfYearsToShift());
// Always gives a time, that of a bare date being midnight.
DbDateTime VariantDateToDbDate(DATE value, std::int32_t yearsToShift = GetNumberOfYearsToShift());

}  // namespace tv
