// Masks: pixel buffers of alpha values, which say what of a track or movie is seen.
#pragma once

#include "host/grevel/ports.h"
#include "host/mirel/owned.h"
#include "kinemo/visual_contexts.h"
#include "movie/records.h"

// What is inside the region, or in the pixels of the matte: a buffer of alpha values, or none.
Owned<VIPixelBufferRef> newMask(std::int32_t width, std::int32_t height, RgnHandle region, PixMapHandle matte,
                                Point origin);
// Where the movie's tracks are inside its box; none when they fill it.
Owned<VIPixelBufferRef> movieMask(Movie movie);
