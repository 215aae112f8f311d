// Tracks inside the library. The calls that clients have too are described in kinemo/tracks.h.
#pragma once

#include "host/component_call.h"
#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "kinemo/types.h"

Track NewMovieTrack_priv(Movie movie, Fixed width, Fixed height, std::int16_t volume);
// The track alone, without dimensions and volume.
Track PrivateNewMovieTrack_priv(Movie movie);
// Lets the movie's list of tracks hold so many.
[[nodiscard]] OSErr makeRoomForTracks(Movie movie, std::size_t count);
// The ID for a new track: the next one, or behind the largest one any that is unused.
std::int32_t takeTrackID(Movie movie);
void DisposeMovieTrack_priv(Track track);
// Lets go of one reference. The last one frees the track, with its media and all else it has.
void InternalDisposeTrack_priv(Track track);
// The track's place in its movie, from 1; 0 when it is not there.
std::int32_t FindTrackIndex_priv(Track track);

std::int32_t GetTrackID_priv(Track track);
Movie GetTrackMovie_priv(Track track);
Media GetTrackMedia_priv(Track track);
// The media's handler, or NULL; records no error.
ComponentInstance GetTrackMediaComponent_priv(Track track);
std::int32_t GetTrackVersion_priv(Track track);
TimeValue GetTrackDuration_priv(Track track);
std::int16_t GetTrackVolume_priv(Track track);
void GetTrackDimensions_priv(Track track, Fixed* width, Fixed* height);
std::uint32_t GetTrackCreationTime_priv(Track track);
std::uint32_t GetTrackModificationTime_priv(Track track);

// The flags without the version. A value with the top bit set changes them without bumping any seed.
std::uint32_t GetTrackFlags_priv(Track track);
void SetTrackFlags_priv(Track track, std::uint32_t value, std::uint32_t mask);
bool GetTrackEnabled_priv(Track track);
void SetTrackEnabled_priv(Track track, bool enabled);
bool GetOriginalTrackEnabled_priv(Track track);
std::uint32_t GetTrackUsage_priv(Track track);
void SetTrackUsage_priv(Track track, std::uint32_t usage);

RgnHandle GetTrackClipRgn_priv(Track track);
void SetTrackClipRgn_priv(Track track, RgnHandle region);
PixMapHandle GetTrackMatte_priv(Track track);
void SetTrackMatte_priv(Track track, PixMapHandle matte);

// Bumping does nothing while the movie's seeds are frozen.
std::uint32_t GetTrackSeed_priv(Track track);
void BumpTrackSeed_priv(Track track);

// For ForEachTrack_priv: does what the track's load settings ask for. The first pass starts loading, the
// second, with true in the Word, ends it.
[[nodiscard]] OSErr preloadTrack(Track track, Word complete);
