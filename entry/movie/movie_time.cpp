/*
 * Publishes the running of a movie: starting and stopping, rates, the current time, and the clock
 * or time base that drives it. Each call goes through enter to a private operation with its
 * arguments untouched. Void functions can write return enter(...) because enter yields void for a
 * void operation.
 */
#include "kinemo/movie_time.h"
#include "entry/enter.h"
#include "movie/movie_time.h"

void StartMovie(Movie movie) { return enter(StartMovie_priv, movie); }
void StopMovie(Movie movie) { return enter(StopMovie_priv, movie); }
Fixed GetMovieRate(Movie movie) { return enter(GetMovieRate_priv, movie); }
// A Fixed has 16 fraction bits, so normal speed is 65536, half speed 32768 and normal speed
// backwards -65536. A plain integer 1 would mean 1/65536 of normal speed.
void SetMovieRate(Movie movie, Fixed rate) { return enter(SetMovieRate_priv, movie, rate); }
Fixed GetMoviePreferredRate(Movie movie) { return enter(GetMoviePreferredRate_priv, movie); }
void SetMoviePreferredRate(Movie movie, Fixed rate) { return enter(SetMoviePreferredRate_priv, movie, rate); }
Fixed GetMovieEffectiveRate(Movie movie) { return enter(GetMovieEffectiveRate_priv, movie); }
TimeValue GetMovieTime(Movie movie, TimeRecord* time) { return enter(GetMovieTime_priv, movie, time); }
// A TimeRecord brings its own scale along with the value: 600 at scale 600 is one second.
// SetMovieTimeValue gets a bare number, with no scale to say what its units are.
void SetMovieTime(Movie movie, const TimeRecord* time) { return enter(SetMovieTime_priv, movie, time); }
void SetMovieTimeValue(Movie movie, TimeValue time) { return enter(SetMovieTimeValue_priv, movie, time); }
void GoToBeginningOfMovie(Movie movie) { return enter(GoToBeginningOfMovie_priv, movie); }
void GoToEndOfMovie(Movie movie) { return enter(GoToEndOfMovie_priv, movie); }
TimeBase GetMovieTimeBase(Movie movie) { return enter(GetMovieTimeBase_priv, movie); }
void ChooseMovieClock(Movie movie, std::int32_t flags) { return enter(ChooseMovieClock_priv, movie, flags); }
void SetMovieMasterClock(Movie movie, ComponentInstance clock, const TimeRecord* slaveZero) {
  return enter(SetMovieMasterClock_priv, movie, clock, slaveZero);
}
void SetMovieMasterTimeBase(Movie movie, TimeBase master, const TimeRecord* slaveZero) {
  return enter(SetMovieMasterTimeBase_priv, movie, master, slaveZero);
}
OSErr GetMovieRateChangeConstraints(Movie movie, TimeRecord* minimumDelay, TimeRecord* maximumDelay) {
  return enter(GetMovieRateChangeConstraints_priv, movie, minimumDelay, maximumDelay);
}
