// Telling clocks what has changed on a time base, so that they fire the callbacks which wait for that.
#include "kinemo/calls/clock.h"
#include "movie/time/callbacks.h"
#include "movie/time_scale.h"

namespace {

// Calls the procedure for each listed callback whose clock wants to hear of such a change.
template <typename Tell>
void tellClocks(TimeBase base, std::uintptr_t change, Tell tell) {
  // The walk goes by number and not by links, so the next callback is found even if this one
  // leaves the list while its clock is told.
  for (Kept<CallBackRecord> record = callBackAfter(base, 0); record;
       record = callBackAfter(base, record->number)) {
    const CallBackLock lock(record.get());
    if (!record->has(callBackIsListed) || !record->clockCallBack) continue;
    if (record->clockCallBack->notifyFlags & change) tell(record.get());
  }
}

void RateChange(TimeBase base) {
  tellClocks(base, notifyOfRateChanges,
             [](CallBackRecord* record) { ClockRateChanged(record->clock, record->clockCallBack); });
}

void StartStopChanged(TimeBase base, bool startChanged, bool stopChanged) {
  tellClocks(base, notifyOfStartStopChanges, [=](CallBackRecord* record) {
    ClockStartStopChanged(record->clock, record->clockCallBack, startChanged, stopChanged);
  });
}

// Those that wait for a jump come first.
void TimeChange(TimeBase base) {
  constexpr std::int16_t eventMask = 0xFFF;
  for (const bool jumps : {true, false}) {
    tellClocks(base, notifyOfTimeChanges, [=](CallBackRecord* record) {
      if (((record->type & eventMask) == callBackAtTimeJump) == jumps) {
        ClockTimeChanged(record->clock, record->clockCallBack);
      }
    });
  }
}

void thaw(TimeBase base) {
  const Lock lock(base->mutex);
  base->isFrozen = false;
}

void changeHolds(TimeBase base, std::int32_t TimeBaseRecord::*holds, std::int32_t change) {
  const Lock lock(timeBaseLinks);
  base->*holds += change;
}

template <typename Procedure>
void forTree(TimeBase base, const Procedure& procedure) {
  procedure(base);
  forEachSlave(base, bySource, [&](TimeBase slave) { forTree(slave, procedure); });
}

}  // namespace

// A count in holds concerns this base alone, one in treeHolds also the bases below it. Meanwhile a
// callback that would run at once is queued, unless it needs no clock. Call this with
// timeBaseLinks locked, as the counts change under it.
bool isHeld(const TimeBaseRecord* base) {
  if (base->holds > 0) return true;
  while (base && base->treeHolds == 0) base = base->tree.master;
  return base != nullptr;
}

void noteChange(TimeBase base, wide time) {
  TimeScale scale = 0;
  {
    const Lock lock(base->mutex);
    base->announcedTime = time;
    scale = base->scale;
  }
  forEachSlave(base, bySource, [=](TimeBase slave) {
    // The time is first brought to the slave's scale, where 600 at a scale of 600 is 1000 at a
    // scale of 1000; then rate and offset come in.
    Lock lock(slave->mutex);
    const wide there =
        timeAtSource(convertedToScale(time, scale, slave->scale), slave->rate, slave->timeOffset);
    std::int32_t status = 0;
    const wide pinned = pinnedTime(slave, there, &status);
    // noteChange() locks this mutex itself.
    lock.unlock();
    noteChange(slave, pinned);
  });
}

// The base is held until its clocks and its slaves have been told, and let go before
// callBackTask_priv() is called. Each slave takes a hold of its own, as holds does not reach down
// the tree.
void announceRateChange(TimeBase base) {
  const Kept keep(*base);
  thaw(base);
  changeHolds(base, &TimeBaseRecord::holds, 1);
  RateChange(base);
  forEachSlave(base, bySource, announceRateChange);
  changeHolds(base, &TimeBaseRecord::holds, -1);
  callBackTask_priv(OwnerInUse(base), 1);
}

void announceStartStopChange(TimeBase base, bool startChanged, bool stopChanged) {
  const Kept keep(*base);
  thaw(base);
  changeHolds(base, &TimeBaseRecord::holds, 1);
  StartStopChanged(base, startChanged, stopChanged);
  forEachSlave(base, bySource,
               [=](TimeBase slave) { announceStartStopChange(slave, startChanged, stopChanged); });
  changeHolds(base, &TimeBaseRecord::holds, -1);
  callBackTask_priv(OwnerInUse(base), 1);
}

// Unlike announceStartStopChange(), this leaves out the slaves and does not call
// callBackTask_priv().
void fireWhatIsDue(TimeBase base) {
  changeHolds(base, &TimeBaseRecord::holds, 1);
  StartStopChanged(base, true, true);
  changeHolds(base, &TimeBaseRecord::holds, -1);
}

// Needs endTimeChange() afterwards: until then the count at the top holds the whole tree.
void beginTimeChange(TimeBase base) {
  forTree(base, thaw);
  changeHolds(base, &TimeBaseRecord::treeHolds, 1);
}

void endTimeChange(TimeBase base) {
  forTree(base, thaw);
  forTree(base, TimeChange);
  changeHolds(base, &TimeBaseRecord::treeHolds, -1);
  callBackTask_priv(OwnerInUse(base), 1);
}

// Neither half keeps the base, though endTimeChange() still uses it after the clocks were told.
void MasterTimeChange(TimeBase base) {
  const Kept keep(*base);
  beginTimeChange(base);
  endTimeChange(base);
}
