// Which tracks hide others now, and until when that holds.
#include "movie/coverage.h"

#include <algorithm>

#include "host/drop_error.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/calls/media_handler.h"
#include "movie/edits.h"
#include "movie/layers.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

constexpr TimeValue never = -1;

// A stretch of the track in which it plays its media all the time, or never does. After the last edit it
// plays nothing, without an end.
struct Stretch {
  bool plays = false;
  TimeValue start = never;  // never: the track begins with it
  TimeValue end = never;
};

Stretch stretchAt(Track track, TimeValue time) {
  const TrackEditEntry* edits = trackEdits(track);
  Stretch found;
  TimeValue end = 0;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const bool plays = edits[i].mediaTime >= 0;
    if (i == 0 || plays != found.plays) {
      if (time < end) {
        found.end = end;
        return found;
      }
      found = {plays, i == 0 ? never : end, never};
    }
    end += edits[i].trackDuration;
  }
  if (time >= end) return {false, found.plays ? end : found.start, never};
  found.end = end < (*(*track)->movie)->duration ? end : never;
  return found;
}

// The one of two times that comes first when the movie plays on.
TimeValue nearer(TimeValue a, TimeValue b, Fixed rate) {
  if (a == never || b == never) return a == never ? b : a;
  return rate < 0 ? std::max(a, b) : std::min(a, b);
}

bool takesPart(const TrackType& track, std::int16_t usage) {
  const std::uint32_t needed = static_cast<std::uint32_t>(usage) | trackEnabled;
  return (track.versionFlags & needed) == needed && track.width != 0 && track.height != 0;
}

TimeValue nextSpatialChange(ComponentInstance handler) {
  TimeValue change = never;
  return handler && MediaGetNextSpatialChange(handler, &change) == noErr ? change : never;
}

// A handler that does not say hides what lies behind it.
void askWhatIsHidden(Track track, ComponentInstance handler) {
  std::uint8_t answer = 1;
  if (handler) MediaIsTrackOpaque(handler, &answer);
  (*track)->coverage.opaque = answer & 1;
  (*track)->coverage.keepsTracksBehind = answer & 2;
}

// What lies behind the track shines through, and it is the movie that puts them together.
bool mixesWithOthers(Track track) {
  return !(*track)->coverage.opaque && !(*track)->coverage.mediaCallsSuspended;
}

// Whether the movie has come to a time at which a track hides more or less than before.
bool isChangeDue(const MovieType& movie, TimeValue time) {
  const TimeValue next = movie.coverage.nextChange;
  if (next < 0) return false;
  if (movie.rate < 0) return time < next;
  if (time < next) return false;
  return movie.activeSegment.start < 0 ? time < movie.duration || next != movie.duration
                                       : time < movie.activeSegment.end;
}

void askAllTracks(Movie movie, CoverageBlock* block) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    dropError("what fails shows nothing new", getNextTrackCoverageChange((*movie)->tracks[i], block));
  }
}

void askTracksThatAreDue(Movie movie, CoverageBlock* block) {
  for (Track track = (*movie)->compositing.first; track; track = (*track)->compositing.next) {
    const TimeValue next = (*track)->coverage.nextChange;
    if (next >= 0) {
      if (block->rate < 0 ? block->time < next : block->time >= next) {
        dropError("what fails shows nothing new", getNextTrackCoverageChange(track, block));
      } else {
        block->nextChange = nearer(block->nextChange, next, block->rate);
      }
    }
    if (mixesWithOthers(track)) block->needsComposite = true;
  }
}

// Whether the port shows more of the tracks that are put together than the buffer has: its client has scrolled it far.
bool hasLeftBuffer(const MovieType& movie) {
  const MovieCoverage& coverage = movie.coverage;
  const bool isOwn = coverage.compositeGWorld != coverage.bufferGWorld;
  if (!isOwn || !movie.port || !movie.space.compositeRgn) return false;
  Rect shown{}, both{};
  GetRegionBounds(movie.space.compositeRgn, &shown);
  if (!SectRect(&shown, &(*GetPortPixMap(movie.port))->bounds, &shown)) return false;
  return !SectRect(&shown, &(*GetPortPixMap(coverage.compositeGWorld))->bounds, &both) || both != shown;
}

