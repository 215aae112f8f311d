// How many bytes a part of a track uses.
#include <algorithm>

#include "editing/edit_list.h"
#include "editing/editing.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "movie/media.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// Adds up the bytes of the samples that a part of a track uses, including those needed only for
// decoding. Each edit becomes a stretch of its media, the handler turns that into a range of
// samples, and the sizes of the ranges are summed. The range counted last is carried along, so
// samples shared by neighbouring edits count once, while an edit that goes back to an earlier
// place can count some again.
struct SampleRange {
  std::int32_t first = 0, last = -1;
  bool holds(std::int32_t sample) const { return first <= sample && sample <= last; }
};

// What a stretch shows, and what that builds upon: all lies side by side in the order of decoding.
bool findNeeded(ComponentInstance handler, TimeValue64 start, TimeValue64 duration, SampleRange* needed) {
  TimeValue64 from = 0, length = 0;
  if (MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange(handler, &start, &duration, &from, &length) !=
      noErr)
    return false;
  // The range is turned into its last moment, as the end itself belongs to what follows: 1000 with
  // a length of 500 gives 1499.
  const TimeValue64 last = from + length - 1;
  return MediaMediaDecodeTimeToSampleNum(handler, &from, &needed->first, nullptr, nullptr) == noErr &&
         MediaMediaDecodeTimeToSampleNum(handler, &last, &needed->last, nullptr, nullptr) == noErr;
}

}  // namespace

OSErr GetTrackDataSize64_priv(Track track, TimeValue start, TimeValue duration, std::int64_t* size) {
  if (!size) {
    return recorded(paramErr);
  }
  if (!isValid(track)) return invalidTrack;
  *size = 0;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  const TimeValue64 mediaEnd = GetMediaDisplayEndTime_priv((*track)->media);
  SampleRange counted;
  for (const EditPiece& piece : editsBetween(track, start, TimeValue64{start} + duration)) {
    // Empty edits have a negative media time, and those that begin at or behind the end of the
    // media have no samples to count.
    if (piece.mediaTime < 0 || piece.mediaTime >= mediaEnd) continue;
    const MediaStretch shown = shownStretch((*track)->media, piece);
    SampleRange needed;
    if (!findNeeded(handler, shown.start, shown.end - shown.start, &needed)) break;
    // What the last piece needed is counted already.
    const std::int32_t first = counted.holds(needed.first) ? counted.last + 1 : needed.first;
    std::int64_t ofPiece = 0;
    if (first <= needed.last &&
        MediaSTGetSizeOfSamples64(handler, first, needed.last - first + 1, &ofPiece) == noErr)
      *size += ofPiece;
    // With 10 to 20 counted and 15 to 30 needed, 21 to 30 are added and the range becomes 10 to
    // 30. If 12 to 18 are needed, nothing is added and it stays 10 to 20.
    counted = {first == needed.first ? first : counted.first, std::max(needed.last, first - 1)};
  }
  return noErr;
}

std::int32_t GetTrackDataSize_priv(Track track, TimeValue start, TimeValue duration) {
  std::int64_t size = 0;
  // An error gives 0, just as a part without samples does.
  if (GetTrackDataSize64_priv(track, start, duration, &size) != noErr) return 0;
  return static_cast<std::int32_t>(std::min<std::int64_t>(size, INT32_MAX));
}
