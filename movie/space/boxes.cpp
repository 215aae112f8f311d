// The rectangles around movies, and fitting a movie into one.
#include <algorithm>
#include <climits>
#include <utility>

#include "editing/alternates.h"
#include "editing/editing.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/matrices.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

constexpr OSErr noBoxGiven = -2036;

Fixed toFixed(int coordinate) {
  return static_cast<Fixed>(std::int64_t{std::clamp(coordinate, SHRT_MIN, SHRT_MAX)} * fixedOne);
}

void matrixWasFitted(Movie movie) {
  PrivateSetMovieMatrix_priv(movie, nullptr, movieMatrixWasEdited | keepsMovieUnchanged);
}

// Where the movie is when all its pictures are seen: without its clip, and with the tracks that are switched
// off. Empty without any pictures. A matrix that has made them vanish is given up.
Rect boxOfAllPictures(Movie movie) {
  Rect all{};
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const TrackType& track = **(*movie)->tracks[i];
    Rect own{0, 0, FixRound(track.height), FixRound(track.width)};
    TransformRect(&track.matrix, &own, nullptr);
    if (EmptyRect(&own)) continue;
    EmptyRect(&all) ? void(all = own) : UnionRect(&all, &own, &all);
  }
  Rect box = all;
  TransformRect(&(*movie)->matrix, &box, nullptr);
  if (!EmptyRect(&box) || EmptyRect(&all)) return box;
  (*movie)->matrix = identityMatrix;
  return all;
}

// Lets a movie that is seen in one box be seen in another.
void moveBox(const Rect& from, const Rect& to, MatrixRecord* matrix) {
  ScaleMatrix(matrix, FixDiv(to.right - to.left, from.right - from.left),
              FixDiv(to.bottom - to.top, from.bottom - from.top), toFixed(from.left), toFixed(from.top));
  TranslateMatrix(matrix, toFixed(-from.left), toFixed(-from.top));
  TranslateMatrix(matrix, toFixed(to.left), toFixed(to.top));
}

}  // namespace

OSErr fitMovie(Movie movie, const Rect& box) {
  const MatrixRecord before = (*movie)->matrix;
  Rect now{};
  GetMovieBox_priv(movie, &now);
  if (EmptyRect(&now) && EmptyRect(&box) && (*movie)->space.boundsValid) {
    // The box of a movie that shows nothing says nothing about the size of its pictures.
    TranslateMatrix(&(*movie)->matrix, toFixed(box.left) - before.tx, toFixed(box.top) - before.ty);
    matrixWasFitted(movie);
    return noErr;
  }
  if (GetMatrixType(&before) < linearMatrixType) {
    (*movie)->matrix = identityMatrix;
    if (before.a < 0) (*movie)->matrix.a = -fixedOne;
    if (before.d < 0) (*movie)->matrix.d = -fixedOne;
    matrixWasFitted(movie);
  }
  GetMovieBox_priv(movie, &now);
  if (!(*movie)->space.boundsValid) {
    (*movie)->matrix = before;
    matrixWasFitted(movie);
    return memFullErr;
  }
  // What is not seen now has its size all the same.
  if (EmptyRect(&now)) now = boxOfAllPictures(movie);
  MatrixRecord& matrix = (*movie)->matrix;
  if (EmptyRect(&now)) {
    TranslateMatrix(&matrix, toFixed(box.left) - matrix.tx, toFixed(box.top) - matrix.ty);
    matrixWasFitted(movie);
  } else {
    // Tracks of odd sizes do not end where pixels do, so that their box is a little larger or smaller than they
    // are. What is left of that when they are scaled goes the next time.
    for (int tries = 0; tries < 3 && now != box && !EmptyRect(&now); ++tries) {
      moveBox(now, box, &matrix);
      matrixWasFitted(movie);
      GetMovieBox_priv(movie, &now);
    }
  }
  return noErr;
}

void GetMovieBox_priv(Movie movie, Rect* box) {
  if (!isValid(movie)) return;
  if (!(*movie)->space.boundsValid) {
    coverageChanged(movie);
    CheckCoverage_priv(movie, -1);
  }
  if (box) *box = (*movie)->space.movieBox;
}

void GetMovieNaturalBoundsRect_priv(Movie movie, Rect* bounds) {
  if (!isValid(movie)) return;
  CheckCoverage_priv(movie, -1);
  if (bounds) *bounds = (*movie)->space.naturalBounds;
}

OSErr SetMovieBox_priv(Movie movie, const Rect* box) {
  if (!isValid(movie)) return invalidMovie;
  if (!box) {
    return recorded(noBoxGiven);
  }
  movieVisualContextBeginSpatialChanges(movie);
  OSErr error = withoutExceptions([&] {
    const OSErr fitted = fitMovie(movie, *box);
    if (!(*movie)->alternates.autoOff && (*movie)->alternates.present) SelectMovieAlternates_priv(movie);
    return fitted;
  });
  const OSErr shown = movieVisualContextEndSpatialChanges(movie);
  if (error == noErr) error = shown;
  return recorded(error);
}

void SetPosterBox_priv(Movie movie, const Rect* box) {
  if (!isValid(movie)) return;
  if (!box) {
    RSetMoviesError_priv(noBoxGiven);
    return;
  }
  (*movie)->space.posterBox = *box;
  (*movie)->space.posterBoxSet = true;
}

void GetPosterBox_priv(Movie movie, Rect* box) {
  if (!isValid(movie) || !box) return;
  if ((*movie)->space.posterBoxSet) {
    *box = (*movie)->space.posterBox;
    return;
  }
  const std::int16_t playMode = std::exchange((*movie)->playMode, playsPoster);
  // The poster can lie outside of it.
  const MovieSegment segment = std::exchange((*movie)->activeSegment, {-1, 0});
  MovieLayeringChanged_priv(movie);
  const OwnedRgn region(
      CalcMovieSrcBoundsRgn_priv(movie, playsPoster, (*movie)->posterTime, 0, false, shownByHandlers));
  *box = {};
  if (region) GetRegionBounds(region.get(), box);
  (*movie)->playMode = playMode;
  (*movie)->activeSegment = segment;
  MovieLayeringChanged_priv(movie);
}
