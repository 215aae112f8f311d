// Working out what time it is on a time base.
#include <algorithm>

#include "foundation/arithmetic.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "kinemo/time_bases.h"
#include "movie/time/callbacks.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

// Works out the present time of a time base: the time of its master or clock, multiplied by the
// rate, plus timeOffset, is folded into the loop or pinned between start and stop.
// UpdateTimeBaseTime does this, reading the source first and computing under the base's mutex
// after that. A loop gone round is left in untoldLoop and told by tellOfLoop once the mutex is
// free again. currentTime updates through it unless the base is frozen, and a base with a master
// asks that master in turn.
std::uint64_t distance(wide from, wide to) {
  return static_cast<std::uint64_t>(to) - static_cast<std::uint64_t>(from);
}

// Brings a time that has left the loop back into it, and answers how often it went round.
std::uint64_t goRound(const TimeBaseRecord& base, wide* time) REQUIRES(base.mutex) {
  // An empty loop has no length to divide by. With 0 rounds the caller leaves rate and offset as
  // they are.
  if (base.stopTime <= base.startTime) {
    *time = base.startTime;
    return 0;
  }
  const std::uint64_t length = distance(base.startTime, base.stopTime);
  std::uint64_t rounds = 0, position = 0;
  if (*time < base.startTime) {
    const std::uint64_t before = distance(*time, base.startTime);
    // Rounds up, since a time before the start is already one round off. In a loop from 10 to 30,
    // time 5 gives 1 round and position 15, so 25; time -10 gives 1 round and position 0, so 10.
    rounds = (before - 1) / length + 1;
    position = (length - before % length) % length;
  } else {
    const std::uint64_t behind = distance(base.startTime, *time);
    rounds = behind / length;
    position = behind % length;
  }
  *time = WideAdd(base.startTime, static_cast<wide>(position));
  return rounds;
}

// Keeps the time in the loop; the mapping from the source's time then gives the new time.
Loop keepInLoop(TimeBase base, wide sourceTime, wide* time) REQUIRES(base->mutex) {
  const bool turns = base->flags & timeBaseTurnsRound;
  // At the stop time it has turned already, or rests at its turn.
  if (turns && base->rate <= 0 && *time == base->stopTime) return Loop::stays;
  const std::uint64_t rounds = goRound(*base, time);
  if (rounds == 0) return Loop::stays;
  const bool turned = turns && rounds % 2 == 1;
  // An odd count of rounds ends on the way back. From 10 to 30, time 35 becomes 15 and is mirrored
  // to 25.
  if (turned) {
    *time = WideAdd(base->startTime, WideSubtract(base->stopTime, *time));
    base->rate = FixMul(base->rate, -fixedOne);
    base->prerollRate = 0;
  }
  // Solved for the new rate, so it has to come after the turn. Time 25 at source time 100 and rate
  // -1 gives offset 125, and source time 101 then gives 24.
  base->timeOffset = WideSubtract(*time, timeAtSource(sourceTime, base->rate, 0));
  return turned ? Loop::turned : Loop::jumped;
}

struct Source {
  TimeRecord time{};
  std::int32_t status = 0;
  wide timeLeft = 0;           // until a change of rate that is pending, below 0
  std::uint64_t hostTime = 0;  // when the clock was read
};

// The clock, and when exactly it showed that: sound goes by the host's time.
bool readSource(ComponentInstance clock, Source* source) {
  std::uint64_t before = 0, after = 0;
  Microseconds(&before);
  const bool isRead = readClock(clock, &source->time);
  Microseconds(&after);
  source->hostTime = before + (after - before) / 2;
  return isRead;
}

// The master's time. Only who asks for the unpinned time gets the master's, and hears what it waits for.
Source masterTime(TimeBase master, bool unpinned) {
  Source source;
  if (!unpinned) {
    source.time = currentTime(master);
    return source;
  }
  const std::int32_t status = UpdateTimeBaseTime(master, &source.time);
  if (status & timeBaseRateIsPending) {
    source.status = status;
    // While the master waits for a change of rate, the record holds the time left and not a time.
    // That goes to timeLeft, and the time at which the change happens takes its place.
    source.timeLeft = source.time.value;
    const Lock lock(master->mutex);
    source.time.value = master->changeTime;
  }
  return source;
}

void recordLoop(TimeBase base, const Source& source, wide time) REQUIRES(base->mutex) {
  base->lastChangeHostTime = source.hostTime;
  if (source.status & timeBaseRateIsPending) {
    // The time left is below 0, so subtracting it moves the host time ahead to the moment of the
    // change.
    base->lastChangeHostTime -= convertedToScale(source.timeLeft, base->scale, microseconds);
  }
  base->lastChange = {time, base->scale, base};
  base->lastChangeWasLoop = true;
}

void tellOfLoop(TimeBase base) {
  // untoldLoop stays as it is, so a later call can still tell of it.
  if (CallBackLock::isHeld()) return;
  Loop loop = Loop::stays;
  wide now = 0;
  {
    const Lock lock(base->mutex);
    std::swap(loop, base->untoldLoop);
    now = base->currentTime;
  }
  if (loop == Loop::stays) return;
  noteChange(base, now);  // clocks know themselves what it passes in the next round
  MasterTimeChange(base);
  if (loop == Loop::turned) announceRateChange(base);
}

}  // namespace

