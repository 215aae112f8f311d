/*
 * Reads how well a movie is supplied with data, and remembers the last moment at which it still
 * had some. From that, a movie that ran past its data between two turns is set back.
 */
#include "late_data.h"

#include <algorithm>

#include "host/clock.h"
#include "host/fixed.h"
#include "host/mirel/owned.h"
#include "kinemo/arriving_movies.h"
#include "kinemo/movie_properties.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"
#include "kinemo/time_bases.h"

Supply supplyOf(Movie movie) {
  Owned<KMMovieStatus> status;
  // A movie that cannot say how it is supplied counts as well supplied, so it is never held up.
  Supply supply = Supply::enough;
  if (KMGetMovieProperty(movie, 'moov', 'stat', sizeof(KMMovieStatus), status.out(), nullptr) == noErr)
    KMMovieStatusGetProperty(status, 'moov', 'supl', sizeof supply, &supply, nullptr);
  return supply;
}

void SeenData::isThere(Movie movie) {
  isKnown_ = true;
  time_ = GetMovieTime(movie, nullptr);
  at_ = TickCount();
}

// What was there then has been seen and heard, also where `GetMaxLoadedTimeInMovie` answers less, since the rest
// of a piece is missing.
void SeenData::goBackToEnd(Movie movie) const {
  constexpr double ticksPerSecond = 60;
  const double scale = GetMovieTimeScale(movie), time = GetMovieTime(movie, nullptr);
  const double rate = static_cast<double>(GetTimeBasePrerollRate(GetMovieTimeBase(movie))) / fixedOne;
  // Two ticks are allowed for. At scale 600 and normal rate, 30 ticks permit (30 + 2) / 60 * 600 =
  // 320 units; a movie further on has jumped and stays there.
  const double elapsed = (TickCount() - at_ + 2) / ticksPerSecond;
  const bool hasPlayed =
      isKnown_ && time >= time_ && time - time_ <= elapsed * rate * scale;  // and not jumped
  TimeValue end = 0;
  if (!hasPlayed || GetMaxLoadedTimeInMovie(movie, &end) != noErr) return;
  end = std::max(end, static_cast<TimeValue>(time_ + secondsOfLittle * rate * scale));
  if (time > end) SetMovieTimeValue(movie, end);
}
