// Where a movie puts its tracks, and in which order it draws them.
//
// A track's matrix maps its picture into the movie, the movie's matrix maps the movie into its port. A layer
// is a number: the lower, the nearer to the viewer. Tracks of one layer lie in the order in which the movie
// has them, the first one behind. NULL for a matrix that is set stands for the identity. Setting what is
// there already changes nothing.
#pragma once

#include "host/matrix.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

enum TrackPrecompositeFlags : std::uint32_t {
  precompositeFirst = 0x1,  // served before all others, and takes no space of its own
  precompositeIdle = 0x2,   // asked before each pass whether it wants to do something
};

extern "C" {

void GetMovieMatrix(Movie movie, MatrixRecord* matrix);
void SetMovieMatrix(Movie movie, const MatrixRecord* matrix);
void GetTrackMatrix(Track track, MatrixRecord* matrix);
void SetTrackMatrix(Track track, const MatrixRecord* matrix);
// From the track's media into the port: the media's own matrix, the track's and the movie's together.
OSErr GetTrackDisplayMatrix(Track track, MatrixRecord* matrix);

std::int16_t GetTrackLayer(Track track);
void SetTrackLayer(Track track, std::int16_t layer);

// The enabled tracks that are used now, also those without a picture, from back to front and from front to
// back. NULL for the track begins, and NULL is answered at the end. The movie may be NULL when there is a
// track; noTrackInMovie when the track is not the movie's.
Track GetNextTrackForCompositing(Movie movie, Track track);
Track GetPrevTrackForCompositing(Movie movie, Track track);

// The first form sets precompositeFirst only, the second those flags that the mask selects.
void SetTrackPrecompositeFlags(Track track, std::uint32_t flags);
void SetTrackPrecompositeFlagsWithMask(Track track, std::uint32_t flags, std::uint32_t mask);
// For media handlers whose pictures became transparent, or no longer are.
void TrackCompositingChanged(Track track);

}  // extern "C"
