// Movie time and rate. What the movie does when they change is in movie_callbacks.cpp. Procedures of clients
// hear of each change and may dispose of the movie.
#include "movie/movie_time.h"

#include <atomic>

#include "host/drop_error.h"
#include "kinemo/time_bases.h"
#include "kinemo/time_callbacks.h"
#include "movie/activation.h"
#include "movie/change.h"
#include "movie/coverage.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/time_scale.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

// Procedures on the clock's thread ask too, while the movie's own changes it.
TimeScale scaleOf(Movie movie) { return std::atomic_ref((*movie)->timeScale); }

TimeValue currentTime(Movie movie, TimeRecord* time = nullptr) {
  return GetTimeBaseTime_priv((*movie)->timeBase, scaleOf(movie), time);
}

// In the movie's scale, and in that of a clock that counts coarser. What a scale cannot tell becomes its next moment: the
// one before would show the picture before.
TimeRecord onTimeBase(Movie movie, TimeRecord time) {
  const TimeBase base = (*movie)->timeBase;
  if (time.scale == 0 || (time.base && time.base != base)) return time;
  const auto convert = [&](TimeScale scale) {
    const wide value = convertedToScale(time.value, time.scale, scale);
    const bool isBefore = convertedToScale(value, scale, time.scale) < time.value;
    time = {isBefore ? value + 1 : value, scale, time.base};
  };
  convert(scaleOf(movie));
  if (time.scale > timeBaseScale(base)) convert(timeBaseScale(base));
  return time;
}

// A movie that stopped behind the picture that was shown last moves on to it.
void moveToShownPicture(Movie movie, Fixed oldRate) {
  TimeRecord shown{}, stopped{};
  if (movieVisualContextGetLastMovieTime(movie, &shown) != noErr || shown.scale == 0) return;
  currentTime(movie, &stopped);
  if (shown.scale != stopped.scale) ConvertTimeScale_priv(&shown, stopped.scale);
  if (oldRate > 0 && stopped.value < shown.value) {
    stopped.value = shown.value + 1;
  } else if (oldRate < 0 && stopped.value > shown.value) {
    stopped.value = shown.value;
  } else {
    return;
  }
  SetTimeBaseTime_priv((*movie)->timeBase, &stopped);
}

}  // namespace

// A callback that runs at once, or on a thread that ends the movie, changes the time base only. The movie follows in its
// next turn, if there is one.
static bool followsLater(Movie movie) {
  return isCalledElsewhere(movie) || (!(*movie)->isOfThisThread() && !hasProcedures(movie));
}

void StartMovie_priv(Movie movie) {
  if (!isValid(movie)) return;
  if (followsLater(movie)) return SetMovieRate_priv(movie, GetMoviePreferredRate_priv(movie));
  if (!(*movie)->active) {
    const MoviesErrorScope steps;
    SetMovieActive_priv(movie, true);
    if (steps.error() != noErr) return;
  }
  if (isMovie(movie))
    dropError("it plays all the same, a little later",
              PrivatePrerollMovie_priv(movie, currentTime(movie), 0));
  if (isMovie(movie)) SetMovieRate_priv(movie, (*movie)->preferredRate);
}

void StopMovie_priv(Movie movie) { SetMovieRate_priv(movie, 0); }

Fixed GetMovieRate_priv(Movie movie) {
  if (!isValid(movie)) return 0;
  return followsLater(movie) ? GetTimeBaseRate_priv((*movie)->timeBase) : (*movie)->rate;
}
Fixed GetMoviePreferredRate_priv(Movie movie) {
  return isValid(movie) ? std::atomic_ref((*movie)->preferredRate).load() : 0;
}
Fixed GetMovieEffectiveRate_priv(Movie movie) { return isValid(movie) ? (*movie)->effectiveRate : 0; }

void SetMoviePreferredRate_priv(Movie movie, Fixed rate) {
  if (!isValid(movie) || (*movie)->preferredRate == rate) return;
  std::atomic_ref((*movie)->preferredRate) = rate;
  countChange(movie);
}

void SetMovieRate_priv(Movie movie, Fixed rate) {
  if (!isValid(movie)) return;
  if (followsLater(movie)) return SetTimeBaseRate_priv((*movie)->timeBase, rate);
  if (rate != 0) replaceLostMaster(movie);
  // What happened on the time base comes first.
  if ((*movie)->rate != GetTimeBaseRate_priv((*movie)->timeBase)) movieRateCallBackProc(nullptr, movie);
  if (!isMovie(movie)) return;
  if ((*movie)->rate == rate) {
    // Whoever holds the movie until it can go on sees that it is to stand still.
    if (rate == 0) SetTimeBasePrerollRate_priv((*movie)->timeBase, 0);
    return;
  }
  const Fixed oldRate = (*movie)->rate;
  if (oldRate == 0) {
    const Fixed prerolled = (*movie)->preroll.rate;
    if (prerolled == 0 || prerolled != rate)
      dropError("it plays all the same, a little later", PrerollMovie_priv(movie, currentTime(movie), rate));
    if (!isMovie(movie)) return;
    (*movie)->preroll.forget();
  }
  // The movie follows its time base here, once, and not through its callback.
  KMCallBack callBack = (*movie)->clock.rateCallBack;
  if (callBack) CancelCallBack_priv(callBack);
  SetTimeBaseRate_priv((*movie)->timeBase, rate);
  if (isMovie(movie)) movieRateCallBackProc(callBack, movie);
  if (rate == 0 && isMovie(movie)) moveToShownPicture(movie, oldRate);
}

TimeValue GetMovieTime_priv(Movie movie, TimeRecord* time) {
  return isValid(movie) ? currentTime(movie, time) : 0;
}

void SetMovieTime_priv(Movie movie, const TimeRecord* time) {
  if (!isValid(movie)) return;
  if (!time) return void(RSetMoviesError_priv(paramErr));
  if (followsLater(movie)) return SetTimeBaseTime_priv((*movie)->timeBase, time);
  if (KMCallBack callBack = (*movie)->clock.timeCallBack) CancelCallBack_priv(callBack);
  const TimeRecord there = onTimeBase(movie, *time);
  const TimeValue before = currentTime(movie);
  const bool plays = (*movie)->rate != 0,
             followsSound = (*movie)->clock.source == Word((*movie)->audioContext);
  if (plays && followsSound) {
    startTimeBaseAt((*movie)->timeBase, &there);  // so that no sound is left out from there on
  } else {
    SetTimeBaseTime_priv((*movie)->timeBase, &there);
  }
  if (!isMovie(movie)) return;  // a callback has ended it
  const TimeValue after = currentTime(movie), prerolled = (*movie)->preroll.time;
  if (before != prerolled || after != prerolled) (*movie)->preroll.forget();
  coverageTimeChanged(movie, before, after);
  movieTimeCallBackProc(nullptr, movie);
}

void SetMovieTimeValue_priv(Movie movie, TimeValue time) {
  if (!isValid(movie)) return;
  const TimeRecord record{time, scaleOf(movie), (*movie)->timeBase};
  SetMovieTime_priv(movie, &record);
}

void GoToBeginningOfMovie_priv(Movie movie) {
  if (!isValid(movie)) return;
  SetMovieTimeValue_priv(movie, GetTimeBaseStartTime_priv((*movie)->timeBase, scaleOf(movie), nullptr));
}

void GoToEndOfMovie_priv(Movie movie) {
  if (!isValid(movie)) return;
  SetMovieTimeValue_priv(movie, GetTimeBaseStopTime_priv((*movie)->timeBase, scaleOf(movie), nullptr));
}
