// What movies and tracks cover, and how clients limit it.
#include <utility>

#include "host/drop_error.h"
#include "host/grevel/owned_rgn.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/handles.h"
#include "movie/layers.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

// Whether the handle is valid; what covers what is known then.
bool hasCurrentRegions(Movie movie) {
  if (!isValid(movie)) return false;
  CheckCoverage_priv(movie, -1);
  return true;
}

// One that the movie does not use now keeps those that it had.
bool hasCurrentRegions(Track track) {
  return isValid(track) && hasCurrentRegions((*track)->movie) &&
         (*track)->versionFlags & static_cast<std::uint32_t>((*(*track)->movie)->playMode);
}

// The track must be enabled as well as used in the movie's play mode. A time of -1 stands for the
// movie's current time.
bool isActive(Track track, TimeValue time, TimeValue duration) {
  const auto usage = static_cast<std::uint32_t>((*(*track)->movie)->playMode);
  return TrackIsActive_priv(track, usage | trackEnabled, time, duration);
}

// An empty region, unless memory is short.
RgnHandle nothing() {
  RgnHandle region = nullptr;
  dropError("NULL without memory", CoolNewRgn_priv(&region));
  return region;
}

// The clip is tested here as well, because a track's region is handed over without being cut by
// it.
bool isInside(Point point, Movie movie, RgnHandle region) {
  RgnHandle clip = (*movie)->space.displayClipRgn;
  return region && PtInRgn(point, region) && (!clip || PtInRgn(point, clip));
}

// Stores a copy unless the region is there already, or memory is short.
bool keepCopy(RgnHandle* kept, RgnHandle region) {
  if (AreRegionsEqual_priv(*kept, region)) return false;
  RgnHandle copy = CloneRgn_priv(region);
  // NULL is a proper value that removes the limit, so only a missing copy of a real region counts
  // as failure. The setters then report no change.
  if (region && !copy) return false;
  replaceRegion(kept, copy);
  return true;
}

}  // namespace

void UpdateMovieFinalBounds_priv(Movie movie) {
  if (!isValid(movie)) return;
  MovieSpace& space = (*movie)->space;
  // A previous region that is still waiting stays. If the movie showed A, then B, then C before
  // DoCoverProcs_priv ran, A is kept and later compared with C, and B is dropped.
  if (space.displayRgn && !space.previousDisplayRgn && !EmptyRgn(space.displayRgn)) {
    space.previousDisplayRgn = std::exchange(space.displayRgn, nullptr);
  }
  // A clone is cut with the clip, so displayBoundsRgn keeps its full extent and can serve again
  // when the clip changes.
  replaceRegion(&space.displayRgn, CloneRgn_priv(space.displayBoundsRgn));
  if (!space.displayRgn || !space.displayClipRgn) return;
  SectRgn(space.displayRgn, space.displayClipRgn, space.displayRgn);
  if (space.compositeRgn) SectRgn(space.compositeRgn, space.displayClipRgn, space.compositeRgn);
}

void leaveDisplay(Track track) {
  trackVisualContextRelease(track);
  replaceRegion(&(*track)->space.displayRgn, nullptr);
  replaceRegion(&(*track)->space.displayBoundsRgn, nullptr);
  (*track)->space.displayBoundsValid = false;
}

// The caller gets a copy of its own, so changing it does not affect the movie.
RgnHandle GetMovieClipRgn_priv(Movie movie) {
  return isValid(movie) ? CloneRgn_priv((*movie)->space.clipRgn) : nullptr;
}

void SetMovieClipRgn_priv(Movie movie, RgnHandle region) {
  if (!isValid(movie) || !keepCopy(&(*movie)->space.clipRgn, region)) return;
  // This clip is in movie coordinates and counts as a change to the movie itself. The display clip
  // below is not counted and only sets off new coverage.
  boundsChanged(movie);
  MovieTracksDisplayChanged(movie);
  countChange(movie);
}

RgnHandle GetMovieDisplayClipRgn_priv(Movie movie) {
  return isValid(movie) ? CloneRgn_priv((*movie)->space.displayClipRgn) : nullptr;
}

