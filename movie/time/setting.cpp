// Setting the time, the start and the stop of a time base.

#include "foundation/movies_error.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "kinemo/calls/clock.h"
#include "kinemo/time_bases.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

using TimeField = wide TimeBaseRecord::*;

// A time that a client gave, on the time base: as exactly as he gave it, and in the time base's scale.
TimeRecord recordOn(TimeBase base, const TimeRecord* time) {
  TimeRecord converted = *time;
  ConvertTime_priv(&converted, base);
  return converted;
}
// Rounding to the time base's scale happens only here. recordOn keeps the finer value, for limits
// that must be remembered as given.
wide timeOn(TimeBase base, const TimeRecord* time) {
  const TimeRecord converted = recordOn(base, time);
  return convertedToScale(converted.value, converted.scale, base->scale);
}

// The source's time from which a time that is set now goes on, and the host's, in microseconds. A pending
// change of rate comes first.
std::uint64_t readSource(TimeBase base, TimeRecord* time) {
  // With a master, the host time is taken just before its time is read. With a clock it is the
  // middle of the reading: 1000 before and 1010 after give 1005.
  std::uint64_t before = 0, after = 0;
  Microseconds(&before);
  if (const Kept<TimeBaseRecord> master = masterOf(base)) {
    *time = currentTime(master.get());
    return before;
  }
  const bool isRead = readClock(base->clock, time);
  Microseconds(&after);
  std::uint64_t hostTime = before + (after - before) / 2;
  const Lock lock(base->mutex);
  // The clock has not come to the last change yet, so the new time counts from that change, and
  // the host time moves ahead by the same distance. With scale 600, the clock at 900 and the
  // change at 1200, the 300 units left add 500000 microseconds.
  if (isRead && base->rate != 0 && time->value < base->changeSourceTime) {
    hostTime += static_cast<std::uint64_t>(
        convertedToScale(WideSubtract(base->changeSourceTime, time->value), time->scale, microseconds));
    time->value = base->changeSourceTime;
  }
  return hostTime;
}

// The same when the time base is to go on only where its clock can let it start.
std::uint64_t readStart(TimeBase base, TimeRecord* time) {
  TimeRecord now{}, start{}, granularity{};
  std::uint64_t hostTime = 0;
  Microseconds(&hostTime);
  const ComponentInstance clock = base->clock;
  // A start can only be planned with a clock of its own, a rate other than 0 and a clock that
  // answers for a change from rate 0. Otherwise the time goes on from the present one, as with any
  // other setting.
  if (!clock || masterOf(base) || base->rate == 0 ||
      ClockGetTimesForRateChange(clock, 0, base->rate.load(), &now, &start, &granularity) != noErr)
    return readSource(base, time);
  *time = {start.value, now.scale, nullptr};
  const wide wait = convertedToScale(WideSubtract(start.value, now.value), now.scale, microseconds);
  return hostTime + static_cast<std::uint64_t>(wait);
}

// Moves the start or the stop, and the time with it when that would lie outside.
void setLimit(TimeBase base, TimeField limit, const TimeRecord& given) {
  // Read before the limit moves, because the current time is itself kept between start and stop.
  const wide now = currentTime(base).value, value = convertedToScale(given.value, given.scale, base->scale);
  {
    const Lock lock(base->mutex);
    base->*limit = value;
    const bool isStart = limit == &TimeBaseRecord::startTime;
    (isStart ? base->givenStart : base->givenStop) = {given.value, given.scale, nullptr};
    base->isFrozen = false;
  }
  // A start moved to 100 while the time is 40 sets the time to 100. That takes the mutex again, so
  // it comes after the block above, and it moves offset slaves too. A time base whose time is
  // fixed is not moved.
  const bool isOutside = limit == &TimeBaseRecord::startTime ? now < value : now > value;
  const TimeRecord end{value, base->scale, base};
  if (isOutside) SetTimeBaseTime_priv(base, &end);
  UpdateTimeBaseTime(base, nullptr);
}

