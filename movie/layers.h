// Matrices and layers inside the library: where tracks are shown, and in which order. The calls that clients
// have too are described in kinemo/layers.h.
#pragma once

#include "kinemo/layers.h"
#include "kinemo/types.h"

void GetMovieMatrix_priv(Movie movie, MatrixRecord* matrix);
void SetMovieMatrix_priv(Movie movie, const MatrixRecord* matrix);
enum MovieMatrixFlags : std::uint16_t {
  movieMatrixWasEdited = 0x1,  // the record's own matrix has changed already, and the argument is not read
  keepsMovieUnchanged = 0x2,   // does not count as a change of the movie
};
void PrivateSetMovieMatrix_priv(Movie movie, const MatrixRecord* matrix, std::uint16_t flags);
// The movie's own matrix, to be edited in place. PrivateSetMovieMatrix_priv must hear of it.
MatrixRecord* GetMovieMatrixPtr_priv(Movie movie);

void GetTrackMatrix_priv(Track track, MatrixRecord* matrix);
void SetTrackMatrix_priv(Track track, const MatrixRecord* matrix);
// Stores the matrix, NULL for identity, without looking whether it differs and without bumping a seed.
void PrivateSetTrackMatrix_priv(Track track, const MatrixRecord* matrix);
// What was derived from the track's matrix and media is no longer current.
void TrackMatrixChanged_priv(Track track);
// Where the tracks are on the display is no longer known.
void MovieTracksDisplayChanged(Movie movie);
[[nodiscard]] OSErr GetTrackDisplayMatrix_priv(Track track, MatrixRecord* matrix);
// Brings the track's display matrices up to date, with what its media handler says now.
void refreshDisplayMatrix(Track track);

std::int16_t GetTrackLayer_priv(Track track);
void SetTrackLayer_priv(Track track, std::int16_t layer);
// Orders the tracks anew, after one came, went, changed its layer or use, or was enabled or disabled.
void MovieLayeringChanged_priv(Movie movie);
// The same when only this track has changed: its use, or that it has a media now. Films can have thousands.
void TrackUseChanged(Track track);
Track GetNextTrackForCompositing_priv(Movie movie, Track track);
Track GetPrevTrackForCompositing_priv(Movie movie, Track track);
void SetTrackPrecompositeFlags_priv(Track track, std::uint32_t flags);
void SetTrackPrecompositeFlagsWithMask_priv(Track track, std::uint32_t flags, std::uint32_t mask);
void TrackCompositingChanged_priv(Track track);

// Which layers the tracks of one movie get when they join another, so that they lie in front of its tracks.
struct TrackLayerMap {
  std::int16_t count;
  std::int16_t reserved;
  struct {
    std::int16_t from, to;
  } entries[1];
};
using TrackLayerMapHandle = TrackLayerMap**;
// NULL when they lie in front already. The caller disposes of the handle.
TrackLayerMapHandle MakeTrackLayerMap_priv(Movie source, Movie destination);
// A layer that is not in the map, which may be NULL, stays what it is.
std::int16_t MapTrackLayer_priv(TrackLayerMapHandle map, std::int16_t layer);
