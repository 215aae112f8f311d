/*
 * Judges how playable a movie is while its data is still arriving. A state machine waits for the
 * movie, polls its data handlers until their rates are known or given up on, then weighs what they
 * have buffered against the rate the movie needs. evaluate() takes as many steps of next() as fit
 * into a short time, and the public questions about playability run it first. lookAtCache() leaves
 * verdicts and percentages in the monitor, which whenLoaded() turns into a state. Movies that need
 * no such watching end in arrivesAtOnce, where the general load state answers.
 */
#include "moviefile/arriving/playability.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "foundation/debug_keys.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "kinemo/access_keys.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/calls/standard.h"
#include "movie/data_size.h"
#include "movie/load_state.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "moviefile/arriving/time_table.h"
#include "moviefile/movie_status.h"

namespace {

// At 60 ticks a second: a sixth of a second for one evaluation, two seconds between looks, ten
// seconds until a silent handler is given up.
constexpr std::uint32_t lookingTime = 10, lookingInterval = 120, pollingTime = 600;  // ticks

// What the property 'xcst' of a data handler says.
enum : std::uint32_t {
  arrivesFast = 0x1,
  isBuffered = 0x4,
  knowsItsRate = 0x8,
  // mustPoll takes this as final only without isChanging; lookAtCache accepts it alone.
  hasEverything = 0x10,
  isChanging = 0x20,
};
struct CacheState {
  std::uint32_t flags, reserved[2];
};

// Any failure gives an empty result. The size of Value is sent along, so the type must match what
// the handler keeps under that property.
template <typename Value>
std::optional<Value> ask(ComponentInstance handler, OSType property) {
  Value value{};
  if (KMGetComponentProperty(handler, 'dhlr', property, sizeof value, &value, nullptr) != noErr) return {};
  return value;
}

std::int32_t limited(std::int64_t value) {
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX));
}

// Without what a player keeps in reserve.
std::int32_t calculateStaticAverageMovieDataRate(Movie movie) {
  const std::int64_t duration = GetMovieDuration_priv(movie), scale = GetMovieTimeScale_priv(movie);
  std::int64_t bytes = 0;
  // Gives 0 for an empty movie or an unknown size. Otherwise 3,000,000 bytes over a duration of
  // 6000 at scale 600, which is 10 seconds, make 300,000 bytes a second.
  if (duration <= 0 || GetMovieDataSize64_priv(movie, 0, static_cast<TimeValue>(duration), &bytes) != noErr) {
    return 0;
  }
  // Calculated in double because bytes times scale could leave 64 bits.
  return limited(static_cast<std::int64_t>(static_cast<double>(bytes) * static_cast<double>(scale) /
                                           static_cast<double>(duration)));
}

// Whether the handler still has to be asked for its rate. Sets what is known of the entry.
bool mustPoll(TimeTableEntry& entry, std::uint32_t now) {
  // Settled entries are not asked again: isComplete means all is there, isPolled that asking has
  // ended without that.
  if (entry.isComplete || entry.isPolled) return false;
  if (!entry.dataHandler || !entry.tellsRate) {
    entry.isPolled = true;
    return false;
  }
  // With polledSince at 1000, tick 1600 still polls and tick 1601 gives up.
  const bool isLate = now - entry.polledSince > pollingTime;
  if (const auto state = ask<CacheState>(entry.dataHandler, 'xcst')) {
    const std::uint32_t flags = state->flags;
    if ((flags & (hasEverything | isChanging)) == hasEverything) {
      entry.isComplete = true;
      return false;
    }
    // Without a known rate the wait goes on until it is late, unless the flags show that the rate
    // hardly matters.
    if (!(flags & knowsItsRate)) {
      entry.isPolled = isLate;
      return !isLate && !(flags & (arrivesFast | isBuffered));
    }
    if (flags & (arrivesFast | isBuffered)) return false;
  }
  // An average rate is enough even from a handler that does not answer 'xcst'.
  if (ask<std::int32_t>(entry.dataHandler, 'drav')) return false;
  entry.isPolled = isLate;
  return !isLate;
}

