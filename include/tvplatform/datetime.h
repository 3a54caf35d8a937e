#pragma once

#include <tvplatform/variant.h>

struct SYSTEMTIME {
  std::uint16_t wYear;
  std::uint16_t wMonth;
  std::uint16_t wDayOfWeek;  // 0 is Sunday
  std::uint16_t wDay;
  std::uint16_t wHour;
  std::uint16_t wMinute;
  std::uint16_t wSecond;
  std::uint16_t wMilliseconds;
};

// Both know the years 100 to 9999 and give false for any other.
TVPLATFORM_API bool SystemTimeToVariantTime(const SYSTEMTIME* time, DATE* date);
TVPLATFORM_API bool VariantTimeToSystemTime(DATE date, SYSTEMTIME* time);

namespace tv {
TVPLATFORM_API SYSTEMTIME localTime();
}
