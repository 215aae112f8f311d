#include "late_data.h"

#include "kinemo/arriving_movies.h"
#include "kinemo/movie_status.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"

namespace {

TimeValue loadedTime(Movie movie) {
  TimeValue loaded = 0;
  return GetMaxLoadedTimeInMovie(movie, &loaded) == noErr ? loaded : GetMovieDuration(movie);
}

}  // namespace

Supply supplyOf(Movie movie, Fixed rate) {
  const std::int32_t state = PrivateGetMovieLoadState(movie, loadStateWithoutMedia, nullptr);
  if (state == loadStateComplete) return Supply::enough;
  const TimeValue loaded = loadedTime(movie), time = GetMovieTime(movie, nullptr);
  TimeValue start = 0, duration = 0;
  GetMovieActiveSegment(movie, &start, &duration);
  if (start >= 0 && loaded - start >= duration) return Supply::enough;  // nothing else plays
  // When only one track has no data, the others play.
  if (state < 0 && loaded == 0) return Supply::enough;
  if (rate > 0 ? time >= loaded : time > loaded) return state < 0 ? Supply::neverComes : Supply::none;
  constexpr std::int64_t seconds = 5;
  const bool isEnough = rate < 0 || std::int64_t{loaded} - time >= seconds * GetMovieTimeScale(movie);
  return isEnough || state < 0 ? Supply::enough : Supply::little;
}

void goBackToData(Movie movie) {
  const TimeValue end = loadedTime(movie), time = GetMovieTime(movie, nullptr);
  if (time > end && std::int64_t{time} - end < GetMovieTimeScale(movie)) SetMovieTimeValue(movie, end);
}