std::int32_t percentOf(std::int64_t part, std::int64_t whole) {
  // Rounding down keeps 100 for what is finished: 199 of 200 gives 99. A part below 0 counts as 0.
  if (part >= whole) return 100;
  return static_cast<std::int32_t>(std::max<std::int64_t>(part, 0) * 100 / whole);
}

// Of data that comes in its order.
std::int32_t percentOfArrival(Movie movie, std::int32_t level) {
  const LoadProgress progress = loadProgressOf(movie);
  // Finding the progress may have ended the movie, so it is tested before its record is read; an
  // ended one counts as done.
  if (!isMovie(movie) || progress.state > level) return 100;
  const bool isPlayable = progress.state == loadStatePlayable;
  if (level == loadStatePlayable) {
    // One second of the movie is needed, or all of a shorter one. At scale 600 and duration 300,
    // 150 loaded units give 50 percent; 99 is the limit until the state itself says playable.
    const TimeValue needed = std::max(std::min((*movie)->timeScale, (*movie)->duration), 1);
    return isPlayable ? 100 : std::min(percentOf(progress.loaded, needed), 99);
  }
  if (isPlayable && playsThrough(movie, progress)) return 100;
  // Takes the percentage that the play-through estimate left in the arrival record. The movie is
  // tested again because that estimate may have ended it.
  return isMovie(movie) && isPlayable ? std::min(arrivalOf(movie).playThrough.percent, 99) : 0;
}

}  // namespace

// The adjustment is a percentage added to the movie's average rate; a setting that is absent or
// negative gives 10.
PlayabilityMonitor::PlayabilityMonitor(Movie movie) : movie_(movie) {
  constexpr std::int32_t usual = 10;
  adjustment_ = usual;
  if (!KMDebugKeysGetInteger_priv("KMPlayabilityMovieDataRateAdjustment", &adjustment_, usual, nullptr,
                                  usualDebugKeyMode) ||
      adjustment_ < 0) {
    adjustment_ = usual;
  }
}

// Translates to the public load states, whose order percentToward() relies on. States before the
// first look all count as loading.
std::int32_t PlayabilityMonitor::levelOf(State state) {
  switch (state) {
    case arrivesAtOnce:
      return loadStateComplete;
    case isLoaded:
      return loadStateLoaded;
    case isPlayable:
      return loadStatePlayable;
    case playsThrough:
      return loadStatePlaythroughOK;
    default:
      return loadStateLoading;
  }
}

std::int32_t PlayabilityMonitor::ask() {
  evaluate();
  wasAsked_ = true;
  // levelOf would call arrivesAtOnce complete, but here that only means the monitor has nothing to
  // watch, so the load state decides.
  if (state_ != arrivesAtOnce) return levelOf(state_);
  // Data that comes in its order is not looked at here. What will never come is not complete.
  return std::max<std::int32_t>(GetMovieLoadState_priv(movie_), loadStateLoading);
}

std::int32_t PlayabilityMonitor::percentToward(std::int32_t level) {
  evaluate();
  // The look is made anew for current percentages, whatever the state. If no handler tells its
  // buffer, progress in file order is used.
  if (!lookAtCache()) return percentOfArrival(movie_, level);
  if (levelOf(state_) >= level) return 100;
  return level == loadStatePlayable ? percentPlayable_ : percentThrough_;
}

std::int32_t PlayabilityMonitor::movieDataRate() {
  if (!rateIsKnown_) findRequiredRate();
  return movieRate_;
}

void PlayabilityMonitor::evaluate() {
  const std::uint32_t began = TickCount();
  if (began >= nextLook_) {
    nextLook_ = began + lookingInterval;
    looksAgain_ = true;
  }
  // A state that returns itself is waiting, which ends the loop; so does the time limit, and the
  // next call goes on from there. A quick source can pass from start to a verdict in one call.
  for (State before = state_;; before = state_) {
    state_ = next();
    if (state_ == before || TickCount() - began >= lookingTime) return;
  }
}

