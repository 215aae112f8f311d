// Alternate tracks: versions of the same content, in several languages or of several qualities, of which only
// one plays. The library chooses it by the movie's language, by the depth of the screen and by what the
// machine can play.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// The next track of the same group; the track itself when it is alone.
Track GetTrackAlternate(Track track);
// Makes a group of the two tracks and of those that either is grouped with. With NULL the track leaves its
// group. invalidMovie for tracks of two movies.
void SetTrackAlternate(Track track, Track alternate);

// Enables the track of each group that suits best. A group in which no track is enabled is left alone.
void SelectMovieAlternates(Movie movie);
// Whether the library selects by itself when groups, screens or languages change. At first it does.
void SetAutoTrackAlternatesEnabled(Movie movie, bool enable);
// A classic language code. Groups without a track in that language stay as they are. A film that is opened again chooses anew,
// by its user's language; newMovieDontAutoAlternates (kinemo/movies.h) keeps the tracks that were saved as enabled.
void SetMovieLanguage(Movie movie, std::int32_t language);

}  // extern "C"
