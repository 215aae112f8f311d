/*
 * Calls a client's procedure at a date, once or at an interval, from an event loop. Clients give
 * dates and intervals in seconds; the loop gets clock readings in nanoseconds, worked out when the
 * timer is added or its date is set. The loop's TimerEntry retains the timer, which refers back to
 * it weakly. One mutex guards the date, the two flags and the place, and fire lets go of it while
 * the procedure runs. An invalidated timer cannot be added again.
 */
#include <algorithm>

#include "host/clock.h"
#include "host/errors.h"
#include "host/mirel/date.h"
#include "host/mirel/fields.h"
#include "host/mirel/owned.h"
#include "host/mirel/run_loops/run_loop_items.h"

namespace {

class TimerEntry : public LoopEntry<LoopTimer> {
 public:
  TimerEntry(MRRunLoopTimerRef timer, MRIndex order) : LoopEntry(order), timer_(MRRetain(timer)) {}
  void fire() override;

 private:
  const Owned<MRRunLoopTimerRef> timer_;
};

}  // namespace

struct MRRunLoopTimer : MRObject {
  struct Fields {
    MRRunLoopTimerProc procedure;
    void* info;
    MRIndex order;
    // Zero marks a timer that fires once and then leaves its loop.
    std::uint64_t interval;  // nanoseconds
    // As the client last gave it; firing does not move it on. A repeating timer that is removed
    // and added again therefore counts from this date.
    double date GUARDED_BY(place.mutex);
    bool isSet GUARDED_BY(place.mutex) = false;  // to another date since its call began
    bool isValid GUARDED_BY(place.mutex) = true;
    LoopPlace<TimerEntry> place;
  } fields;
};

namespace {

constexpr MRRuntimeClass timerClass = {
    .name = "MRRunLoopTimer", .init = beginFields<MRRunLoopTimer>, .finalize = endFields<MRRunLoopTimer>};

constexpr double second = 1e9;

// A date as a reading of the clock that the loops use. One that has passed keeps its place, because the
// interval counts from there.
std::uint64_t clockTimeOf(double date) {
  const double wait = date - MRAbsoluteTimeGetCurrent();
  // Written this way round so that a NaN goes to timeAfter as well, and does not reach the cast
  // below, where it would be undefined.
  if (!(wait < 0)) return timeAfter(wait);
  const std::uint64_t now = HostNanoseconds();
  // Going back at most half the reading keeps the subtraction from wrapping below zero. With the
  // clock at 10 s, a date 2 s ago gives 8 s, and one 8 s ago gives 5 s.
  return now - static_cast<std::uint64_t>(std::min(-wait * second, static_cast<double>(now) / 2));
}

// The caller's hold keeps the entry alive while the loop gives it up. With no entry or no loop
// only the place is cleared.
void removeFromLoop(LoopPlace<TimerEntry>& place, const std::shared_ptr<TimerEntry>& entry)
    REQUIRES(place.mutex) {
  if (const auto loop = place.loop.lock(); loop && entry) loop->removeTimer(entry.get());
  place.entry.reset();
}

void TimerEntry::fire() {
  auto& fields = timer_.get()->fields;
  {
    const Lock lock(fields.place.mutex);
    // Cleared before the call, so that a date set during the procedure, by itself or by another
    // thread, is noticed afterwards.
    fields.isSet = false;
  }
  // Called without the lock, because the procedure may set, remove or invalidate this very timer,
  // and all of these take the mutex.
  fields.procedure(timer_, fields.info);
  std::shared_ptr<TimerEntry> entry;
  const Lock lock(fields.place.mutex);
  // Looked up anew, because the procedure may have removed the timer or added it again. Another
  // entry than this one is left alone, and so is a single timer that was given a new date.
  entry = fields.place.entry.lock();
  if (fields.interval == 0 && !fields.isSet && entry.get() == this) removeFromLoop(fields.place, entry);
}

}  // namespace

