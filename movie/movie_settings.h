// What one movie can take over from another. The call is described in kinemo/movie_status.h.
#pragma once

#include "movie/records.h"

OSErr CopyMovieSettings_priv(Movie from, Movie to);
