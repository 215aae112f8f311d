// Dates in the records of movies: seconds since 1904, stored in universal time and told in local time.
#pragma once

#include "host/clock.h"

inline std::uint32_t universalTimeNow() {
  std::uint32_t local = 0, universal = 0;
  GetDateTime(&local);
  ConvertLocalTimeToUTC(local, &universal);
  return universal;
}

inline std::uint32_t localTime(std::uint32_t universal) {
  std::uint32_t local = 0;
  ConvertUTCToLocalTime(universal, &local);
  return local;
}
