// What one movie can take over from another.
#pragma once

#include "movie/records.h"

// Matrix, clip region, user data, metadata, properties, colour table.
OSErr CopyMovieSettings_priv(Movie from, Movie to);
