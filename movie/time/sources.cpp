// What drives a time base: a clock, or another time base.
#include "host/fixed.h"
#include "host/service_role.h"
#include "kinemo/calls/clock.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/time_bases.h"
#include "movie/in_use.h"
#include "movie/movie_time.h"
#include "movie/next_turn.h"
#include "movie/records.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_walk.h"

namespace {

constexpr int longestChain = 10;

Component defaultClock() {
  for (const OSType subtype : {'micr', 'tick'}) {
    const ComponentDescription description{'clok', subtype, 'vlmr', 1, 1};
    if (Component found = FindNextComponent(nullptr, &description)) return found;
  }
  return nullptr;
}

Component componentOf(ComponentInstance clock) {
  ComponentDescription description{};
  return GetComponentInfo(clock, &description, nullptr) == noErr ? Word(description.flagsMask).to<Component>()
                                                                 : nullptr;
}

void takeClock(TimeBase base, ComponentInstance clock, bool isCallers) {
  Fixed rate = 0;
  base->clock = clock;
  base->clockIsCallers = isCallers;
  base->clockComponent = componentOf(clock);
  base->clockHasRate = ClockGetRate(clock, &rate) == noErr;
}

// Starts the mapping anew on another source: start and stop stay, and the time base is at 0 when the source
// shows `slaveZero`, or 0 without. Where its time is set afterwards nobody looks at the one that this gives:
// in a loop that would be many rounds away, and the time base would turn back.
void setOwnTime(TimeBase base, const TimeRecord* slaveZero) {
  TimeRecord now{};
  const bool isDriven = readClock(getMasterClock(base), &now);
  {
    const Lock lock(base->mutex);
    if (isDriven) changeScale(base, now.scale);
    base->timeOffset = slaveZero ? -convertedToScale(slaveZero->value, slaveZero->scale, base->scale) : 0;
    base->isFrozen = false;
  }
  if (base->flags & timeBaseTimeIsFixed) UpdateTimeBaseTime(base, nullptr);
}

// Lets all slaves see the scale of a new clock.
void updateSlaves(TimeBase base) {
  forEachSlave(base, bySource, [](TimeBase slave) {
    UpdateTimeBaseTime(slave, nullptr);
    updateSlaves(slave);
  });
}

// Exchanges the source while all callbacks sleep. The time goes on from where it is, which is the answer.
template <typename Exchange>
wide changeSource(TimeBase base, const TimeRecord* slaveZero, Exchange exchange) {
  const TimeRecord now = currentTime(base);
  MasterHibernateTimeBase(base);
  leaveSource(base);
  exchange();
  setOwnTime(base, slaveZero);
  if (base->clock) ClockSetTimeBase(base->clock.load(), base);
  SetTimeBaseTime_priv(base, &now);
  updateSlaves(base);
  MasterWakeUpTimeBase(base);
  return convertedToScale(now.value, now.scale, base->scale);
}

}  // namespace

// Another thread may just dispose of the movie, or leave the library with it.
static void tellOwnMedia(TimeBase base) {
  const Movie movie = base->movie;
  const MovieInUse inUse(movie);
  if (inUse.isRefused()) return;
  for (TrackWalk walk(movie); const Track track = walk.next();) {
    const ComponentInstance handler = GetTrackMediaComponent_priv(track);
    if (handler) MediaTimeBaseChanged(handler);
  }
}

static void tellOwnMovieOfRate(TimeBase base) {
  const Movie movie = base->movie;
  const MovieInUse inUse(movie);
  if (!inUse.isRefused() && isMovie(movie)) movieRateCallBackProc((*movie)->clock.rateCallBack, movie);
}

// The movie's thread may just read its media, or end them.
static bool isLeftToItsThread(TimeBase base, std::atomic<bool> TimeBaseRecord::*news) {
  if (!IsServiceThread()) {
    const Movie movie = base->movie;
    const MovieInUse inUse(movie);
    if (!inUse.isRefused() && !isCalledElsewhere(movie)) return false;
  }
  if (base->movie) {
    base->*news = true;
    bringNextTurnOf(base);
  }
  return true;
}

// Movies that the time base does not touch may be at work on other threads.
void tellMedia(TimeBase base) {
  if (!isLeftToItsThread(base, &TimeBaseRecord::mediaHearLater)) tellOwnMedia(base);
  forEachSlave(base, bySource, tellMedia);
}

