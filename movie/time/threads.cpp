// The thread that a time base belongs to, and its moving to another.
#include "foundation/thread_storage.h"
#include "host/drop_error.h"
#include "movie/time/callbacks.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

// A change of rate that was scheduled on the old clock does not hold the time base back any more.
void forgetPendingChange(TimeBase base) {
  const Lock lock(base->mutex);
  if (base->rate != 0) base->changeSourceTime = 0;
}

void hibernate(TimeBase base) {
  const TimeRecord now = currentTime(base);
  fireWhatIsDue(base);
  forgetPendingChange(base);
  for (Kept<CallBackRecord> record = callBackAfter(base, 0); record;
       record = callBackAfter(base, record->number)) {
    // Those that need no clock wait on for the disposal.
    if (record->has(callBackNeedsNoClock) && !record->has(callBackHasFired)) continue;
    {
      const CallBackLock lock(record.get());
      record->flags |= callBackSleeps;
      record->sleepsSince = now;
    }
    disposeClockCallBack(record.get());  // it may fire on the clock's thread until then
    const CallBackLock lock(record.get());
    if (!record->has(callBackIsArmed)) continue;
    record->flags |= callBackWakesUp | (record->has(callBackHasFired) ? callBackFiredAsleep : 0);
    disarm(record.get());
  }
}

// Whether the time base came past the callback's time, or to its end, while it slept. No clock will tell of that.
bool wasMissed(const CallBackRecord& record, const TimeRecord& now) REQUIRES(record.mutex) {
  constexpr std::int16_t eventMask = 0x3FF;
  const auto which = record.param1.to<std::int32_t>();
  const wide before = convertedToScale(record.sleepsSince.value, record.sleepsSince.scale, now.scale);
  const auto came = [&](std::int32_t forward, wide to) {
    return which & forward && before < to && to <= now.value;
  };
  const auto cameBack = [&](std::int32_t backward, wide to) {
    return which & backward && before > to && to >= now.value;
  };
  if ((record.type & eventMask) == callBackAtExtremes) {
    TimeRecord start{}, stop{};
    GetTimeBaseStartTime_priv(record.base, now.scale, &start);
    GetTimeBaseStopTime_priv(record.base, now.scale, &stop);
    return came(callBackAtStop, stop.value) || cameBack(callBackAtStart, start.value);
  }
  if ((record.type & eventMask) != callBackAtTime || record.param3.to<TimeScale>() <= 0) return false;
  const wide at = convertedToScale(record.param2.to<TimeValue>(), record.param3.to<TimeScale>(), now.scale);
  return came(callBackForward, at) || cameBack(callBackBackward, at);
}

// Arms a callback as it was. True when it had fired, or its time has passed, and it is to fire now.
bool wakeUp(CallBackRecord* record) {
  const CallBackLock lock(record);
  const ComponentInstance clock = getMasterClock(record->base);
  if (!clock || !record->has(callBackSleeps) || record->has(callBackHasEnded)) return false;
  record->clock = clock;
  record->flags &= ~callBackSleeps;
  if (!record->has(callBackNeedsNoClock) && !makeClockCallBack(record)) return false;
  if (!record->has(callBackWakesUp)) return false;
  const bool hadFired = record->has(callBackFiredAsleep);
  record->flags &= ~(callBackWakesUp | callBackFiredAsleep);
  if (hadFired) {
    record->flags |= callBackIsArmed;  // its clock need not watch: it fires now
  } else {
    dropError("an error says that it is armed already",
              CallMeWhen_priv(record, record->procedure, record->refCon, record->param1, record->param2,
                              record->param3));
  }
  return hadFired || wasMissed(*record, currentTime(record->base));
}

void WakeUpTimeBase(TimeBase base) {
  forgetPendingChange(base);
  if (!threadOf(base)) return;  // nobody could run the callbacks
  for (Kept<CallBackRecord> record = callBackAfter(base, 0); record;
       record = callBackAfter(base, record->number)) {
    if (wakeUp(record.get()) || record->has(callBackIsDue)) ExecuteCallBack_priv(record.get());
  }
}

bool isSlave(TimeBase base) { return base->tree.master || base->offsetTree.master; }

