// What tracks say about themselves. Their flags are in track_flags.cpp.
#include "editing/mattes.h"
#include "kinemo/calls/media_handler.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/dates.h"
#include "movie/handles.h"
#include "movie/records.h"
#include "movie/seeds.h"
#include "movie/track.h"
#include "movie/valid.h"

// Gives out and changes what a track says of itself. The getters check the track and answer 0 or
// null for a bad one. Clip region and matte are copied both ways, so the track and its callers
// never share one, and setting them also raises the track's seed.
std::int32_t GetTrackID_priv(Track track) { return isValid(track) ? (*track)->trackID : 0; }
Movie GetTrackMovie_priv(Track track) { return isValid(track) ? (*track)->movie : nullptr; }

Media GetTrackMedia_priv(Track track) {
  if (!isValid(track)) return nullptr;
  Media media = (*track)->media;
  // The result is dropped on purpose of the flow: the media is returned whether or not it passes
  // the check.
  isValid(media);
  return media;
}

// Null stands for a bad track, a bad media and a missing handler alike, so callers need only one
// test.
ComponentInstance GetTrackMediaComponent_priv(Track track) {
  Media media = isTrack(track) ? (*track)->media : nullptr;
  return isMedia(media) ? (*media)->handler : nullptr;
}

// The version is the top byte, above the flags: 0x01000007 gives 1.
std::int32_t GetTrackVersion_priv(Track track) {
  return isValid(track) ? static_cast<std::int32_t>((*track)->versionFlags) >> 24 : 0;
}
TimeValue GetTrackDuration_priv(Track track) { return isValid(track) ? (*track)->duration : 0; }
std::int16_t GetTrackVolume_priv(Track track) { return isValid(track) ? (*track)->volume : 0; }
std::uint32_t GetTrackCreationTime_priv(Track track) {
  return isValid(track) ? localTime((*track)->creationTime) : 0;
}
std::uint32_t GetTrackModificationTime_priv(Track track) {
  return isValid(track) ? localTime((*track)->modificationTime) : 0;
}

void GetTrackDimensions_priv(Track track, Fixed* width, Fixed* height) {
  if (!isValid(track)) return;
  if (width) *width = (*track)->width;
  if (height) *height = (*track)->height;
}

std::uint32_t GetTrackSeed_priv(Track track) { return isValid(track) ? (*track)->seed : 0; }

void BumpTrackSeed_priv(Track track) {
  if (!isValid(track)) return;
  Movie movie = (*track)->movie;
  // While the seeds are frozen, neither the track's seed nor the movie's count of changes moves.
  if ((*movie)->seedsFrozen) return;
  bumpSeed(&(*track)->seed);
  countChange(movie);
}

RgnHandle GetTrackClipRgn_priv(Track track) {
  return isValid(track) ? CloneRgn_priv((*track)->space.clipRgn) : nullptr;
}

void SetTrackClipRgn_priv(Track track, RgnHandle region) {
  // Setting an equal region changes nothing, not even the seed.
  if (!isValid(track) || AreRegionsEqual_priv((*track)->space.clipRgn, region)) return;
  RgnHandle copy = CloneRgn_priv(region);
  // A null region removes the clip, but a copy that failed leaves the old one in place.
  if (region && !copy) return;
  if (RgnHandle old = (*track)->space.clipRgn) DisposeRgn(old);
  (*track)->space.clipRgn = copy;
  areaChanged(track);
  BumpTrackSeed_priv(track);
}

PixMapHandle GetTrackMatte_priv(Track track) {
  PixMapHandle copy = nullptr;
  if (isValid(track) && (*track)->space.matte)
    RSetMoviesError_priv(CopyMatte_priv((*track)->space.matte, &copy));
  return copy;
}

void SetTrackMatte_priv(Track track, PixMapHandle matte) {
  if (!isValid(track)) return;
  PixMapHandle copy = nullptr;
  if (matte) {
    const OSErr error = CopyMatte_priv(matte, &copy);
    RSetMoviesError_priv(error);
    // The old matte is still untouched here, so a failed copy changes nothing.
    if (error != noErr) return;
  }
  DisposeMatte_priv((*track)->space.matte);
  (*track)->space.matte = copy;
  coverageChanged((*track)->movie);
  BumpTrackSeed_priv(track);
  // The handler gets the track's own copy, not the caller's matte, or null when the matte was
  // removed.
  if (ComponentInstance handler = GetTrackMediaComponent_priv(track)) MediaSetMatteReference(handler, copy);
}
