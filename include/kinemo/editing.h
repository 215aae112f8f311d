// Editing movies and their tracks.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// Lets the track play a stretch of its media from a time on, -1 for its end; what is there moves on. The
// times of the media are in its own time scale. 0x10000 is normal speed.
OSErr InsertMediaIntoTrack(Track track, TimeValue trackStart, TimeValue mediaTime, TimeValue mediaDuration,
                           Fixed mediaRate);

}  // extern "C"
