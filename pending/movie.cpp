#include "movie/movie.h"
#include "foundation/app_globals.h"
#include "host/clock.h"
#include "kinemo/errors.h"
#include "movie/process_properties.h"
#include "movie/time_base.h"

OSErr TaskMovie_priv(Movie, std::uint32_t, std::uint32_t*) { return 0; }
void DisposeMovie_priv(Movie) {}
OSErr ForEachMedia_priv(Movie, MediaProc, Word) { return 0; }

void DisposeTimeBase_priv(TimeBase) {}
TimeBase nextTimeBase(TimeBase) { return nullptr; }
OSErr AttachTimeBaseToCurrentThread_priv(TimeBase) { return 0; }
OSErr DetachTimeBaseFromCurrentThread_priv(TimeBase) { return 0; }

// Until there are time bases, the wall clock is the host's.
OSErr KMGetWallClockTimeBase_priv(TimeBase* base) {
  static char clock;
  if (!base) return paramErr;
  *base = processRecord().wallClock = reinterpret_cast<TimeBase>(&clock);
  return 0;
}
TimeScale timeBaseScale(TimeBase) { return 1000; }
TimeValue GetTimeBaseTime_priv(TimeBase base, TimeScale scale, TimeRecord* time) {
  const std::uint64_t nanoseconds = HostNanoseconds();
  const wide value =
      static_cast<wide>(nanoseconds / 1000000000 * static_cast<std::uint64_t>(scale) +
                        nanoseconds % 1000000000 * static_cast<std::uint64_t>(scale) / 1000000000);
  *time = {value, scale, base};
  return static_cast<TimeValue>(value);
}

OSErr KMGetProcessProperty_priv(OSType, OSType, std::uint32_t, void*, std::uint32_t*) {
  return noSuchProperty;
}
