// How well the movie plays: stalls of its media, and sound that came too late.
#include "kinemo/calls/standard.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/properties/table.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// A media handler that does not count its stalls has none.
OSErr getStalls(const PropertyRead& read) {
  // Handlers are asked one after another and their counts added up: stalls of 2 and 3, with a
  // third handler that knows no such property, make 5.
  std::uint32_t total = 0;
  OSErr first = noErr;
  for (std::int32_t i = 0; i < (*read.owner)->trackCount; ++i) {
    ComponentInstance handler = GetTrackMediaComponent_priv((*read.owner)->tracks[i]);
    if (!handler) continue;
    std::uint32_t count = 0;
    const ComponentResult result =
        KMGetComponentProperty(handler, 'perf', 'stal', sizeof count, &count, nullptr);
    if (result == noErr) total += count;
    // The first real error is kept and the loop goes on, so one failing handler does not hide the
    // stalls of the others. It goes to the movies error, while the read still answers with the
    // total.
    if (first == noErr && !isUnknownProperty(result)) first = static_cast<OSErr>(result);
  }
  RSetMoviesError_priv(first);
  return read.answer(total);
}
OSErr resetStalls(const PropertyWrite& write) {
  // Zero is the one value taken, since writing here means a reset.
  if (write.as<std::uint32_t>() != 0) return paramErr;
  setMediaProperty(write.owner, 'perf', 'stal', write.size, write.value);
  return noErr;
}
// A media handler, on any thread, has stalled.
OSErr announceStall(const PropertyWrite& write) {
  notifyMovieListeners(write.owner, 'perf', 'stal', deferNotification);
  return noErr;
}

OSErr getOverloads(const PropertyRead& read) {
  const MovieClock& clock = (*read.owner)->clock;
  std::uint32_t count = 0;
  // A stopped movie answers from the count kept at its stop, a running one asks its audio context.
  if ((*read.owner)->rate == 0) {
    count = clock.overloadCountAtStop;
  } else if ((*read.owner)->audioContext) {
    readSoundOverloads(read.owner, &count);
  }
  // With a base of 5 and a count of 12 the answer is 7. A count below the base gives 0, as the
  // unsigned difference would wrap to a huge number.
  return read.answer(count > clock.overloadCountBase ? count - clock.overloadCountBase : 0);
}
OSErr resetOverloads(const PropertyWrite& write) {
  if (write.as<std::int32_t>() != 0) return paramErr;
  std::uint32_t count = 0;
  // The sound side's own counter is not cleared; its present reading becomes the base that
  // getOverloads subtracts.
  readSoundOverloads(write.owner, &count);
  (*write.owner)->clock.overloadCountBase = count;
  return noErr;
}

// clang-format off
constexpr MovieRow performanceRows[] = {
    {'perf', 'devc', {'bool', 1, propertyIsWritable | propertyNotifies}, nullptr, nullptr},
    {'perf', 'mhst', {'ui32', 4, propertyIsWritable}, nullptr, announceStall, false, true},
    {'perf', 'ovct', {'long', 4, readWrite | propertyNotifies}, getOverloads, resetOverloads},
    {'perf', 'stal', {'ui32', 4, readWrite | propertyNotifies}, getStalls, resetStalls},
};
// clang-format on

}  // namespace

std::span<const MovieRow> performanceProperties() { return performanceRows; }
