// Offset time bases: several outputs, each with a clock and a delay of its own, that start together.
#include <algorithm>

#include "host/fixed.h"
#include "kinemo/errors.h"
#include "kinemo/time_bases.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

// Any thread may start the master while the offset changes.
wide offsetIn(TimeScale scale, TimeBase slave) {
  const Lock lock(slave->mutex);
  return convertedToScale(slave->startOffset.value, slave->startOffset.scale, scale);
}

// How long the master has to wait so that the slave with the most negative offset can start before it.
wide longestLead(TimeBase base) {
  wide lead = 0;
  // Offsets of -30 and 20 give a lead of 30. A positive offset asks for none, and the lead does
  // not fall below 0.
  forEachSlave(base, byOffset, [&](TimeBase slave) { lead = std::max(lead, -offsetIn(base->scale, slave)); });
  return lead;
}

// How long it still waits for its last change of rate.
wide waitIn(TimeScale scale, TimeBase base) {
  TimeRecord unpinned{};
  // While the change is pending the unpinned value is the time left, below 0, so it is negated to
  // give a wait.
  const bool waits = UpdateTimeBaseTime(base, &unpinned) & timeBaseRateIsPending;
  return waits ? convertedToScale(-unpinned.value, base->scale, scale) : 0;
}

// Starts the master first, late enough for the longest lead, because the slaves are placed
// relative to its changeSourceTime. If that is 1030, slaves with offsets -30 and 20 start at 1000
// and 1050, each converted to its own scale.
void ScheduleOffsetTimeBaseStart(TimeBase base, Fixed rate) {
  if (rate != base->rate) changeRate(base, rate, {.delay = longestLead(base)});
  forEachSlave(base, byOffset, [&](TimeBase slave) {
    if (rate == slave->rate) return;
    wide time = offsetIn(base->scale, slave);
    {
      const Lock lock(base->mutex);
      time = WideAdd(base->changeSourceTime, time);
    }
    changeRate(slave, rate, {.isExact = true, .time = convertedToScale(time, base->scale, slave->scale)});
  });
}

void changeAllRates(TimeBase base, Fixed rate) {
  const auto change = [&](TimeBase one) {
    if (one->rate != rate) changeRate(one, rate, {});
  };
  forEachSlave(base, byOffset, change);
  change(base);
}

// At another speed the same offset is another distance.
void keepOffsets(TimeBase base) {
  const TimeRecord now = currentTime(base);
  forEachSlave(base, byOffset, [&](TimeBase slave) {
    // The offset counts in the time of the source, so the rate stretches it. An offset of 100 at
    // rate 2 is a delay of 200, and with the master at 1000 the slave is set to 800.
    const wide delay = delayOfOffsetSlave(slave, slave->rate, now.scale);
    if (delay != 0)
      SetTimeBaseCompValue(slave, convertedToScale(WideSubtract(now.value, delay), now.scale, slave->scale));
  });
}

void giveTimeToSlaves(TimeBase base) {
  TimeRecord now = currentTime(base);
  now.base = nullptr;
  forEachSlave(base, byOffset, [&](TimeBase slave) { SetTimeBaseTime_priv(slave, &now); });
}

}  // namespace

wide delayOfOffsetSlave(TimeBase slave, Fixed rate, TimeScale scale) {
  return timeAtSource(offsetIn(scale, slave), rate, 0);
}

wide presentDelayOfOffsetSlave(TimeBase slave, TimeBase master, TimeScale scale) {
  // Until the slave has started, only the part of the offset that the master has already run
  // counts. With offset 50, the slave still waiting 30 and the master running, the delay is 20 at
  // rate 1.
  const wide waits = WideSubtract(waitIn(scale, slave), waitIn(scale, master));
  return timeAtSource(WideSubtract(offsetIn(scale, slave), waits), slave->rate, 0);
}

wide stopOfOffsetSlave(TimeBase slave, wide stop, TimeScale scale) {
  if (stop == latestTime) return stop;
  // A slave that starts early by its negative offset gets a stop that is later by as much: stop
  // 600 and offset -30 give 630. A positive offset leaves the stop at 600.
  const wide lead = std::max<wide>(0, -offsetIn(scale, slave));
  return convertedToScale(WideAdd(stop, lead), scale, slave->scale);
}

void setRateWithOffsetSlaves(TimeBase base, Fixed rate) {
  // A new speed in the same direction goes on without a halt. A turn first stops all of them and
  // gives the slaves the master's time, then starts them anew with their offsets; a stop does just
  // the first half.
  const bool turns = base->rate != 0 && rate != 0 && (rate < 0) != (base->rate < 0);
  if (base->rate != 0 && rate != 0 && !turns) {
    changeAllRates(base, rate);
    keepOffsets(base);
    return;
  }
  if (base->rate != 0) {
    changeAllRates(base, 0);
    giveTimeToSlaves(base);
  }
  if (rate != 0) ScheduleOffsetTimeBaseStart(base, rate);
}

OSErr SetTimeBaseOffsetTimeBase_priv(TimeBase base, TimeBase master, const TimeRecord* offset) {
  const Kept<TimeBaseRecord> keepMaster = liveTimeBase(master);
  if (!base || !offset || (master && !keepMaster)) return paramErr;
  const Kept keep(*base);
  {
    const Lock lock(base->mutex);
    base->startOffset = {offset->value, offset->scale, nullptr};
  }
  if (master && master != base->offsetTree.master) {
    // A master that is the base itself or depends on it would close a circle.
    if (isOrDependsOn(master, base)) return paramErr;
    if (!threadOf(base) || threadOf(base) != threadOf(master)) return componentNotThreadSafeErr;
    leaveMaster(base, byOffset);
    joinMaster(base, master, byOffset);
    TimeRecord time = currentTime(master);
    time.base = nullptr;
    SetTimeBaseTime_priv(base, &time);
    GetTimeBaseStartTime_priv(master, 0, &time);
    time.base = nullptr;
    SetTimeBaseStartTime_priv(base, &time);
  }
  master = base->offsetTree.master;
  if (!master) return noErr;

  TimeRecord stop{};
  GetTimeBaseStopTime_priv(master, 0, &stop);
  stop = {stopOfOffsetSlave(base, stop.value, stop.scale), base->scale, nullptr};
  if (stop.value >= 0) SetTimeBaseStopTime_priv(base, &stop);
  if (master->rate != base->rate) {
    TimeRecord time = currentTime(master);
    time.base = nullptr;
    // The time is set before the rate, so that the slave joins a running master at the right
    // distance. With the master at 1000, rate 1 and offset 100, it begins at 900.
    time.value = WideSubtract(time.value, delayOfOffsetSlave(base, master->rate, time.scale));

    SetTimeBaseTime_priv(base, &time);
    SetTimeBaseRate_priv(base, master->rate);
  }
  return noErr;
}

TimeBase GetTimeBaseMasterOffsetTimeBase_priv(TimeBase base) { return base->offsetTree.master; }
