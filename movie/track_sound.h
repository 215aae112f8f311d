// Tracks that play through the movie's audio context.
#pragma once

#include "movie/records.h"

bool trackWantsAudioContext(Track track);
// For ForEachTrack_priv: sets the bool behind the Word when the track is enabled, wants an audio context, and
// its movie may have one.
OSErr needsMovieAudioContext(Track track, Word isNeeded);

// For ForEachTrack_priv: tells the media's handler the movie's audio context.
OSErr setupTrackAudioSubContext(Track track, Word);

// The movie's audio context; a movie without one first gets one for the default output device. NULL when that
// fails.
KMAudioContext assureMovieAudioContext(Movie movie);
