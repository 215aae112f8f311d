// How far a movie can be played while it arrives.
#include <algorithm>

#include "host/clock.h"
#include "host/fixed.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/errors.h"
#include "movie/activation.h"
#include "movie/load_state.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/valid.h"
#include "moviefile/arriving/time_table.h"
#include "moviefile/movie_status.h"

namespace {

bool hasFailed(Movie movie) {
  return (*movie)->loading.status < 0 || (*movie)->importing.error != noErr ||
         whyMovieDoesNotArrive(movie) != noErr;
}

// Whether more is to come than the importer knows now.
bool expectsMore(ComponentInstance importer) {
  TimeRecord left{};
  return MovieImportEstimateCompletionTime(importer, &left) == noErr && left.value != 0;
}

}  // namespace

std::int32_t stateOfImporters(Movie movie, ComponentInstance except) {
  std::int32_t state = loadStateComplete;
  for (const ComponentInstance importer : loadingImporters(movie)) {
    if (importer == except) continue;
    std::int32_t answer = loadStateComplete;
    const ComponentResult result = MovieImportGetLoadState(importer, &answer);
    // One that tells no state is listed for as long as it reads.
    if (notImplemented(result)) {
      answer = loadStatePlayable;
    } else if (result != noErr) {
      (*movie)->importing.error = static_cast<OSErr>(result);  // until it goes on
      return loadStateError;
    }
    state = std::min(state, answer);
    if (state > loadStatePlayable && expectsMore(importer)) state = loadStatePlayable;
  }
  return state;
}

namespace {

// The first second must be there.
std::int32_t whenSomethingIsMissing(Movie movie, TimeValue loaded) {
  if ((*movie)->trackCount == 0) return loadStateLoading;
  const bool isPlayable = loaded > 0 && loaded >= std::min((*movie)->timeScale, (*movie)->duration);
  return isPlayable ? loadStatePlayable : loadStateLoaded;
}

}  // namespace

LoadProgress loadProgressOf(Movie movie, std::uint32_t flags, ComponentInstance except) {
  LoadProgress now{loadStateError, 0};
  if (hasFailed(movie)) return now;
  now.state = loadStateComplete;
  if (!isMovie(movie)) return now;
  if (!(flags & loadStateWithoutImporters)) now.state = stateOfImporters(movie, except);
  now.loaded = (*movie)->duration;
  bool needsTable = false;
  const bool grows = now.state < loadStateComplete;
  if ((KMMovieNeedsTimeTable_priv(movie, &needsTable) == noErr && needsTable) || grows) {
    TimeValue loaded = 0;
    const bool isKnown = GetMaxLoadedTimeInMovie_priv(movie, &loaded) == noErr;
    if (isMovie(movie) && hasFailed(movie)) return {loadStateError, loaded};
    if (isKnown && isMovie(movie)) now.loaded = loaded;
  }
  if (!isMovie(movie)) return now;  // its client was asked about the tracks
  if (now.loaded < (*movie)->duration) now.state = std::min<std::int32_t>(now.state, loadStatePlayable);
  if (now.state == loadStatePlayable) now.state = whenSomethingIsMissing(movie, now.loaded);
  return now;
}

bool playsThrough(Movie movie, const LoadProgress& progress) {
  constexpr std::uint32_t moment = 60;  // ticks
  bool does = false;
  if (KMCanMoviePlayThrough_priv(movie, &progress.loaded, &does) != noErr || !isMovie(movie)) return false;
  auto& promise = arrivalOf(movie).playThrough;
  const std::uint32_t now = TickCount();
  if (does) promise.heldAt = now;
  promise.isPromised = does || (promise.isPromised && now - promise.heldAt < moment);
  return promise.isPromised;
}

