// Matrices and layers: where tracks are shown, and in which order.
#pragma once

#include "movie/records.h"

// Stores the matrix, NULL for identity, without looking whether it differs and without bumping a seed.
void PrivateSetTrackMatrix_priv(Track track, const MatrixRecord* matrix);
// What was derived from the track's matrix and media is no longer current.
void TrackMatrixChanged_priv(Track track);
// Orders the tracks anew, after one came, went, changed its layer or use, or was enabled or disabled.
void MovieLayeringChanged_priv(Movie movie);