// A scale of 0 asks for the time base's own.
TimeValue answerTime(TimeBase base, TimeField field, TimeScale scale, TimeRecord* time) {
  const Lock lock(base->mutex);
  if (scale == 0) scale = base->scale;
  const wide value = convertedToScale(base->*field, base->scale, scale);
  if (time) *time = {value, scale, base};
  return unsignedTimeValue(value);
}

}  // namespace

// The source is read before the mutex is taken, since reading it locks the same mutex. The clocks
// hear of the change in endTimeChange, when offset, time and notes are all in place.
static void setTime(TimeBase base, wide value, bool startsAnew) {
  const Kept keep(*base);
  beginTimeChange(base);
  TimeRecord source{value, base->scale, nullptr};
  const std::uint64_t hostTime = startsAnew ? readStart(base, &source) : readSource(base, &source);
  {
    const Lock lock(base->mutex);
    // Must come before changeScale, as base->scale still tells what the value is in. 300 at scale
    // 600 becomes 500000 for a source that counts microseconds.
    value = convertedToScale(value, base->scale, source.scale);
    if (source.scale != base->scale) changeScale(base, source.scale);
    // Outside of what plays it would rest until its clock has made up for that. Who follows another one does.
    const bool isFree = !base->tree.master && !base->offsetTree.master;
    std::int32_t status = 0;
    if (isFree && !(base->flags & (timeBaseLoops | timeBaseTurnsRound)))
      value = pinnedTime(base, value, &status);
    // Solves time = source time * rate + offset for the offset. A value of 500 at source time 2000
    // and rate 2 gives 500 - 4000 = -3500, so at 2100 the time is 700.
    base->timeOffset = WideSubtract(value, timeAtSource(source.value, base->rate, 0));
    base->currentTime = value;
    base->isFrozen = false;
    // The start may lie ahead on the clock. Noted as a pending change, it makes readSource and a
    // later change of rate count from there.
    if (startsAnew && base->clock) {
      base->changeSourceTime = source.value;
      base->changeTime = value;
    }
    if (base->tree.master || base->clock) {
      base->lastChangeHostTime = hostTime;
      base->lastChangeWasLoop = false;
      base->lastChange = {base->tree.master ? source.value : value, source.scale, base};
    }
  }
  noteChange(base, value);
  UpdateTimeBaseTime(base, nullptr);
  endTimeChange(base);
}

// Moves this time base alone and does not look at timeBaseTimeIsFixed. Both are up to the caller.
void SetTimeBaseCompValue(TimeBase base, wide value) { setTime(base, value, false); }

// The time must not be NULL. With offset slaves the ordinary way is taken, because setTime would
// leave them behind.
void startTimeBaseAt(TimeBase base, const TimeRecord* time) {
  if (base->flags & timeBaseTimeIsFixed) return;
  if (hasSlaves(base, byOffset)) return SetTimeBaseTime_priv(base, time);
  const Kept keep(*base);
  setTime(base, timeOn(base, time), true);
}

static void setWithOffsetSlaves(TimeBase base, wide value) {
  // Kept from before the call, which may put the time base into the scale of its source, while
  // value stays in this one.
  const TimeScale scale = base->scale;
  SetTimeBaseCompValue(base, value);
  forEachSlave(base, byOffset, [&](TimeBase slave) {
    // For a value of 6000 at scale 600 and a delay of 600, the slave is set to 5400, which is 9000
    // if its own scale is 1000. Its own offset slaves then follow from that.
    const wide later = WideSubtract(value, presentDelayOfOffsetSlave(slave, base, scale));
    setWithOffsetSlaves(slave, convertedToScale(later, scale, slave->scale));
  });
}

void SetTimeBaseTime_priv(TimeBase base, const TimeRecord* time) {
  if (!time) return void(RSetMoviesError_priv(paramErr));
  if (base->flags & timeBaseTimeIsFixed) return;
  const Kept keep(*base);
  setWithOffsetSlaves(base, timeOn(base, time));
}

