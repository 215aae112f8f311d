// Time: one clock drives everything that has to do with time, and a test can stop it.
#pragma once

#include <cstdint>

#include "host/types.h"

// The host's only clock: nanoseconds since the machine started. It never goes back.
std::uint64_t HostNanoseconds();

// The same clock in ticks, 60 a second; the count starts again at 0 after 2^32.
std::uint32_t TickCount();
// ... and in microseconds.
void Microseconds(std::uint64_t* time);

// Seconds since 1 January 1970, in universal time.
double WallClock();
// Seconds since 1 January 1904, in the user's time zone.
void GetDateTime(std::uint32_t* seconds);
// Between the two: seconds since 1 January 1904, here local and there universal. paramErr, and the time as
// it was given, when the result lies outside the 32 bits.
OSErr ConvertLocalTimeToUTC(std::uint32_t local, std::uint32_t* universal);
OSErr ConvertUTCToLocalTime(std::uint32_t universal, std::uint32_t* local);

// Both keep the calling thread for that long.
void Delay(std::uint32_t ticks);
void SleepMicroseconds(std::uint64_t microseconds);