// Calls the procedure for a time base and for all that change their thread with it, offset slaves too. One
// that follows two of them comes twice.
template <typename Procedure>
void forAllThatMove(TimeBase base, const Procedure& procedure) {
  procedure(base);
  for (const Tree tree : {bySource, byOffset}) {
    forEachSlave(base, tree, [&](TimeBase slave) { forAllThatMove(slave, procedure); });
  }
}

bool CallbacksAreSafeToMigrate(TimeBase base) {
  bool areSafe = true;
  forAllThatMove(base, [&](TimeBase moving) {
    const Lock lock(timeBaseLinks);
    if (moving->threadBoundCallBacks > 0) areSafe = false;
  });
  return areSafe;
}

}  // namespace

MoviesPerThreadStorage* threadOf(TimeBase base) { return base->owner; }

OwnerInUse::OwnerInUse(TimeBase base) : thread_(base->owner) {
  isOwn_ = thread_ && thread_ == MoviesGetPerThreadStorage();
  if (isOwn_) {  // which only this thread can end, perhaps in a procedure that is called meanwhile
    ++thread_->ownUses;
    return;
  }
  const Lock links(timeBaseLinks), lock(workplaces);
  thread_ = base->owner;
  if (thread_) inside_.enter(thread_->users);
  if (!inside_.isInside()) thread_ = nullptr;
}

OwnerInUse::~OwnerInUse() {
  if (isOwn_) --thread_->ownUses;
}

void addToThread(TimeBase base, MoviesPerThreadStorage* thread) {
  const Lock lock(timeBaseLinks);
  if (base->owner) return;
  base->owner = thread;
  base->nextInThread = thread->timeBases;
  thread->timeBases = base;
}

void removeFromThread(TimeBase base) {
  const Lock lock(timeBaseLinks);
  if (!base->owner) return;
  TimeBase* place = &base->owner.load()->timeBases;
  while (*place != base) place = &(*place)->nextInThread;
  *place = base->nextInThread;
  base->nextInThread = nullptr;
  base->owner = nullptr;
}

void abandonTimeBases(MoviesPerThreadStorage* thread) {
  // Another thread may just dispose of any of them.
  const auto first = [thread] {
    const Lock lock(timeBaseLinks);
    return Kept<TimeBaseRecord>(thread->timeBases);
  };
  while (const Kept<TimeBaseRecord> base = first()) {
    hibernate(base.get());
    removeFromThread(base.get());
  }
}

void MasterHibernateTimeBase(TimeBase base) {
  hibernate(base);
  forEachSlave(base, bySource, MasterHibernateTimeBase);
}

void MasterWakeUpTimeBase(TimeBase base) {
  WakeUpTimeBase(base);
  forEachSlave(base, bySource, MasterWakeUpTimeBase);
}

OSErr DetachTimeBaseFromCurrentThread_priv(TimeBase base) {
  if (!base || !threadOf(base) || isSlave(base)) return paramErr;
  if (threadOf(base) != MoviesGetPerThreadStorage() || !CallbacksAreSafeToMigrate(base)) {
    return componentNotThreadSafeErr;
  }
  forAllThatMove(base, hibernate);
  forAllThatMove(base, removeFromThread);
  return noErr;
}

bool leadsOtherMovies(TimeBase base) {
  bool found = false;
  forAllThatMove(base, [&](TimeBase moving) { found |= moving != base && moving->movie; });
  return found;
}

OSErr AttachTimeBaseToCurrentThread_priv(TimeBase base) {
  if (!base || threadOf(base) || isSlave(base)) return paramErr;
  forAllThatMove(base, [](TimeBase moving) { addToThread(moving, MoviesGetPerThreadStorage()); });
  forAllThatMove(base, WakeUpTimeBase);
  return noErr;
}

OSErr GetTimeBaseThreadAttachState_priv(TimeBase base, bool* attachedHere, bool* attachedAnywhere) {
  if (!base) return paramErr;
  const MoviesPerThreadStorage* owner = threadOf(base);
  if (attachedHere) *attachedHere = owner == MoviesGetPerThreadStorage();
  if (attachedAnywhere) *attachedAnywhere = owner != nullptr;
  return noErr;
}
