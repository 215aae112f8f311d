// What users see where a film's pictures have no decoder.
#pragma once

#include "host/grevel/regions.h"
#include "host/grevel/worlds.h"
#include "host/matrix.h"
#include "kinemo/types.h"

// Says in a window, where the track is, what is missing. Pictures in memory stay without: they may be kept, or go into
// another film. The clip, in the port's coordinates, may be NULL.
void tellOfMissingDecoder(Track track, CGrafPtr port, GDHandle device, const MatrixRecord& matrix,
                          RgnHandle clip);
