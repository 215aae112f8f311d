// The poster on the screen.
#include "host/drop_error.h"
#include "kinemo/matrices.h"
#include "movie/activation.h"
#include "movie/layers.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/valid.h"

// Lets the movie play its poster for a single task. Mode, rate, time, segment and matrix are saved
// before, as each is changed for that.
void ShowMoviePoster_priv(Movie movie) {
  if (!isValid(movie)) return;
  const std::int16_t playMode = (*movie)->playMode;
  (*movie)->playMode = playsPoster;
  const Fixed rate = GetMovieRate_priv(movie);
  if (rate != 0) SetMovieRate_priv(movie, 0);
  TimeRecord time{};
  GetMovieTime_priv(movie, &time);
  const MovieSegment segment = (*movie)->activeSegment;
  SetMovieActiveSegment_priv(movie, -1, 0);
  SetMovieTimeValue_priv(movie, (*movie)->posterTime);
  MovieLayeringChanged_priv(movie);

  const MatrixRecord matrix = (*movie)->matrix;
  const bool hasBox = (*movie)->space.posterBoxSet;
  if (hasBox)
    dropError("the poster is as large as the movie then", fitMovie(movie, Rect((*movie)->space.posterBox)));
  MoviesTask_priv(movie, 0);
  // The task can run code that disposes of the movie. Nothing may be put back into it then.
  if (!isMovie(movie)) return;

  (*movie)->playMode = playMode;
  // The segment comes before the time and the rate comes last, so the movie runs on from its old
  // time and not from the poster's.
  restoreActiveSegment(movie, segment);
  SetMovieTime_priv(movie, &time);
  if (rate != 0) SetMovieRate_priv(movie, rate);
  if (hasBox) PrivateSetMovieMatrix_priv(movie, &matrix, keepsMovieUnchanged);
  MovieLayeringChanged_priv(movie);
}
