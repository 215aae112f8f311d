// The rectangles around movies, and fitting a movie into one.
#include <algorithm>
#include <climits>

#include "editing/alternates.h"
#include "editing/editing.h"
#include "host/fixed.h"
#include "kinemo/matrices.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/movie_regions.h"
#include "movie/owned_rgn.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

constexpr OSErr noBoxGiven = -2036;
constexpr Fixed one = 0x10000;

Fixed toFixed(int coordinate) {
  return static_cast<Fixed>(std::int64_t{std::clamp(coordinate, SHRT_MIN, SHRT_MAX)} * one);
}

void matrixWasFitted(Movie movie) {
  PrivateSetMovieMatrix_priv(movie, nullptr, movieMatrixWasEdited | keepsMovieUnchanged);
}

// How much a side must grow. A side without length gets the scale 0, which is taken back when the movie has
// no pictures at all.
Fixed growth(int from, int to, Fixed* entry) {
  if (from != 0) return FixDiv(to, from);
  *entry = 0;
  return one;
}

OSErr fit(Movie movie, const Rect& box) {
  const MatrixRecord before = (*movie)->matrix;
  if (GetMatrixType(&before) < linearMatrixType) {
    (*movie)->matrix = identityMatrix;
    if (before.a < 0) (*movie)->matrix.a = -one;
    if (before.d < 0) (*movie)->matrix.d = -one;
    matrixWasFitted(movie);
  }
  Rect now{};
  GetMovieBox_priv(movie, &now);
  MatrixRecord& matrix = (*movie)->matrix;
  if (!(*movie)->space.boundsValid) {
    matrix = before;
    matrixWasFitted(movie);
    return memFullErr;
  }
  const Fixed scaleX = growth(now.right - now.left, box.right - box.left, &matrix.a);
  const Fixed scaleY = growth(now.bottom - now.top, box.bottom - box.top, &matrix.d);
  ScaleMatrix(&matrix, scaleX, scaleY, toFixed(now.left), toFixed(now.top));
  TranslateMatrix(&matrix, toFixed(-now.left), toFixed(-now.top));
  TranslateMatrix(&matrix, toFixed(box.left), toFixed(box.top));
  matrixWasFitted(movie);

  RgnHandle bounds = (*movie)->space.boundsRgn;
  if (bounds && !EmptyRgn(bounds)) return noErr;
  if (matrix.a == 0) matrix.a = one;
  if (matrix.d == 0) matrix.d = one;
  matrixWasFitted(movie);
  return noErr;
}

}  // namespace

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
    RSetMoviesError_priv(noBoxGiven);
    return noBoxGiven;
  }
  movieVisualContextBeginSpatialChanges(movie);
  OSErr error = fit(movie, *box);
  if (!(*movie)->alternates.autoOff && (*movie)->alternates.present) SelectMovieAlternates_priv(movie);
  const OSErr shown = movieVisualContextEndSpatialChanges(movie);
  if (error == noErr) error = shown;
  RSetMoviesError_priv(error);
  return error;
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
  const std::int16_t playMode = (*movie)->playMode;
  (*movie)->playMode = playsPoster;
  MovieLayeringChanged_priv(movie);
  const OwnedRgn region(
      CalcMovieSrcBoundsRgn_priv(movie, playsPoster, (*movie)->posterTime, 0, false, shownByHandlers));
  *box = {};
  if (region) GetRegionBounds(region.get(), box);
  (*movie)->playMode = playMode;
  MovieLayeringChanged_priv(movie);
}