PlayabilityMonitor::State PlayabilityMonitor::next() {
  switch (state_) {
    case start:
      return waitsForMovie;
    case waitsForMovie:
      if (GetMovieLoadState_priv(movie_) < loadStateLoaded) return waitsForMovie;
      return arrivesBitByBit() ? startsPolling : arrivesAtOnce;
    case startsPolling: {
      auto& entries = arrivalOf(movie_).extentTable.entries;
      // Starts the time limit that mustPoll() measures for each entry.
      for (TimeTableEntry& entry : entries) entry.polledSince = TickCount();
      return entries.empty() ? arrivesAtOnce : polls;
    }
    case polls:
      return afterPolling();
    case knowsRate:
      // The first look compares buffers with these rates, so they are found before it.
      findRequiredRate();
      return looksFirst;
    case looksFirst:
    case isLoaded:
      // With no answer from the handlers the state stays, and the next evaluation asks again.
      return lookAtCache() ? whenLoaded() : state_;
    case isPlayable:
    case playsThrough:
      return lookAgain();
    case arrivesAtOnce:
      break;
  }
  return state_;
}

PlayabilityMonitor::State PlayabilityMonitor::whenLoaded() const {
  // lookAtCache() sets playsThrough_ only along with isPlayable_, so testing it first is enough.
  if (playsThrough_) return playsThrough;
  return isPlayable_ ? isPlayable : isLoaded;
}

bool PlayabilityMonitor::arrivesBitByBit() const {
  bool needsTimes = false, needsExtents = false;
  // True also for importers that still load the movie.
  dropError("then it needs none", KMMovieNeedsTimeTable_priv(movie_, &needsTimes));
  dropError("then it needs none", KMMovieNeedsTimeToExtentTable_priv(movie_, &needsExtents));
  return needsTimes || needsExtents;
}

PlayabilityMonitor::State PlayabilityMonitor::afterPolling() {
  auto& entries = arrivalOf(movie_).extentTable.entries;
  const std::uint32_t now = TickCount();
  bool isPending = false;
  // The operator does not short-circuit: each entry is asked in each round, even when an earlier
  // one is still pending.
  for (TimeTableEntry& entry : entries) isPending |= mustPoll(entry, now);
  if (isPending) return polls;
  const bool isAllThere = std::all_of(entries.begin(), entries.end(),
                                      [](const TimeTableEntry& entry) { return entry.isComplete; });
  return isAllThere ? arrivesAtOnce : knowsRate;
}

void PlayabilityMonitor::findRequiredRate() {
  // The movie's rate is calculated once, the required rate on each call because the playing rate
  // changes. An average of 300,000 with 10 percent added is 330,000; at double speed 660,000 is
  // required.
  if (!rateIsKnown_) {
    const std::int64_t rate = calculateStaticAverageMovieDataRate(movie_);
    movieRate_ = limited(rate + rate * adjustment_ / 100);
    rateIsKnown_ = true;
  }
  Fixed rate = GetMovieRate_priv(movie_);
  if (rate == 0) rate = GetMoviePreferredRate_priv(movie_);
  // A stopped movie without a preferred rate is judged at normal speed. Below, the sign is
  // dropped, since playing backwards needs as much data.
  if (rate == 0) rate = fixedOne;
  requiredRate_ = FixMul(movieRate_, std::abs(rate));
}

// What the data handlers say of their buffers; of several the last one that answers.
struct PlayabilityMonitor::Cache {
  std::optional<CacheState> state;
  std::optional<std::int64_t> buffered, missing, behind;
  std::int32_t rate = 0;

