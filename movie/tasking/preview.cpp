// Playing the preview of a movie.
#include "host/fixed.h"
#include "kinemo/time_bases.h"
#include "movie/activation.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/movie_time.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/time_base.h"
#include "movie/valid.h"

namespace {

// The steps of the preview report through the library's error, not through results, so this is
// asked after each of them.
bool hasFailed() { return RGetMoviesError_priv() != noErr; }

void showPreview(Movie movie, bool isPreview) {
  boundsChanged(movie);
  (*movie)->playMode = isPreview ? playsPreview : playsMovie;
  if (isPreview) {
    SetMovieActiveSegment_priv(movie, (*movie)->previewTime, (*movie)->previewDuration);
  } else {
    // A start of -1 stands for no active segment, and the whole movie counts again.
    SetMovieActiveSegment_priv(movie, -1, 0);
  }
  MovieLayeringChanged_priv(movie);
}

// A movie that plays in a loop comes to no end. The preview is played once.
class PlaysOnce {
 public:
  explicit PlaysOnce(Movie movie) : movie_(movie), flags_(GetTimeBaseFlags_priv((*movie)->timeBase)) {
    SetTimeBaseFlags_priv((*movie)->timeBase, flags_ & ~(timeBaseLoops | timeBaseTurnsRound));
  }
  ~PlaysOnce() {
    // The movie may have been disposed of while it played, and then there are no flags to put
    // back.
    if (*movie_) SetTimeBaseFlags_priv((*movie_)->timeBase, flags_);
  }
  PlaysOnce(const PlaysOnce&) = delete;
  PlaysOnce& operator=(const PlaysOnce&) = delete;

 private:
  const Movie movie_;
  const std::int32_t flags_;
};

// Ends at an error, at the end of the preview, when the movie is gone, when client procedures may
// not run, or when the client's procedure answers other than 0. Without such a procedure only the
// other reasons count.
void play(Movie movie, MoviePreviewCallOutUPP callOut, Word refCon) {
  const PlaysOnce once(movie);
  if (!hasFailed()) GoToBeginningOfMovie_priv(movie);
  if (!hasFailed()) SetMovieRate_priv(movie, fixedOne);
  while (!hasFailed()) {
    MoviesTask_priv(movie, 0);
    if (!isMovie(movie) || hasFailed() || IsMovieDone_priv(movie)) return;
    const MovieProcedure call(movie);
    if (!call.mayRun() || (callOut && callOut(refCon))) return;
    if (!isMovie(movie)) return;
  }
}

}  // namespace

void PlayMoviePreview_priv(Movie movie, MoviePreviewCallOutUPP callOut, Word refCon) {
  if (!isValid(movie)) return;
  const MoviesErrorScope steps;
  const bool wasPreview = (*movie)->playMode == playsPreview;
  // Time, rate and segment must be noted before showPreview, which replaces the active segment.
  const TimeValue time = GetMovieTime_priv(movie, nullptr);
  const Fixed rate = (*movie)->rate;
  const MovieSegment segment = (*movie)->activeSegment;
  if (!wasPreview) showPreview(movie, true);
  play(movie, callOut, refCon);
  if (!isMovie(movie)) return;
  if (rate == 0) SetMovieRate_priv(movie, 0);
  // The mode is read again, since the client's procedure may have changed it.
  if (((*movie)->playMode == playsPreview) != wasPreview) showPreview(movie, wasPreview);
  restoreActiveSegment(movie, segment);
  // A movie that stood still stays where the preview left it. Only a running one gets its time and
  // rate back.
  if (rate == 0) return;
  // Not before: the time lies outside the preview, and would be moved to its end.
  SetMovieTimeValue_priv(movie, time);
  SetMovieRate_priv(movie, rate);
}
