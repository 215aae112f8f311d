// The matrices of movies and tracks, and what follows from them.
#include "kinemo/matrices.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/calls/media_handler.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// Keeps the matrices of movies and tracks and combines them into the one that leads from a media's
// picture to the display. Setting a matrix marks the combined ones as out of date and reports the
// change; refreshDisplayMatrix works them out later, applying the media's matrix first, then the
// track's, then the movie's. NULL given as a matrix to set means identity.
const MatrixRecord& orIdentity(const MatrixRecord* matrix) { return matrix ? *matrix : identityMatrix; }

void forgetDisplayMatrix(TrackType& track) {
  track.space.displayMatrixValid = false;
  track.space.matrixChangePending = true;
}

}  // namespace

void GetMovieMatrix_priv(Movie movie, MatrixRecord* matrix) {
  if (isValid(movie) && matrix) *matrix = (*movie)->matrix;
}

void SetMovieMatrix_priv(Movie movie, const MatrixRecord* matrix) {
  PrivateSetMovieMatrix_priv(movie, matrix, 0);
}

void PrivateSetMovieMatrix_priv(Movie movie, const MatrixRecord* matrix, std::uint16_t flags) {
  if (!isValid(movie)) return;
  // With movieMatrixWasEdited the record already holds the new matrix, for instance written
  // through GetMovieMatrixPtr_priv. There is no old value to compare then, and the argument is
  // ignored.
  if (!(flags & movieMatrixWasEdited)) {
    if (EqualMatrix(&orIdentity(matrix), &(*movie)->matrix)) return;
    (*movie)->matrix = orIdentity(matrix);
  }
  boundsChanged(movie);
  MovieType& record = **movie;  // a client that heard of it may have added tracks, and the record moves then
  if (!record.space.keepDisplayRegions) {
    // With displayRgn gone as well, the next UpdateMovieFinalBounds_priv has nothing to keep as
    // the previous region.
    replaceRegion(&record.space.previousDisplayRgn, nullptr);
    replaceRegion(&record.space.displayRgn, nullptr);
  }
  MovieTracksDisplayChanged(movie);
  for (std::int32_t i = 0; i < record.trackCount; ++i) forgetDisplayMatrix(**record.tracks[i]);
  if (!(flags & keepsMovieUnchanged)) countChange(movie);
}

MatrixRecord* GetMovieMatrixPtr_priv(Movie movie) { return isValid(movie) ? &(*movie)->matrix : nullptr; }

void GetTrackMatrix_priv(Track track, MatrixRecord* matrix) {
  if (isValid(track) && matrix) *matrix = (*track)->matrix;
}

void SetTrackMatrix_priv(Track track, const MatrixRecord* matrix) {
  if (!isValid(track) || EqualMatrix(&orIdentity(matrix), &(*track)->matrix)) return;
  PrivateSetTrackMatrix_priv(track, matrix);
  BumpTrackSeed_priv(track);
}

// Unlike SetTrackMatrix_priv it neither compares the matrices nor raises the track's seed.
void PrivateSetTrackMatrix_priv(Track track, const MatrixRecord* matrix) {
  if (!isValid(track)) return;
  (*track)->matrix = orIdentity(matrix);
  TrackMatrixChanged_priv(track);
}

void TrackMatrixChanged_priv(Track track) {
  if (!isValid(track)) return;
  forgetDisplayMatrix(**track);
  areaChanged(track);
}

void MovieTracksDisplayChanged(Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    (*(*movie)->tracks[i])->space.displayBoundsValid = false;
  }
}

void refreshDisplayMatrix(Track track) {
  std::uint32_t seed = (*track)->space.mediaMatrixSeed;
  MatrixRecord display = identityMatrix;
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  // The handler is asked even when the matrix is valid, because only its seed reveals that the
  // media's own matrix has changed.
  const bool hasAnswer = handler && MediaGetMediaMatrix(handler, &seed, &display) == noErr;
  TrackType& record = **track;
  if (!hasAnswer) {
    // A handler that failed may have written into the matrix, so it is set back to identity.
    display = identityMatrix;
  } else if (seed != record.space.mediaMatrixSeed) {
    record.space.mediaMatrixSeed = seed;
    record.space.displayBoundsValid = false;
    forgetDisplayMatrix(record);
  }
  if (record.space.displayMatrixValid) return;
  record.space.trackMovieMatrix = record.matrix;
  // ConcatMatrix applies its first matrix after the second. With a track that doubles and a movie
  // that shifts by 10, a point at 3 goes to 6 and then to 16.
  ConcatMatrix(&(*record.movie)->matrix, &record.space.trackMovieMatrix);
  ConcatMatrix(&record.space.trackMovieMatrix, &display);
  record.space.displayMatrix = display;
  record.space.displayMatrixValid = true;
}

OSErr GetTrackDisplayMatrix_priv(Track track, MatrixRecord* matrix) {
  if (!isValid(track)) return invalidTrack;
  if (!matrix) {
    return recorded(paramErr);
  }
  CheckCoverage_priv((*track)->movie, -1);
  // The check passes over tracks that are not drawn.
  if (!(*track)->space.displayMatrixValid) refreshDisplayMatrix(track);
  *matrix = (*track)->space.displayMatrix;
  return noErr;
}
