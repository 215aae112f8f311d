/*
 * Waits on behalf of a movie until no data for its first second is still on its way, then calls
 * its completion once. begin sets the range and asks at once; later calls of finish follow it
 * again through edits, needed media ranges and table entries until nothing is arriving.
 */
#include "preroll.h"

#include <algorithm>
#include <utility>

#include "handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media.h"
#include "kinemo/own_plug_ins/shown_moments.h"
#include "render.h"

void Preroll::begin(TimeValue time, Fixed rate, MoviePrePrerollCompleteUPP completion, Word refCon) {
  // One second of movie time at this rate, backwards for a negative one: scale 600, rate -1 and
  // time 1000 give 400 to 1000. At rate 0 the range is empty and nothing is waited for.
  const double length = static_cast<double>(handler_.display.movieScale) * rate / 0x10000;
  const auto other = static_cast<TimeValue>(std::clamp<double>(time + length, 0, INT32_MAX));
  start_ = std::min(time, other);
  end_ = std::max(time, other);
  refCon_ = refCon;
  completion_ = completion;
  handler_.display.lookAgain();
  finish();
}

bool Preroll::finish() {
  if (!completion_ || isArriving(start_, end_)) return false;
  // Cleared before the call, which may begin another preroll or dispose of the handler.
  std::exchange(completion_, nullptr)(GetMediaHandler(handler_.media), noErr, refCon_);
  return true;
}

bool Preroll::isArriving(TimeValue start, TimeValue end) const {
  PlayedEdit edit{};
  for (TimeValue64 next = start; next < end && KMGetPlayedEdit(handler_.display.track, next, &edit);
       next = edit.end) {
    const TimeValue64 last = std::min<TimeValue64>(end, edit.end) - 1;
    if (edit.mediaStart >= 0 &&
        isArrivingInMedia(KMGetPlayedMediaTime(&edit, next), KMGetPlayedMediaTime(&edit, last) + 1))
      return true;
  }
  return false;
}

bool Preroll::isArrivingInMedia(TimeValue64 start, TimeValue64 end) const {
  const TimeValue64 duration = std::max<TimeValue64>(end - start, 1);
  TimeValue64 from = 0, length = 0;
  if (findNeeded(&handler_, &start, &duration, &from, &length) != noErr) return false;
  for (const KMSampleTableEntry& entry : handler_.samples().entriesFrom(from)) {
    if (entry.firstDecodeTime >= from + length) break;
    const TimeValue64 each = std::max<TimeValue64>(entry.decodeDuration, 1);
    // From 1250 on for 300 units, in an entry at 1000 with samples of 100, first is 2 and last is
    // 5.
    const std::int64_t first = std::max<TimeValue64>(from - entry.firstDecodeTime, 0) / each;
    const std::int64_t last = std::min<std::int64_t>((from + length - 1 - entry.firstDecodeTime) / each,
                                                     entry.numberOfSamples - std::int64_t{1});
    StoredSample sample;
    const OSErr error =
        findSamples(&handler_, entry.firstSampleNum + first, last - first + 1, false, &sample);
    // Other errors, such as missing data, do not hold up the movie.
    if (error == dataStillArriving) return true;
  }
  return false;
}
