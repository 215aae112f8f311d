/*
 * Converts between universal and local time and between seconds since 1970, which the C library
 * counts, and 32-bit seconds since 1904.
 */
#include <cmath>
#include <ctime>

#include "host/clock.h"
#include "host/errors.h"

namespace {

constexpr std::int64_t from1904To1970 = 2'082'844'800;

// What a clock on the wall shows at this time, as if it were universal time.
std::int64_t localTime(std::int64_t universal) {
  // At an hour ahead of universal time, 0 becomes 3600: the local fields are read back as if they
  // were universal.
  const std::time_t time = universal;
  std::tm parts;
  tzset();
  return localtime_r(&time, &parts) ? timegm(&parts) : universal;
}

std::int64_t universalTime(std::int64_t local) {
  const std::time_t time = local;
  std::tm parts;
  if (!gmtime_r(&time, &parts)) return local;
  parts.tm_isdst = -1;  // the time zone knows
  return mktime(&parts);
}

OSErr convert(std::int64_t (*conversion)(std::int64_t), std::uint32_t from, std::uint32_t* to) {
  // Reckoned in 64 bits to notice results outside the 32. Five hours behind, 3600 would become
  // -14400; the caller then gets 3600 back along with paramErr.
  const std::int64_t result = conversion(from - from1904To1970) + from1904To1970;
  const bool fits = result >= 0 && result <= UINT32_MAX;
  *to = fits ? static_cast<std::uint32_t>(result) : from;
  return fits ? noErr : paramErr;
}

}  // namespace

void GetDateTime(std::uint32_t* seconds) {
  // Rounded down, also before 1970, where a plain conversion would round up.
  const auto now = static_cast<std::int64_t>(std::floor(WallClock()));
  *seconds = static_cast<std::uint32_t>(localTime(now) + from1904To1970);
}

OSErr ConvertLocalTimeToUTC(std::uint32_t local, std::uint32_t* universal) {
  return convert(universalTime, local, universal);
}

OSErr ConvertUTCToLocalTime(std::uint32_t universal, std::uint32_t* local) {
  return convert(localTime, universal, local);
}