  explicit Cache(const std::vector<TimeTableEntry>& entries) {
    for (const TimeTableEntry& entry : entries) {
      const ComponentInstance handler = entry.dataHandler;
      // The leading colons are needed: inside this nested struct, plain ask would find the
      // monitor's member.
      if (const auto answer = ::ask<CacheState>(handler, 'xcst')) state = answer;
      if (const auto answer = ::ask<std::int64_t>(handler, 'cras')) buffered = answer;
      if (const auto answer = ::ask<std::int32_t>(handler, 'drav')) rate = *answer;
      if (const auto answer = ::ask<std::int64_t>(handler, 'cg2e')) behind = answer;
      if (const auto answer = ::ask<std::int64_t>(handler, 'cgap')) missing = answer;
    }
  }
  // True if at least one of the flags is set, false if no handler gave its state.
  bool has(std::uint32_t flags) const { return state && state->flags & flags; }
};

// Finds out how much can be played. False when nobody says anything.
bool PlayabilityMonitor::lookAtCache() {
  const auto& entries = arrivalOf(movie_).extentTable.entries;
  const Cache cache(entries);
  isPlayable_ = playsThrough_ = true;
  percentPlayable_ = percentThrough_ = 100;
  if (!cache.buffered) return false;
  // The cache mixes the answers of several handlers, so with more than one entry nothing is
  // weighed and the full verdicts set above stand.
  if (entries.size() > 1 || cache.has(hasEverything)) return true;

  // Once it plays, less must be in reserve.
  const bool isFast = requiredRate_ < cache.rate, isEarly = levelOf(state_) < loadStatePlayable;
  // Seconds of the movie to hold: 8 or 10 before it is playable, 4 or 5 after, the smaller for a
  // fast source. At 330,000 bytes a second, 8 seconds need 2,640,000 bytes.
  const std::int64_t reserve = (isFast ? 4 : 5) * (isEarly ? 2 : 1);
  const std::int64_t needed = movieRate_ * reserve, buffered = *cache.buffered;
  const bool isEasy = cache.has(arrivesFast | isBuffered);
  isPlayable_ = isEasy || buffered >= needed;
  if (!isPlayable_) percentPlayable_ = percentOf(buffered, needed);
  // Data that comes faster than it is used cannot run out, so being playable suffices.
  if (isFast) {
    playsThrough_ = isPlayable_;
    percentThrough_ = percentPlayable_;
    return true;
  }
  playsThrough_ = isEasy;
  percentThrough_ = isEasy ? 100 : 0;
  const bool tellsRate = cache.rate > 0 && (!cache.state || cache.has(knowsItsRate));
  if (!isEasy && tellsRate && cache.missing) {
    // The buffer drains at the difference of the two rates; this much arrives until it is empty.
    const double drain = double{static_cast<double>(movieRate_)} / cache.rate - 1;
    // Movie rate 330,000 against 220,000 arriving gives a drain of 0.5, so 1,000,000 buffered
    // bytes last while 2,000,000 more arrive. Without a drain the buffer never empties; the cap
    // keeps the cast within 64 bits.
    const std::int64_t ahead =
        drain > 0 ? static_cast<std::int64_t>(std::min(static_cast<double>(buffered) / drain, 9e18))
                  : INT64_MAX;
    playsThrough_ = *cache.missing <= ahead;
    // Continuing with 2,600,000 missing and 3,000,000 behind: the total is 4,000,000, and
    // 1,400,000 of 2,000,000 gives 70 percent. A total not above ahead is caught first, so the
    // divisor stays positive.
    const std::int64_t total = cache.behind ? *cache.behind + buffered : 0;
    percentThrough_ = playsThrough_ || !cache.behind || total <= ahead
                          ? 100
                          : percentOf(total - *cache.missing, total - ahead);
  }
  playsThrough_ = playsThrough_ && isPlayable_;
  return true;
}

PlayabilityMonitor::State PlayabilityMonitor::lookAgain() {
  // Between looks the last verdict stands. A new one may fall back to isLoaded, from where each
  // evaluation looks again.
  if (looksAgain_) {
    looksAgain_ = false;
    findRequiredRate();
    // The result can be ignored: when no handler answers, both verdicts are left true.
    lookAtCache();
    nextLook_ = TickCount() + lookingInterval;
  }
  return whenLoaded();
}
