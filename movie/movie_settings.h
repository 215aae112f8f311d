// What one movie can take over from another. The call is described in kinemo/movie_status.h.
#pragma once

#include "kinemo/types.h"

OSErr CopyMovieSettings_priv(Movie from, Movie to);
