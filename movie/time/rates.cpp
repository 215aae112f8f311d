// Changing the rate: when a change takes effect, and how the time goes on from there.
#include <algorithm>

#include "foundation/arithmetic.h"
#include "foundation/movie_list.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "kinemo/calls/clock.h"
#include "kinemo/time_bases.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

struct Moment {
  TimeRecord now{};   // of the source
  wide changeAt = 0;  // when the change takes effect, on the source
  std::uint64_t hostTime = 0;
};

// Steps of the clock's grid that reach so far, or the distance itself when the clock has no grid.
wide onGrid(wide distance, wide granularity) {
  if (granularity <= 1) return distance;
  const std::uint64_t step = static_cast<std::uint64_t>(granularity);
  return static_cast<wide>((static_cast<std::uint64_t>(distance) + step - 1) / step * step);
}

// Asks the clock when it can change from one rate to the other.
bool askClock(TimeBase base, Fixed rate, const RateChangeTime& when, Moment* moment) {
  std::uint64_t before = 0, after = 0;
  TimeRecord changeAt{}, granularity{};
  Microseconds(&before);
  const bool schedules =
      !when.isExact && ClockGetTimesForRateChange(base->clock.load(), base->rate.load(), rate, &moment->now,
                                                  &changeAt, &granularity) == noErr;
  if (!schedules) {
    if (!readClock(base->clock, &moment->now)) return false;
    changeAt = moment->now;
    granularity = {};
  }
  Microseconds(&after);
  if (moment->now.scale <= 0) moment->now.scale = base->scale;

  moment->changeAt = when.isExact ? when.time : changeAt.value;
  const wide earliest = WideAdd(moment->now.value, when.delay);
  if (when.delay > 0 && moment->changeAt < earliest) {
    moment->changeAt += onGrid(WideSubtract(earliest, moment->changeAt), granularity.value);
  }
  const wide ahead =
      convertedToScale(WideSubtract(moment->changeAt, moment->now.value), moment->now.scale, microseconds);
  moment->hostTime = before + (after - before) / 2 + static_cast<std::uint64_t>(ahead);
  return true;
}

// Keeps the caller until the clock has reached the change. A clock that stands still ends the wait: then the
// time base stops where the clock does.
void waitForStop(ComponentInstance clock, Moment* moment) {
  constexpr wide pause = 1000;
  constexpr int longestStandstill = 500;
  TimeRecord now = moment->now;
  for (int standstill = 0; now.value < moment->changeAt; ++standstill) {
    if (standstill == longestStandstill) {
      moment->changeAt = now.value;
      return;
    }
    const wide left = convertedToScale(WideSubtract(moment->changeAt, now.value), now.scale, microseconds);
    SleepMicroseconds(static_cast<std::uint64_t>(std::clamp<wide>(left, 1, pause)));
    const wide last = now.value;
    if (readClock(clock, &now) && now.value != last) standstill = 0;
  }
}

// A slave changes at once. While the master waits for a change of its own, its time stands at that.
Moment masterMoment(TimeBase master) {
  Moment moment{currentTime(master)};
  moment.changeAt = moment.now.value;
  if (master->rate != 0) Microseconds(&moment.hostTime);
  return moment;
}

}  // namespace

// Nothing drives the time base: it stands where it is, and has the new rate when a clock or a master comes.
static wide keepRate(TimeBase base, Fixed rate) {
  const Lock lock(base->mutex);
  base->rate = base->requestedRate = rate;
  base->prerollRate = 0;
  base->isFrozen = false;
  return base->currentTime;
}

