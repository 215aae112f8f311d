// Playing the preview of a movie.
#include "movie/activation.h"
#include "movie/layers.h"
#include "movie/movie_time.h"
#include "movie/tasking.h"
#include "movie/valid.h"

namespace {

constexpr Fixed normalSpeed = 0x10000;

bool hasFailed() { return RGetMoviesError_priv() != noErr; }

void showPreview(Movie movie, bool isPreview) {
  (*movie)->space.boundsValid = false;
  (*movie)->playMode = isPreview ? playsPreview : playsMovie;
  if (isPreview) {
    SetMovieActiveSegment_priv(movie, (*movie)->previewTime, (*movie)->previewDuration);
  } else {
    SetMovieActiveSegment_priv(movie, -1, 0);
  }
  MovieLayeringChanged_priv(movie);
}

void play(Movie movie, MoviePreviewCallOutUPP callOut, Word refCon) {
  if (!hasFailed()) GoToBeginningOfMovie_priv(movie);
  if (!hasFailed()) SetMovieRate_priv(movie, normalSpeed);
  while (!hasFailed()) {
    MoviesTask_priv(movie, 0);
    if (!*movie || hasFailed() || IsMovieDone_priv(movie)) return;
    if (callOut && callOut(refCon)) return;
    if (!*movie) return;
  }
}

}  // namespace

void PlayMoviePreview_priv(Movie movie, MoviePreviewCallOutUPP callOut, Word refCon) {
  if (!isValid(movie) || hasFailed()) return;
  const bool wasPreview = (*movie)->playMode == playsPreview;
  const TimeValue time = GetMovieTime_priv(movie, nullptr);
  const Fixed rate = (*movie)->rate;
  const MovieType::Segment segment = (*movie)->activeSegment;
  if (!wasPreview) showPreview(movie, true);
  play(movie, callOut, refCon);
  if (!*movie) return;
  if (rate != 0) SetMovieTimeValue_priv(movie, time);
  SetMovieRate_priv(movie, rate);
  if (((*movie)->playMode == playsPreview) != wasPreview) showPreview(movie, wasPreview);
  SetMovieActiveSegment_priv(movie, segment.start, segment.end - segment.start);
}
