#pragma once

#include <tvplatform/variant.h>

#include <string>
#include <string_view>

// Dates as YYYY-MM-DD HH:MM:SS. The time is left out at midnight, and the date on day 0.
// Failures are thrown as ResultError.
namespace tv {

std::string dateText(DATE date);

// Also takes slashes in the date, a T between date and time, and fractions of a second.
DATE parseDate(std::string_view text);

}  // namespace tv