void check(Movie movie, TimeValue time) {
  if (time == -1) time = GetMovieTime_priv(movie, nullptr);
  if (time == (*movie)->duration && time > 0) --time;
  CoverageBlock block{(*movie)->rate, time, never, (*movie)->duration, (*movie)->playMode, false};
  {
    MovieCoverage& coverage = (*movie)->coverage;
    if (coverage.bufferWanted && (!coverage.compositeGWorld || hasLeftBuffer(**movie))) coverage.dirty = true;
  }
  if ((*movie)->coverage.dirty) {
    askAllTracks(movie, &block);
  } else if (isChangeDue(**movie, time)) {
    askTracksThatAreDue(movie, &block);
  } else {
    return;
  }
  (*movie)->coverage.nextChange = block.nextChange;
  UpdateMovieDisplayBoundsAtTime_priv(movie, time);
  (*movie)->coverage.coverProcsPending = true;
  (*movie)->coverage.bufferWanted = block.needsComposite && (*movie)->space.compositeRgn;
  if ((*movie)->tasking.inTask) {
    (*movie)->coverage.bufferChangePending = true;
  } else {
    chooseCompositeBuffer(movie);
  }
  dropError("the pictures stay as they are until the next change", movieVisualContextRecalc(movie));
}

}  // namespace

void CheckCoverage_priv(Movie movie, TimeValue time) {
  // A media handler that is asked, and asks back, gets what was known before.
  if (!isValid(movie) || (*movie)->space.inCheckCoverage) return;
  leaveClosedPort(movie);
  (*movie)->space.inCheckCoverage = true;
  check(movie, time);
  (*movie)->space.inCheckCoverage = false;
}

void coverageChanged(Movie movie) {
  (*movie)->coverage.dirty = true;
  wantTask(movie);
}

void boundsChanged(Movie movie) {
  (*movie)->space.boundsValid = false;
  coverageChanged(movie);
}

void areaChanged(Track track) {
  (*track)->space.displayBoundsValid = false;
  boundsChanged((*track)->movie);
}

void CoverageRateChanged_priv(Movie movie, Fixed newRate) {
  if (isValid(movie) && (newRate < 0) != ((*movie)->effectiveRate < 0)) coverageChanged(movie);
}

// The next change is known, the last one is not.
void coverageTimeChanged(Movie movie, TimeValue before, TimeValue after) {
  if ((*movie)->effectiveRate >= 0 ? after < before : after > before) coverageChanged(movie);
}

void coverageWasFoundFor(Movie movie, TimeValue time) {
  if (time != GetMovieTime_priv(movie, nullptr)) coverageChanged(movie);
}

void drawingPlaceChanged(Track track) {
  (*track)->coverage.gworldChangePending = true;
  (*(*track)->movie)->coverage.gworldChangePending = true;
  wantTask((*track)->movie);
}

OSErr getNextTrackCoverageChange(Track track, CoverageBlock* block) {
  if (!takesPart(**track, block->usage)) {
    (*track)->coverage.opaque = true;
  } else {
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    const Stretch stretch = stretchAt(track, block->time);
    TimeValue change =
        nearer(block->rate < 0 ? stretch.start : stretch.end, nextSpatialChange(handler), block->rate);
    block->nextChange = nearer(block->nextChange, change, block->rate);
    if (stretch.plays) {
      askWhatIsHidden(track, handler);
      if (mixesWithOthers(track)) block->needsComposite = true;
      if (change == never) change = block->rate < 0 ? 0 : block->movieDuration;
    } else {
      (*track)->coverage.opaque = true;
    }
    (*track)->coverage.nextChange = change;
  }
  trackVisualContextUpdateActiveState(track, block->rate, block->time);
  return noErr;
}
