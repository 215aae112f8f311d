/*
 * Exposes the matrices, layer numbers and compositing state of movies and tracks by way of enter;
 * matrices are read into storage the caller owns and set from a const pointer.
 */
#include "kinemo/layers.h"
#include "entry/enter.h"
#include "movie/layers.h"

void GetMovieMatrix(Movie movie, MatrixRecord* matrix) { return enter(GetMovieMatrix_priv, movie, matrix); }
void SetMovieMatrix(Movie movie, const MatrixRecord* matrix) {
  return enter(SetMovieMatrix_priv, movie, matrix);
}
void GetTrackMatrix(Track track, MatrixRecord* matrix) { return enter(GetTrackMatrix_priv, track, matrix); }
void SetTrackMatrix(Track track, const MatrixRecord* matrix) {
  return enter(SetTrackMatrix_priv, track, matrix);
}
// Unlike the other two matrix getters, this one returns an OSErr, so check it before using the
// matrix.
OSErr GetTrackDisplayMatrix(Track track, MatrixRecord* matrix) {
  return enter(GetTrackDisplayMatrix_priv, track, matrix);
}
std::int16_t GetTrackLayer(Track track) { return enter(GetTrackLayer_priv, track); }
void SetTrackLayer(Track track, std::int16_t layer) { return enter(SetTrackLayer_priv, track, layer); }
// The current position is the track argument, so a caller walks the tracks by passing each
// returned track into the next call.
Track GetNextTrackForCompositing(Movie movie, Track track) {
  return enter(GetNextTrackForCompositing_priv, movie, track);
}
Track GetPrevTrackForCompositing(Movie movie, Track track) {
  return enter(GetPrevTrackForCompositing_priv, movie, track);
}
void SetTrackPrecompositeFlags(Track track, std::uint32_t flags) {
  return enter(SetTrackPrecompositeFlags_priv, track, flags);
}
// flags and mask have the same type, so a swap would compile silently.
void SetTrackPrecompositeFlagsWithMask(Track track, std::uint32_t flags, std::uint32_t mask) {
  return enter(SetTrackPrecompositeFlagsWithMask_priv, track, flags, mask);
}
void TrackCompositingChanged(Track track) { return enter(TrackCompositingChanged_priv, track); }