wide timeAtSource(wide sourceTime, Fixed rate, wide offset) {
  wide product = 0;
  CompFixMul(&sourceTime, rate, &product);
  return WideAdd(product, offset);
}

wide pinnedTime(TimeBase base, wide time, std::int32_t* status) {
  if (time < base->startTime) {
    *status |= timeBaseIsBeforeStart;
    return base->startTime;
  }
  if (time >= base->stopTime) {
    *status |= timeBaseIsAfterStop;
    return base->stopTime;
  }
  return time;
}

void changeScale(TimeBase base, TimeScale scale) {
  const TimeScale old = base->scale;
  for (wide* time : {&base->timeOffset, &base->currentTime, &base->changeSourceTime, &base->changeTime,
                     &base->announcedTime}) {
    if (*time != earliestTime && *time != latestTime) *time = convertedToScale(*time, old, scale);
  }
  // Converted afresh from the limits as given, so that rounding does not add up over several
  // changes of scale.
  const auto limit = [&](const TimeRecord& given) {
    const bool isOpen = given.value == earliestTime || given.value == latestTime;
    return isOpen ? given.value : convertedToScale(given.value, given.scale, scale);
  };
  base->startTime = limit(base->givenStart);
  base->stopTime = limit(base->givenStop);
  base->scale = scale;
}

std::int32_t UpdateTimeBaseTime(TimeBase base, TimeRecord* unpinned) {
  const Kept keep(*base);
  const Kept<TimeBaseRecord> master = masterOf(base);
  const ComponentInstance clock = base->clock;
  // masterTime locks the master's mutex, so it runs before the base's own is taken and the two are
  // not held together.
  Source source = master ? masterTime(master.get(), unpinned) : Source{};
  const bool isInLoop = base->flags & (timeBaseLoops | timeBaseTurnsRound);
  const bool hasSource = master || (isInLoop ? readSource(clock, &source) : readClock(clock, &source.time));

  bool wentRound = false;
  {
    const Lock lock(base->mutex);
    if (!hasSource) {
      if (unpinned) *unpinned = {base->currentTime, base->scale, base};
      return 0;
    }
    if (source.time.scale != base->scale) changeScale(base, source.time.scale);
    const Fixed rate = base->rate;
    // The change of rate is still to come. With the change at 500 and the clock at 380, the time
    // left is kept as -120 and the time is worked out for 500.
    if (clock && rate != 0 && source.time.value < base->changeSourceTime) {
      source.status = timeBaseRateIsPending | (rate > 0 ? timeBaseIsBeforeStart : timeBaseIsAfterStop);
      source.timeLeft = source.time.value - base->changeSourceTime;
      source.time.value = base->changeSourceTime;
    }
    wide time = timeAtSource(source.time.value, rate, base->timeOffset);
    const bool isPending = source.status & timeBaseRateIsPending;
    if (isInLoop) {
      const Loop loop = keepInLoop(base, source.time.value, &time);
      if (loop != Loop::stays && clock) recordLoop(base, source, time);
      // Merged and not just assigned, as an earlier update may have left a loop untold while the
      // callback lock was held.
      base->untoldLoop = std::max(base->untoldLoop, loop);
      if (unpinned) *unpinned = {isPending ? source.timeLeft : time, base->scale, base};
    } else {
      if (unpinned) *unpinned = {isPending ? source.timeLeft : time, base->scale, base};
      time = pinnedTime(base, time, &source.status);
    }
    base->currentTime = time;
    wentRound = base->untoldLoop != Loop::stays;
  }
  if (wentRound) tellOfLoop(base);
  return source.status;
}

void tellOfLoops(TimeBase base) {
  for (Kept<TimeBaseRecord> at(base); at; at = masterOf(at.get())) tellOfLoop(at.get());
}

TimeRecord currentTime(TimeBase base) {
  const Kept keep(*base);
  const auto isFrozen = [&] {
    if (base->rate != 0) return false;  // also without the lock, which all threads want of the wall clock
    const Lock lock(base->mutex);
    return base->rate == 0 && base->isFrozen;
  };
  if (!isFrozen()) UpdateTimeBaseTime(base, nullptr);
  const Lock lock(base->mutex);
  // A base at rest needs no new reading of its source, but a loop still untold needs another
  // update to be told.
  base->isFrozen = base->rate == 0 && base->untoldLoop == Loop::stays;
  return {base->currentTime, base->scale, base};
}

bool hasGoneRound(TimeBase base) {
  const Lock lock(base->mutex);
  return base->lastChangeWasLoop;
}

TimeValue GetTimeBaseTime_priv(TimeBase base, TimeScale scale, TimeRecord* time) {
  if (!base) return 0;
  TimeRecord now = currentTime(base);
  if (scale != 0) {
    now.value = convertedToScale(now.value, now.scale, scale);
    now.scale = scale;
  }
  if (time) *time = now;
  return unsignedTimeValue(now.value);
}

std::int32_t GetTimeBaseStatus_priv(TimeBase base, TimeRecord* unpinned) {
  // A record is handed over even if the caller wants none, since a master's pending change is
  // heard of only when the unpinned time is asked for.
  TimeRecord time{};
  return UpdateTimeBaseTime(base, unpinned ? unpinned : &time);
}
