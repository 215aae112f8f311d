// Dates in the records of movies: seconds since 1904, stored in universal time and told in local time.
#pragma once

#include <cmath>
#include <cstdint>

#include "host/clock.h"

inline std::uint32_t universalTimeNow() {
  constexpr std::int64_t from1904To1970 = 2'082'844'800;
  return static_cast<std::uint32_t>(static_cast<std::int64_t>(std::floor(WallClock())) + from1904To1970);
}

// A copy of a film or of a part of it is as old as what it shows. Without a date it is new.
template <typename Record>
void keepCreationTime(const Record& from, Record& to) {
  if (from.creationTime != 0) to.creationTime = from.creationTime;
}

inline std::uint32_t localTime(std::uint32_t universal) {
  std::uint32_t local = 0;
  if (universal != 0) ConvertUTCToLocalTime(universal, &local);  // 0: there is none
  return local;
}
