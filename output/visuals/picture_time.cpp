// Which time of the movie its visual context shows.
#include <cstring>

#include "host/mirel/data.h"
#include "kinemo/calls/visual_context.h"
#include "movie/movie_time.h"
#include "output/visuals/state.h"

namespace {

// The caller doesn't own the result. Whoever keeps it beyond the call has to retain it, as
// movieVisualContextTimeChanged does.
MRTypeRef timeOfLastPicture(Movie movie) {
  return attributeOf(visualsOf(movie)->context, kKMVisualContextLastImageBufferMovieTimeKey,
                     MRDataGetTypeID());
}

// Whether the movie has come nearer to the picture since its last pass. Otherwise it goes round in a loop.
bool isAhead(Movie movie, const TimeRecord& picture) {
  const auto seconds = [](const TimeRecord& time) {
    return time.scale > 0 ? static_cast<double>(time.value) / time.scale : 0;
  };
  TimeRecord time{};
  GetMovieTime_priv(movie, &time);
  const double now = seconds(time), before = seconds(visualsOf(movie)->pictureTime.lastTime);
  // With now 5 and before 4, a picture at 6 gives 1 * 1 and is ahead, while one at 4 gives -1 * 1
  // and is not. Backwards both factors change their sign. A movie that has not moved gives 0,
  // which counts as ahead.
  return (seconds(picture) - now) * (now - before) >= 0;
}

}  // namespace

void movieVisualContextTimeChanged(Movie movie) {
  if (!activeBinding(movie) || !visualsOf(movie)->context) return;
  GetMovieTime_priv(movie, &visualsOf(movie)->pictureTime.lastTime);
  visualsOf(movie)->pictureTime.beforeJump = Owned<MRTypeRef>::retained(timeOfLastPicture(movie));
}

OSErr movieVisualContextGetLastMovieTime(Movie movie, TimeRecord* time) {
  constexpr OSErr nobodyKnows = -1;
  if (!activeBinding(movie) || !visualsOf(movie)->context) return nobodyKnows;
  MRTypeRef last = nullptr;
  const OSErr error = KMVisualContextGetAttribute(visualsOf(movie)->context,
                                                  kKMVisualContextLastImageBufferMovieTimeKey, &last);
  if (error != noErr) return error;
  // The objects are compared, not the times in them. This works because beforeJump is retained:
  // its address can't pass to a newer object while it is kept.
  if (!last || MRGetTypeID(last) != MRDataGetTypeID() || last == visualsOf(movie)->pictureTime.beforeJump) {
    return nobodyKnows;
  }
  const auto data = static_cast<MRDataRef>(last);
  // Longer data is accepted, and only its beginning is copied. The caller's record is filled even
  // if isAhead then refuses the time.
  if (MRDataGetLength(data) < static_cast<MRIndex>(sizeof *time)) return nobodyKnows;
  std::memcpy(time, MRDataGetBytes(data), sizeof *time);
  return isAhead(movie, *time) ? noErr : nobodyKnows;
}
