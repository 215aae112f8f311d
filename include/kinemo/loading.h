// Loading parts of a movie into memory, so that they play without waiting for a slow disk, and what a movie
// needs that is not installed. What is loaded is at hand for a while, but the movie still needs its data: the
// file must stay, and a disk must not be taken out.
#pragma once

#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// Enabled tracks only. Movies and tracks take movie times, a media its own. The movie's progress procedure is
// told how far it is. The flags go to the media handlers. A movie loads two seconds of all its tracks at a
// time; with any of the flags 0x1E it loads one track after the other. The first error ends the loading and
// is answered and recorded; noSampleAtTime for a media that ends before the time. A movie that still grows
// (kinemo/opening.h) cannot be loaded up to its present end (dataStillArriving).
OSErr LoadMovieIntoRam(Movie movie, TimeValue time, TimeValue duration, std::uint32_t flags);
OSErr LoadTrackIntoRam(Track track, TimeValue time, TimeValue duration, std::uint32_t flags);
OSErr LoadMediaIntoRam(Media media, TimeValue time, TimeValue duration, std::uint32_t flags);

// The components that the movie's tracks need and do not have: an array of dictionaries, one for each track,
// with "TrackID", "MediaType" and "MissingComponents", which holds a MissingComponent for each. NULL when
// nothing is missing. The caller releases it. The options may be NULL; "ConsiderAllTracks" (a boolean) looks
// at disabled tracks too, "ComponentsToIgnore" (data of the same form) leaves components out.
OSErr KMGetMovieMissingComponents(Movie movie, MRDictionaryRef options, MRArrayRef* missing);

}  // extern "C"

struct MissingComponent {
  OSType type, subtype, manufacturer;
  std::uint32_t flags, flagsMask;
};
static_assert(sizeof(MissingComponent) == 20);
