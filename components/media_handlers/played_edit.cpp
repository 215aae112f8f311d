/*
 * Tells which edit of a track plays at a time and where in the media it begins, even when that
 * start is too large for the 32-bit call.
 */
#include "played_edit.h"

#include <algorithm>

#include "host/fixed.h"
#include "kinemo/arithmetic.h"
#include "kinemo/movie_status.h"
#include "kinemo/times.h"
#include "kinemo/tracks.h"

namespace {

// What plays at the first moment that can play tells when the media begins.
TimeValue64 findMediaStart(const Display& display, const PlayedEdit& edit) {
  TimeValue segmentStart = 0, segmentDuration = 0;
  GetMovieActiveSegment(GetTrackMovie(display.track), &segmentStart, &segmentDuration);
  const TimeValue first = std::max(edit.start, segmentStart);
  if (first - edit.start >= edit.duration) return -1;
  const TimeValue64 mediaTime = TrackTimeToMediaDisplayTime(first, display.track);
  if (mediaTime < 0) return -1;
  // Goes back from that media time by what has passed since the edit began: 600 units at movie
  // scale 600 become 90000 at media scale 90000, and at double rate 180000.
  TimeRecord passed{first - edit.start, display.movieScale, nullptr};
  ConvertTimeScale(&passed, display.mediaScale);
  std::uint32_t remainder = 0;
  if (edit.rate != 0 && edit.rate != fixedOne) {
    CompMulDivTrunc(&passed.value, edit.rate, fixedOne, &remainder);
  }
  return mediaTime - passed.value;
}

}  // namespace

bool playedEditAt(const Display& display, TimeValue time, PlayedEdit* edit) {
  const std::int32_t index = GetTrackEditIndex(display.track, time);
  TimeValue mediaStart = 0;
  if (GetTrackEditInfo(display.track, index, &edit->start, &edit->duration, &mediaStart, nullptr,
                       &edit->rate) != noErr) {
    return false;
  }
  const bool isLimited = mediaStart == INT32_MAX;
  // Start, duration and rate must be filled in before findMediaStart uses them.
  edit->mediaStart = isLimited ? findMediaStart(display, *edit) : mediaStart;
  return true;
}
