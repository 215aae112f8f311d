// Tracks that play through the movie's audio context.
#pragma once

#include "kinemo/types.h"

bool trackWantsAudioContext(Track track);
// For ForEachTrack_priv: sets the bool behind the Word when the track is enabled, wants an audio context, and
// its movie may have one.
[[nodiscard]] OSErr needsMovieAudioContext(Track track, Word isNeeded);

// For ForEachTrack_priv: gives the track's media handler the movie's audio context.
[[nodiscard]] OSErr setupTrackAudioSubContext(Track track, Word unused);
// For ForEachTrack_priv: takes it away again.
OSErr unsetupTrackAudioSubContext(Track track, Word unused);

// The calls that clients have too are described in kinemo/track_properties.h.
[[nodiscard]] OSErr PrivateAllocateTrackAudioSubContext_priv(Track track, std::uint32_t flags,
                                                             KMAudioContext* context);
[[nodiscard]] OSErr PrivateReleaseTrackAudioSubContext_priv(Track track, std::uint32_t flags,
                                                            KMAudioContext context);

// The movie's audio context; a movie without one first gets one for the default output device. NULL when that
// fails.
KMAudioContext assureMovieAudioContext(Movie movie);