void SetTimeBaseValue_priv(TimeBase base, TimeValue value, TimeScale scale) {
  if (base->flags & timeBaseTimeIsFixed) return;
  const Kept keep(*base);
  UpdateTimeBaseTime(base, nullptr);
  setWithOffsetSlaves(base, convertedToScale(value, scale == 0 ? base->scale.load() : scale, base->scale));
}

// Shifts the time so that the given moment becomes 0: at time 500, a moment of 200 sets the time
// to 300.
void SetTimeBaseZero_priv(TimeBase base, const TimeRecord* zero) {
  if (!zero) return void(RSetMoviesError_priv(paramErr));
  TimeRecord moment = *zero, now = currentTime(base);
  const Kept<TimeBaseRecord> other = liveTimeBase(zero->base);
  if (base->rate != 0 || !other || other.get() == base) {
    ConvertTime_priv(&moment, base);
  } else {
    // Standing still, it has only one time. The moment then counts as far from that as it is from now.
    const TimeRecord present = currentTime(other.get());
    // With the other time base at 1000, a moment of 1200 on it and this one at 500, the moment
    // becomes 700 and the time is set to -200.
    SubtractTime_priv(&moment, &present);
    AddTime_priv(&moment, &now);
  }
  if (moment.value == 0) return;
  SubtractTime_priv(&now, &moment);
  now.base = base;
  SetTimeBaseTime_priv(base, &now);
}

TimeValue GetTimeBaseStartTime_priv(TimeBase base, TimeScale scale, TimeRecord* time) {
  return answerTime(base, &TimeBaseRecord::startTime, scale, time);
}

TimeValue GetTimeBaseStopTime_priv(TimeBase base, TimeScale scale, TimeRecord* time) {
  return answerTime(base, &TimeBaseRecord::stopTime, scale, time);
}

void SetTimeBaseStartTime_priv(TimeBase base, const TimeRecord* time) {
  if (!time) return void(RSetMoviesError_priv(paramErr));
  const Kept keep(*base);
  const TimeRecord start = recordOn(base, time);
  setLimit(base, &TimeBaseRecord::startTime, start);
  announceStartStopChange(base, true, false);
  // Offset slaves get the same start, without their delay. Only the stop is worked out for each of
  // them.
  forEachSlave(base, byOffset, [&](TimeBase slave) { setLimit(slave, &TimeBaseRecord::startTime, start); });
  tellMedia(base);
}

void SetTimeBaseStopTime_priv(TimeBase base, const TimeRecord* time) {
  if (!time) return void(RSetMoviesError_priv(paramErr));
  const Kept keep(*base);
  const TimeRecord stop = recordOn(base, time);
  setLimit(base, &TimeBaseRecord::stopTime, stop);
  announceStartStopChange(base, false, true);
  forEachSlave(base, byOffset, [&](TimeBase slave) {
    const wide value = stopOfOffsetSlave(slave, stop.value, stop.scale);
    setLimit(slave, &TimeBaseRecord::stopTime, {value, slave->scale, nullptr});
  });
  tellMedia(base);
}

// The sign is extended from 16 bits: flags of 0x8000 are answered as -32768.
std::int32_t GetTimeBaseFlags_priv(TimeBase base) { return static_cast<std::int16_t>(base->flags); }

void SetTimeBaseFlags_priv(TimeBase base, std::int32_t flags) {
  const Kept keep(*base);
  // Brings the time up to now while the old flags still hold, so that the new ones only govern
  // what follows.
  UpdateTimeBaseTime(base, nullptr);
  base->flags = static_cast<std::uint16_t>(flags);
  {
    const Lock lock(base->mutex);
    // A time that rested under the old flags may have to go on under the new ones, so it is worked
    // out anew.
    base->isFrozen = false;
  }
  tellMedia(base);
}