namespace {

// At which the movie plays, or will when its data has come.
Fixed rateOf(Movie movie) {
  Fixed rate = GetMovieRate_priv(movie);
  if (rate == 0) rate = GetTimeBasePrerollRate_priv(GetMovieTimeBase_priv(movie));
  if (rate == 0) rate = GetMoviePreferredRate_priv(movie);
  return rate == 0 ? fixedOne : rate;
}

constexpr double secondsInReserve = 5;

// Whether what plays in the next seconds is there. Data that is asked for can come before what lies ahead of
// it. Media prepare one second at the given rate: so many times the speed takes so many seconds of data.
bool isThere(Movie movie, TimeValue time, Fixed rate, double seconds) {
  const auto unused = [](Movie, OSErr, Word) {};
  if (PrePrerollMovie_priv(movie, time, static_cast<Fixed>((rate > 0 ? fixedOne : -fixedOne) * seconds),
                           unused, 0) == noErr)
    return true;
  AbortPrePrerollMovie_priv(movie, userCanceledErr);
  return false;
}

// How many seconds must be there of a film that grows, since nobody knows when it goes on. One that comes as fast
// as it plays, as a recording does, begins with few. Once it had to wait it is to last until the next fragment, or
// it would stop all the time.
double reserveOfGrowing(Movie movie, TimeValue loaded, bool isDry) {
  constexpr double few = 2, longestFragment = 10, late = 1;
  auto& growth = arrivalOf(movie).growth;
  const double step = growth.isKnown ? loaded - growth.until : 0;
  growth.isKnown = true;
  growth.until = loaded;
  growth.longestStep = std::max(growth.longestStep, std::min(step / (*movie)->timeScale, longestFragment));
  growth.hasWaited =
      growth.hasWaited || (isDry && GetMovieRate_priv(movie) != 0 && GetMovieTime_priv(movie, nullptr) > 0);
  return growth.hasWaited ? std::max(secondsInReserve, growth.longestStep + late) : few;
}

}  // namespace

Supply supplyOf(Movie movie) {
  const Fixed rate = rateOf(movie);
  const std::int32_t state = PrivateGetMovieLoadState_priv(movie, loadStateWithoutMedia, nullptr);
  if (state == loadStateComplete || !isMovie(movie)) return Supply::enough;
  constexpr std::uint32_t withoutImporters = 0x2;
  const TimeValue end = (*movie)->duration, time = GetMovieTime_priv(movie, nullptr);
  TimeValue loaded = 0, ofData = 0, start = 0, duration = 0;
  if (GetMaxLoadedTimeInMovie_priv(movie, &loaded) != noErr) loaded = end;
  if (PrivateGetMaxLoadedTimeInMovie_priv(movie, &ofData, withoutImporters, nullptr) != noErr) ofData = end;
  if (!isMovie(movie)) return Supply::enough;
  GetMovieActiveSegment_priv(movie, &start, &duration);
  if (start >= 0 && loaded - start >= duration) return Supply::enough;  // nothing else plays
  // When only one track has no data, the others play.
  if (state < 0 && loaded == 0) return Supply::enough;
  const double second = (*movie)->timeScale, ahead = static_cast<double>(loaded) - time;
  if (state < 0) return (rate > 0 ? ahead <= 0 : ahead < 0) ? Supply::neverComes : Supply::enough;
  const bool isDry = rate > 0 ? ahead < secondsOfLittle * second * rate / fixedOne : ahead < 0;
  const bool grows = stateOfImporters(movie, nullptr) < loadStateComplete;
  const double reserve = grows ? reserveOfGrowing(movie, loaded, isDry) : secondsInReserve;
  if (!isDry && (rate < 0 || state == loadStatePlaythroughOK || ahead >= reserve * second))
    return Supply::enough;
  // At the end of what is known nothing is missing, and nothing can be asked for.
  const bool isAtEnd = grows && rate > 0 && end - time < secondsOfLittle * second;
  if (loaded >= end || loaded < ofData || isAtEnd) return isDry ? Supply::none : Supply::little;
  // Asking for it lets it come before what other films lack.
  const double asked = std::max(reserve, secondsInReserve);
  const bool isLongEnough = !grows || end - time >= asked * second;
  if (isThere(movie, time, rate, asked) && isLongEnough) return Supply::enough;
  return !isDry || isThere(movie, time, rate, secondsOfLittle) ? Supply::little : Supply::none;
}