// Works out when the change comes, and how the time goes on from there. Answers the time base's time then.
static wide UpdateTimeBaseTimeForRateChange(TimeBase base, Fixed rate, const RateChangeTime& when) {
  Moment moment;
  if (const Kept<TimeBaseRecord> master = masterOf(base)) {
    moment = masterMoment(master.get());
  } else if (!base->clock || !askClock(base, rate, when, &moment)) {
    return keepRate(base, rate);
  } else if (rate == 0) {
    waitForStop(base->clock, &moment);
  }

  const Lock lock(base->mutex);
  if (moment.now.scale != base->scale) changeScale(base, moment.now.scale);
  const bool earlierChangeIsPending =
      base->clock && base->rate != 0 && moment.now.value < base->changeSourceTime;
  if (!earlierChangeIsPending) {
    wide time = timeAtSource(moment.changeAt, base->rate, base->timeOffset);
    std::int32_t status = 0;
    if (!(base->flags & (timeBaseLoops | timeBaseTurnsRound))) time = pinnedTime(base, time, &status);
    base->currentTime = time;
  }
  base->changeSourceTime = moment.changeAt;
  base->changeTime = base->currentTime;
  base->requestedRate = rate;
  base->lastChangeHostTime = moment.hostTime;
  base->lastChangeWasLoop = false;
  if (base->clock) {
    base->lastChange = {base->currentTime, base->scale, base};
  } else if (moment.hostTime != 0) {
    base->lastChange = {moment.changeAt, base->scale, base};
  }
  base->rate = rate;
  base->prerollRate = 0;
  base->timeOffset = WideSubtract(base->currentTime, timeAtSource(moment.changeAt, rate, 0));
  base->isFrozen = false;
  return base->currentTime;
}

void changeRate(TimeBase base, Fixed rate, const RateChangeTime& when) {
  noteChange(base, UpdateTimeBaseTimeForRateChange(base, rate, when));
  announceRateChange(base);
  if (rate != 0) wakeFrequentTimer();  // a movie may follow
}

Fixed GetTimeBaseRate_priv(TimeBase base) { return base->rate; }

void SetTimeBaseRate_priv(TimeBase base, Fixed rate) {
  if (rate == base->rate) return;
  const Kept keep(*base);
  if (hasSlaves(base, byOffset)) {
    setRateWithOffsetSlaves(base, rate);
  } else {
    changeRate(base, rate, {});
  }
}

Fixed GetTimeBaseEffectiveRate_priv(TimeBase base) {
  if (!base) return 0;
  Fixed rate = base->rate, clockRate = 0;
  Kept<TimeBaseRecord> top(base);
  while (Kept<TimeBaseRecord> master = masterOf(top.get())) {
    rate = FixMul(rate, master->rate);
    top = std::move(master);
  }
  if (!top->clock) return 0;
  if (top->clockHasRate && ClockGetRate(top->clock.load(), &clockRate) == noErr)
    rate = FixMul(rate, clockRate);
  return rate;
}

Fixed GetTimeBasePrerollRate_priv(TimeBase base) {
  const Lock lock(base->mutex);
  return base->prerollRate;
}

void SetTimeBasePrerollRate_priv(TimeBase base, Fixed rate) {
  const Lock lock(base->mutex);
  base->prerollRate = rate;
}

OSErr GetTimeBaseRateChangeStatus_priv(TimeBase base, TimeScale scale, Fixed* rate, std::int32_t* status,
                                       TimeRecord* timeAtChange, TimeRecord* sourceTimeAtChange,
                                       TimeRecord* unpinned) {
  if (status || unpinned) {
    const std::int32_t found = GetTimeBaseStatus_priv(base, unpinned);
    if (status) *status = found;
  }
  const Lock lock(base->mutex);
  if (rate) *rate = base->requestedRate;
  const auto inScale = [&](wide time) -> TimeRecord {
    if (scale == 0) return {time, base->scale, base};
    return {convertedToScale(time, base->scale, scale), scale, base};
  };
  if (timeAtChange) *timeAtChange = inScale(base->changeTime);
  if (sourceTimeAtChange) *sourceTimeAtChange = inScale(base->changeSourceTime);
  return noErr;
}
