// Loading movies, tracks and media into memory.
#pragma once

#include "movie/records.h"

// A part of the track, without reporting progress.
OSErr PrivateLoadTrackIntoRam_priv(Track track, TimeValue time, TimeValue duration, std::uint32_t flags);
// Tells the media that all of its parts have been asked for.
OSErr LoadMediaIntoRamComplete_priv(Media media);
