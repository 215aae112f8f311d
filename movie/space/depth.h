// How many colours a movie has where it is drawn.
#pragma once

#include "host/grevel/ports.h"
#include "kinemo/types.h"

// What GetMovieMaxBitDepth_priv answers without a track, for regions that are known to be current.
std::int16_t depthOfMovie(Movie movie, GDHandle* device);