MRTypeID MRRunLoopTimerGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&timerClass);
  return type;
}

MRRunLoopTimerRef MRRunLoopTimerCreate(MRAllocatorRef allocator, double firstDate, double interval,
                                       std::uint32_t, MRIndex order, MRRunLoopTimerProc procedure,
                                       void* info) {
  if (!procedure) return nullptr;
  auto* timer = createInstance<MRRunLoopTimer>(allocator, MRRunLoopTimerGetTypeID());
  if (!timer) return nullptr;
  auto& fields = timer->fields;
  fields.procedure = procedure;
  fields.info = info;
  fields.order = order;
  // The limits keep the product between 1 and 1e18, which fits 64 bits: 0.5 becomes 500000000, and
  // 1e-12 rises to 1. Zero, negative values and NaN give 0, a single call.
  fields.interval =
      interval > 0 ? static_cast<std::uint64_t>(std::clamp(interval, 1 / second, second) * second) : 0;
  // Nobody else knows the timer yet; the lock is taken because the date is declared as guarded by
  // it.
  const Lock lock(fields.place.mutex);
  fields.date = firstDate;
  return timer;
}

void MRRunLoopAddTimer(MRRunLoopRef runLoop, MRRunLoopTimerRef timer, MRStringRef mode) {
  withoutExceptions([&] {
    const auto loop = eventLoopOf(runLoop);
    if (!loop || !timer) return;
    auto& fields = timer->fields;
    std::shared_ptr<TimerEntry> entry;
    const Lock lock(fields.place.mutex);
    if ((entry = fields.place.entryIn(loop))) {
      entry->addMode(makeMode(runLoop, mode));
      loop->wake();
    } else if (fields.isValid && fields.place.entry.expired()) {
      // An invalid timer, or one that is still in another loop, does not get here and stays as it
      // is.
      entry = std::make_shared<TimerEntry>(timer, fields.order);
      entry->addMode(makeMode(runLoop, mode));
      fields.place.loop = loop;
      fields.place.entry = entry;
      // The date becomes a clock reading only now, so time that passed before the timer was added
      // counts as waiting.
      loop->addTimer(entry, clockTimeOf(fields.date), fields.interval);
    }
  });
}

void MRRunLoopRemoveTimer(MRRunLoopRef runLoop, MRRunLoopTimerRef timer, MRStringRef mode) {
  const auto loop = eventLoopOf(runLoop);
  if (!loop || !timer) return;
  auto& place = timer->fields.place;
  std::shared_ptr<TimerEntry> entry;
  const Lock lock(place.mutex);
  entry = place.entryIn(loop);
  const auto known = findMode(runLoop, mode);
  // The timer stays in the loop until its last mode is removed.
  if (entry && known && entry->removeMode(*known)) removeFromLoop(place, entry);
}

void MRRunLoopTimerSetNextFireDate(MRRunLoopTimerRef timer, double date) {
  if (!timer) return;
  auto& fields = timer->fields;
  std::shared_ptr<TimerEntry> entry;
  const Lock lock(fields.place.mutex);
  // Kept even when the timer is in no loop, so that adding it later uses this date.
  fields.date = date;
  // Tells a fire that is under way to leave a single timer in its loop for the new date.
  fields.isSet = true;
  entry = fields.place.entry.lock();
  const auto loop = fields.place.loop.lock();
  if (entry && loop) loop->setTimer(entry.get(), clockTimeOf(date));
}

void MRRunLoopTimerInvalidate(MRRunLoopTimerRef timer) {
  if (!timer) return;
  std::shared_ptr<TimerEntry> entry;
  const Lock lock(timer->fields.place.mutex);
  // Set under the same lock as the removal, so that an add which waits for the mutex finds the
  // timer invalid. Within the procedure this works too: fire then finds no entry and has nothing
  // to remove.
  timer->fields.isValid = false;
  entry = timer->fields.place.entry.lock();
  removeFromLoop(timer->fields.place, entry);
}