void tellMoviesOfRate(TimeBase base) {
  if (!isLeftToItsThread(base, &TimeBaseRecord::movieHearsLater)) tellOwnMovieOfRate(base);
  forEachSlave(base, bySource, tellMoviesOfRate);
}

void tellMovieWhatWasLeft(TimeBase base) {
  const Kept<TimeBaseRecord> live = liveTimeBase(base);
  if (!live) return;
  if (base->mediaHearLater.exchange(false)) tellOwnMedia(base);
  if (base->movieHearsLater.exchange(false)) tellOwnMovieOfRate(base);
}

ComponentInstance getMasterClock(TimeBase base) {
  if (const ComponentInstance own = base ? base->clock.load() : nullptr) return own;
  const Lock lock(timeBaseLinks);
  while (base && !base->clock) base = base->tree.master;
  return base ? base->clock.load() : nullptr;
}

bool readClock(ComponentInstance clock, TimeRecord* time) {
  TimeRecord now{};
  if (!clock || ClockGetTime(clock, &now) != noErr || now.scale <= 0) return false;
  time->value = now.value;
  time->scale = now.scale;
  return true;
}

bool takeDefaultClock(TimeBase base) {
  const Component component = defaultClock();
  if (!component) return false;
  if (ComponentInstance clock = OpenComponent(component)) {
    takeClock(base, clock, false);
    TimeRecord now{};
    if (readClock(clock, &now)) base->scale = now.scale;
    ClockSetTimeBase(clock, base);
  }
  return true;
}

void leaveSource(TimeBase base) {
  leaveMaster(base, bySource);
  if (!base->clock) return;
  if (base->clockIsCallers) {
    ClockSetTimeBase(base->clock.load(), nullptr);
  } else {
    CloseComponent(base->clock);
  }
  base->clock = base->clockComponent = nullptr;
  base->clockIsCallers = base->clockHasRate = false;
}

void SetTimeBaseMasterClock_priv(TimeBase base, ComponentInstance clock, const TimeRecord* slaveZero) {
  const Kept keep(*base);
  forEachSlave(base, byOffset, [&](TimeBase slave) { SetTimeBaseMasterClock_priv(slave, clock, slaveZero); });
  if (!clock) clock = defaultClock();
  if (!clock) return;
  if (clock == base->clock && !slaveZero) return;
  bool isCallers = isOpenInstance(clock);
  if (clock == base->clock) {
    // It gets its own instance back, which must not be closed on the way.
    isCallers = base->clockIsCallers;
    base->clockIsCallers = true;
  } else if (!isCallers) {
    clock = OpenComponent(clock);
    if (!clock) return;
  }

  const Fixed rate = GetTimeBaseEffectiveRate_priv(base);
  const wide now = changeSource(base, slaveZero, [&] { takeClock(base, clock, isCallers); });
  announceStartStopChange(base, true, true);
  if (GetTimeBaseEffectiveRate_priv(base) != rate) {  // its master stood still, or went
    noteChange(base, now);
    announceRateChange(base);
  }
  tellMedia(base);
}

void SetTimeBaseMasterTimeBase_priv(TimeBase base, TimeBase master, const TimeRecord* slaveZero) {
  const Kept<TimeBaseRecord> keepMaster = liveTimeBase(master);
  if (!keepMaster || !threadOf(base) || threadOf(base) != threadOf(master)) return;
  if (isOrDependsOn(master, base)) return;
  int chain = 2;
  for (TimeBase above = master->tree.master; above; above = above->tree.master) ++chain;
  if (chain > longestChain) return;

  const Kept keep(*base);
  const auto join =
      [&] {  // a client who was called may have disposed of the master, or let it follow the slave
        if (liveTimeBase(master) && !isOrDependsOn(master, base)) joinMaster(base, master, bySource);
      };
  noteChange(base, changeSource(base, slaveZero, join));
  MasterTimeChange(base);
  announceRateChange(base);
  tellMedia(base);
}

ComponentInstance GetTimeBaseMasterClock_priv(TimeBase base) { return base->clock; }
TimeBase GetTimeBaseMasterTimeBase_priv(TimeBase base) { return base->tree.master; }