void SetMovieDisplayClipRgn_priv(Movie movie, RgnHandle region) {
  if (!isValid(movie) || !keepCopy(&(*movie)->space.displayClipRgn, region)) return;
  // Both regions are narrowed at once, so that a later comparison in DoCoverProcs_priv does not
  // take the part outside the clip for something uncovered. A wider clip or NULL does not enlarge
  // them here.
  for (RgnHandle kept : {(*movie)->space.previousDisplayRgn, (*movie)->space.displayRgn}) {
    if (kept && region) SectRgn(kept, region, kept);
  }
  coverageChanged(movie);
}

void SetTrackDisplayClip_priv(Track track, RgnHandle) { isValid(track); }

RgnHandle GetMovieBoundsRgn_priv(Movie movie) {
  return hasCurrentRegions(movie) ? CloneRgn_priv((*movie)->space.boundsRgn) : nullptr;
}

RgnHandle GetMovieDisplayBoundsRgn_priv(Movie movie) {
  if (!hasCurrentRegions(movie)) return nullptr;
  RgnHandle region = (*movie)->space.displayBoundsRgn;
  // A movie that covers nothing gives an empty region, which sets it apart from the NULL for an
  // invalid movie.
  return region ? CloneRgn_priv(region) : nothing();
}

// The stretch of time may lie anywhere in the movie, so the region is calculated for it and not
// taken from those kept for the current display.
RgnHandle GetMovieSegmentDisplayBoundsRgn_priv(Movie movie, TimeValue time, TimeValue duration) {
  if (!isValid(movie)) return nullptr;
  return CalcMovieSrcBoundsRgn_priv(movie, (*movie)->playMode, time, duration, false, wholeTracks);
}

// What it copies is displayRgn, not displayBoundsRgn. The method below cuts that copy with the
// movie's display clip and leaves the kept region whole.
RgnHandle GetTrackDisplayBoundsRgn_priv(Track track) {
  return hasCurrentRegions(track) ? CloneRgn_priv((*track)->space.displayRgn) : nullptr;
}

RgnHandle GetTrackDisplayRgn_priv(Track track) {
  RgnHandle region = GetTrackDisplayBoundsRgn_priv(track);
  if (!region) return nullptr;
  if (RgnHandle clip = (*(*track)->movie)->space.displayClipRgn) SectRgn(region, clip, region);
  return region;
}

RgnHandle GetTrackBoundsRgn_priv(Track track) {
  if (!isValid(track)) return nullptr;
  // A track that plays nothing at the current time has an empty area, while NULL means an invalid
  // track or a lack of memory.
  if (!isActive(track, -1, 0)) return nothing();
  return CalcTrackSrcBoundsRgn_priv(track, GetMovieTime_priv((*track)->movie, nullptr), nullptr,
                                    shownByHandlers);
}

RgnHandle GetTrackMovieBoundsRgn_priv(Track track) {
  RgnHandle region = GetTrackBoundsRgn_priv(track);
  // The track's matrix takes the region from track to movie coordinates.
  if (region) dropError("without memory it stays where it was", mapArea((*track)->matrix, region));
  return region;
}

RgnHandle GetTrackSegmentDisplayBoundsRgn_priv(Track track, TimeValue time, TimeValue duration) {
  if (!isValid(track)) return nullptr;
  // The stretch of time decides only whether the answer is empty. Otherwise the region that is
  // kept for the track is copied.
  if (!isActive(track, time, duration)) return nothing();
  CheckCoverage_priv((*track)->movie, -1);
  return CloneRgn_priv((*track)->space.displayBoundsRgn);
}

bool PtInMovie_priv(Movie movie, Point point) {
  return hasCurrentRegions(movie) && isInside(point, movie, (*movie)->space.displayRgn);
}

// Besides being hit, the track must be used in the movie's play mode, or hasCurrentRegions answers
// false.
bool PtInTrack_priv(Track track, Point point) {
  return hasCurrentRegions(track) && isInside(point, (*track)->movie, (*track)->space.displayRgn);
}
