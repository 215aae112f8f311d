// When a track plays something, and the area that it has in its own coordinates.
#include <algorithm>

#include "host/fixed.h"
#include "host/grevel/owned_rgn.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/matrices.h"
#include "movie/edits.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"

namespace {

// Whether an edit from one to another, counted from 1, plays something.
bool playsWithin(Track track, std::int32_t first, std::int32_t last) {
  // Edits count from 1, so a lower number means that there is none at that time.
  if (first < 1) return false;
  const TrackEditEntry* edits = trackEdits(track);
  // Edits 2 to 3 are the entries 1 and 2 of the array. The maximum makes the range empty if the
  // last edit comes before the first. An edit with a negative media time plays nothing.
  return std::any_of(edits + first - 1, edits + std::max(last, first - 1),
                     [](const TrackEditEntry& edit) { return edit.mediaTime >= 0; });
}

// These two are false when memory is short.
bool fill(RgnHandle region, const Rect& rect) {
  RectRgn(region, &rect);
  return GVError() != memFullErr;
}
bool limit(RgnHandle region, RgnHandle limits) {
  SectRgn(region, limits, region);
  return GVError() != memFullErr;
}

// Puts what the track's media handler fills at the time into the region, which is the track's rectangle.
bool askForArea(Track track, TimeValue time, const Rect& rect, RgnHandle region) {
  const TimeValue mediaTime = TrackTimeToMediaTime_priv(time, track);
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  // The region keeps the whole rectangle that the caller has put into it.
  if (mediaTime == -1 || !handler) return true;
  // A handler that fails may have changed the region, so the rectangle is filled in again.
  if (MediaGetSrcSpatialRgn(handler, region, mediaTime) != noErr) return fill(region, rect);
  // Cuts the handler's answer to the track's rectangle, beyond which it may reach.
  const OwnedRgn whole(NewRgn());
  return whole && fill(whole.get(), rect) && limit(region, whole.get());
}

}  // namespace

bool TrackIsActive_priv(Track track, std::uint32_t flags, TimeValue time, TimeValue duration) {
  if (!isValid(track)) return false;
  const TrackType& record = **track;
  const MovieType& movie = **record.movie;
  // The track must have each of the flags, not just one of them.
  if ((record.versionFlags & flags) != flags) return false;
  TimeValue64 start = time == -1 ? GetMovieTime_priv(record.movie, nullptr) : time;
  // The sum is made in 64 bits, where a late start and a long duration cannot overflow.
  TimeValue64 end = start + duration;
  if (movie.activeSegment.start >= 0) {
    start = std::max<TimeValue64>(start, movie.activeSegment.start);
    end = std::min<TimeValue64>(end, movie.activeSegment.end);
  }
  // The last picture stays when the movie has come to its end.
  if (start > record.duration || (start == record.duration && start != movie.duration)) return false;
  const auto editAt = [&](TimeValue64 moment) {
    // At the very end there is no edit, so the last moment before it is asked about: in a track of
    // 600 units, 600 becomes 599.
    return GetTrackEditIndex_priv(track,
                                  static_cast<TimeValue>(std::min<TimeValue64>(moment, record.duration - 1)));
  };
  // The end does not belong to the stretch. From 100 with a duration of 100 the edits at 100 and
  // 199 bound the search; with a duration of 0 the one moment is both start and end.
  return playsWithin(track, editAt(start), editAt(end == start ? end : end - 1));
}

OSErr mapArea(const MatrixRecord& matrix, RgnHandle region) {
  Rect around;
  // The bounds are taken before the region is transformed, because the mapped rectangle stands in
  // for a region that turns out too large.
  GetRegionBounds(region, &around);
  TransformRect(&matrix, &around, nullptr);
  const OSErr error = TransformRgn(&matrix, region);
  if (error == regionTooLargeErr || error == bitmapTooLargeErr) RectRgn(region, &around);
  return error == memFullErr ? error : GVError();
}

RgnHandle CalcTrackSrcBoundsRgn_priv(Track track, TimeValue time, Rect* rect, std::int16_t mode) {
  if (!isValid(track)) return nullptr;
  trackRefsChanged_priv((*track)->movie);
  Rect area{};
  OwnedRgn region(NewRgn());
  // Cleared here so that the early returns below leave an empty rectangle with the empty region.
  if (rect) *rect = area;
  if (!region) return nullptr;
  const TrackType& record = **track;
  const bool isLeftOut = record.stateFlags & trackWasLeftOut && record.duration == 0;
  if (record.width == 0 || record.height == 0 || record.compositing.first || isLeftOut ||
      record.stateFlags & trackTakesNoSpace) {
    return region.release();
  }
  // A Rect begins with top and left, so the height precedes the width. The sizes are Fixed: 240.5
  // rounds to 241.
  area = {0, 0, FixRound(record.height), FixRound(record.width)};
  if (!fill(region.get(), area)) return nullptr;
  if (mode == shownByHandlers && !askForArea(track, time, area, region.get())) return nullptr;
  if (RgnHandle clip = (*track)->space.clipRgn) {
    if (!limit(region.get(), clip)) return nullptr;
    Rect bounds;
    GetRegionBounds(clip, &bounds);
    // The rectangle follows only the bounds of the clip. What the handler fills shapes the region
    // but not this rectangle.
    SectRect(&area, &bounds, &area);
  }
  if (rect) *rect = area;
  return region.release();
}
