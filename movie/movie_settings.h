// What one movie can take over from another, and what an edit leaves of it. The call is described in
// kinemo/movie_status.h.
#pragma once

#include "kinemo/types.h"

[[nodiscard]] OSErr CopyMovieSettings_priv(Movie from, Movie to);

// Moves selection, preview and poster into a movie that has become shorter.
void keepTimesInMovie(Movie movie);
// The same when only one track has changed. Whoever leaves nothing in a movie may be about to fill it anew.
void keepTimesAfterTrackEdit(Movie movie);
