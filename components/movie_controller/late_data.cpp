#include "late_data.h"

#include "host/fixed.h"
#include "kinemo/activation.h"
#include "kinemo/arriving_movies.h"
#include "kinemo/errors.h"
#include "kinemo/movie_status.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"

namespace {

TimeValue loadedTime(Movie movie) {
  TimeValue loaded = 0;
  return GetMaxLoadedTimeInMovie(movie, &loaded) == noErr ? loaded : GetMovieDuration(movie);
}

// Whether what plays in the next seconds is there. Data that is asked for can come before what lies ahead of
// it. Media prepare one second at the given rate: so many times the speed takes so many seconds of data.
bool isThere(Movie movie, TimeValue time, Fixed rate, double seconds) {
  const auto unused = [](Movie, OSErr, Word) {};
  if (PrePrerollMovie(movie, time, static_cast<Fixed>((rate > 0 ? fixedOne : -fixedOne) * seconds), unused,
                      0) == noErr)
    return true;
  AbortPrePrerollMovie(movie, userCanceledErr);
  return false;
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
  constexpr int seconds = 5;
  if (rate > 0 ? time >= loaded : time > loaded) {
    if (state < 0) return Supply::neverComes;
    if (loaded >= GetMovieDuration(movie)) return Supply::none;  // it grows
    if (isThere(movie, time, rate, seconds)) return Supply::enough;
    constexpr double untilNextTurn = 0.2;
    return isThere(movie, time, rate, untilNextTurn) ? Supply::little : Supply::none;
  }
  const bool isEnough =
      rate < 0 || std::int64_t{loaded} - time >= std::int64_t{seconds} * GetMovieTimeScale(movie);
  // Asking for it lets it come before what other films lack.
  return isEnough || state < 0 || isThere(movie, time, rate, seconds) ? Supply::enough : Supply::little;
}

void goBackToData(Movie movie) {
  const TimeValue end = loadedTime(movie), time = GetMovieTime(movie, nullptr);
  if (time > end && std::int64_t{time} - end < GetMovieTimeScale(movie)) SetMovieTimeValue(movie, end);
}
