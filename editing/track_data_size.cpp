// How many bytes a part of a track uses.
#include <algorithm>

#include "editing/edit_list.h"
#include "editing/editing.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "movie/track.h"
#include "movie/valid.h"

OSErr GetTrackDataSize64_priv(Track track, TimeValue start, TimeValue duration, std::int64_t* size) {
  if (!size) {
    return recorded(paramErr);
  }
  if (!isValid(track)) return invalidTrack;
  *size = 0;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  TimeValue64 previousEnd = -1;
  for (const EditPiece& piece : editsBetween(track, start, TimeValue64{start} + duration)) {
    if (piece.mediaTime < 0) continue;
    TimeValue64 from = piece.mediaTime;
    TimeValue64 length = std::max<TimeValue64>(piece.mediaEnd - from, 1);
    if (from == previousEnd) {
      // What the last edit ended with is counted already.
      ++from;
      --length;
    } else if (previousEnd < 0 || from != previousEnd + 1) {
      // To show a sample, those that it builds upon are needed as well.
      const TimeValue64 shown = from, shownLength = length;
      if (MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange(handler, &shown, &shownLength, &from,
                                                               &length) != noErr) {
        break;
      }
    }
    std::int64_t ofPiece = 0;
    if (MediaGetDisplayDataSize64(handler, &from, &length, &ofPiece) == noErr) *size += ofPiece;
    previousEnd = from + length;
  }
  return noErr;
}

std::int32_t GetTrackDataSize_priv(Track track, TimeValue start, TimeValue duration) {
  std::int64_t size = 0;
  if (GetTrackDataSize64_priv(track, start, duration, &size) != noErr) return 0;
  return static_cast<std::int32_t>(std::min<std::int64_t>(size, INT32_MAX));
}
