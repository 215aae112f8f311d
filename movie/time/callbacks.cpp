// Making, arming and firing callbacks.
#include "movie/time/callbacks.h"

#include <iterator>
#include <map>
#include <thread>

#include "foundation/thread_storage.h"
#include "host/errors.h"
#include "host/service_role.h"
#include "kinemo/calls/clock.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

constexpr std::int16_t eventMask = 0x3FFF;

// All callbacks, and the clocks' records for them: clients dispose of a callback after its time base, which
// has taken it along, and clocks fire it on threads of their own, perhaps just then or later.
class References {
 public:
  constexpr References() = default;

  // False: memory is short.
  bool add(KMCallBack reference, CallBackRecord* record) {
    const Lock lock(mutex_);
    return withoutExceptions([&] {
      mutex_.isHeld();
      if (!all_) all_ = new std::multimap<KMCallBack, CallBackRecord*>;
      all_->emplace(reference, record);
      return true;
    });
  }
  // A clock may have used the address for another one by now, which stays.
  void remove(KMCallBack reference, const CallBackRecord* record) {
    const Lock lock(mutex_);
    if (!all_) return;
    const auto [first, end] = all_->equal_range(reference);
    for (auto each = first; each != end; ++each) {
      if (each->second != record) continue;
      all_->erase(each);
      return;
    }
  }
  // The last one with this address.
  Kept<CallBackRecord> find(KMCallBack reference) const {
    const Lock lock(mutex_);
    if (!all_) return {};
    const auto [first, end] = all_->equal_range(reference);
    return Kept<CallBackRecord>(first == end ? nullptr : std::prev(end)->second);
  }

 private:
  mutable Mutex mutex_;
  std::multimap<KMCallBack, CallBackRecord*>* all_ GUARDED_BY(mutex_) = nullptr;  // there when others end
};
constinit References references;

// Whether a callback that has fired may run here and now. After the disposal it would be too late.
bool runsAtOnce(const CallBackRecord& record) {
  const Lock lock(timeBaseLinks);
  return record.type & callBackAtOnce && (record.has(callBackNeedsNoClock) || !isHeld(record.base));
}

void queueToThread(CallBackRecord* record) {
  const Lock lock(timeBaseLinks);
  record->flags |= callBackIsArmed | callBackHasFired;
  if (record->base->owner) Enqueue(&record->inThread, &record->base->owner.load()->firedCallBacks);
}

// Takes a callback that has fired from its clock. What remains to be done with it.
enum class Fired { nothing, queued, runs };
Fired takeFired(CallBackRecord* record, bool procedureRuns, KMCallBackUPP* procedure, Word* refCon) {
  const CallBackLock lock(record);
  if (!record->has(callBackIsArmed) || record->has(callBackHasFired)) return Fired::nothing;
  if (record->has(callBackSleeps)) {
    record->flags |= callBackFiredAsleep;
    return Fired::nothing;
  }
  const bool runs = runsAtOnce(*record) && !procedureRuns;
  if (runs && CallBackLock::isHeldTwice()) {
    record->flags |= callBackIsDue;  // no procedure is called while its callback is being armed
    return Fired::nothing;
  }
  disarm(record);
  *procedure = record->procedure;
  *refCon = record->refCon;
  if (runs) return Fired::runs;
  queueToThread(record);
  return Fired::queued;
}

// Lets the clock watch for its event.
OSErr arm(CallBackRecord* record) REQUIRES(record->mutex) {
  if (record->has(callBackHasEnded)) return noErr;
  if (record->has(callBackSleeps)) {
    record->flags |= callBackWakesUp;
    return noErr;
  }
  // A clock may have refused it when its time base woke up.
  if (!record->clockCallBack && !makeClockCallBack(record)) return paramErr;
  record->flags |= callBackIsArmed;
  record->flags &= ~(callBackHasFired | callBackIsChosen);
  if (record->has(callBackNeedsNoClock)) return noErr;
  const ComponentResult error =
      ClockCallMeWhen(record->clock, record->clockCallBack, record->param1, record->param2, record->param3);
  if (error != noErr) record->flags &= ~callBackIsArmed;
  return static_cast<OSErr>(error);
}

// The procedures of callbacks that run at once which this thread is in.
constinit thread_local int proceduresAtOnce = 0;

KMCallBack listedAfter(TimeBase base, std::uint64_t number) {
  Kept<CallBackRecord> record = callBackAfter(base, number);
  while (record && !record->has(callBackIsListed)) record = callBackAfter(base, record->number);
  return record ? record->clockCallBack : nullptr;
}

}  // namespace

void callProcedure(CallBackRecord* record, KMCallBackUPP procedure, Word refCon) {
  const int isAtOnce = record->waitsForTasking() ? 0 : 1;
  proceduresAtOnce += isAtOnce;
  procedure(record, refCon);
  proceduresAtOnce -= isAtOnce;
}

bool isCalledElsewhere(Movie movie) {
  if (IsServiceThread()) return true;
  return proceduresAtOnce > 0 && isMovie(movie) && !(*movie)->isOfThisThread();
}

Kept<CallBackRecord> callBackAfter(TimeBase base, std::uint64_t number) {
  const Lock lock(timeBaseLinks);
  for (QueueElement* at = base->callBacks.head; at; at = at->next) {
    CallBackRecord* record = static_cast<CallBackLink*>(at)->record;
    if (record->number > number) return Kept(*record);
  }
  return {};
}

bool makeClockCallBack(CallBackRecord* record) {
  const ComponentResult result = ClockNewCallBack(record->clock, record->base, record->type);
  if (!isAddress(result)) return false;
  const auto made = Word(result).to<KMCallBack>();
  made->callBack = record;
  made->clockCallBack = made;
  if (!references.add(made, record)) {
    ClockDisposeCallBack(record->clock, made);
    return false;
  }
  record->clockCallBack = made;
  return true;
}

void disposeClockCallBack(CallBackRecord* record) {
  if (record->has(callBackNeedsNoClock)) return;
  KMCallBack clockCallBack = nullptr;
  {
    const Lock lock(record->mutex);
    std::swap(clockCallBack, record->clockCallBack);
  }
  if (!clockCallBack) return;
  record->flags &= ~callBackIsListed;
  if (waitForOthers(record->clockFires)) {
    // The clock may just begin to fire it, and waits for the end of that: until then the reference holds.
    ClockDisposeCallBack(record->clock, clockCallBack);
  } else {
    ClockCancelCallBack(record->clock, clockCallBack);  // it would wait for a thread that waits for this one
  }
  references.remove(clockCallBack, record);
}

void disarm(CallBackRecord* record) {
  if (!record->has(callBackIsArmed)) return;
  const bool hadFired = record->has(callBackHasFired);
  record->flags &= ~(callBackIsArmed | callBackHasFired | callBackIsDue);
  if (hadFired) {
    const Lock lock(timeBaseLinks);
    if (record->base->owner) Dequeue(&record->inThread, &record->base->owner.load()->firedCallBacks);
  } else if (record->clockCallBack && !record->has(callBackNeedsNoClock)) {
    ClockCancelCallBack(record->clock, record->clockCallBack);
  }
}

Kept<CallBackRecord> liveCallBack(KMCallBack callBack) { return references.find(callBack); }

KMCallBack NewCallBack_priv(TimeBase base, std::int16_t type) {
  const MoviesPerThreadStorage* owner = threadOf(base);
  if (!owner || (type & callBackStaysOnThread && owner != MoviesGetPerThreadStorage())) return nullptr;
  const ComponentInstance clock = getMasterClock(base);
  if (!clock) return nullptr;

  auto* record = makeRecord<CallBackRecord>();
  if (!record) return nullptr;
  if (!references.add(record, record)) {
    letGo(record);
    return nullptr;
  }
  record->callBack = record->clockCallBack = record;
  record->base = base;
  record->keptBase = Kept<TimeBaseRecord>(base);
  record->type = type;
  record->clock = clock;
  record->inTimeBase.record = record->inThread.record = record;
  if ((type & eventMask) == callBackAtDisposal) {
    record->flags = callBackNeedsNoClock;
  } else if (!makeClockCallBack(record)) {
    references.remove(record, record);
    letGo(record);
    return nullptr;
  }
  const Lock lock(timeBaseLinks);
  if (base->callBacksHaveEnded && !record->has(callBackNeedsNoClock)) record->flags |= callBackHasEnded;
  record->number = ++base->lastCallBackNumber;
  Enqueue(&record->inTimeBase, &base->callBacks);
  if (type & callBackStaysOnThread) ++base->threadBoundCallBacks;
  return record;
}

void DisposeCallBack_priv(KMCallBack callBack) {
  if (!callBack) return;
  CallBackRecord* record = recordOf(callBack);
  // Its procedure may still run on another thread, and arms it in vain.
  const std::uint16_t before = record->flags.fetch_or(callBackSleeps | callBackHasEnded | callBackGoes);
  CancelCallBack_priv(record);
  if (before & callBackGoes) return;  // another thread disposes of it
  {
    const Lock lock(timeBaseLinks);
    Dequeue(&record->inTimeBase, &record->base->callBacks);
    if (record->type & callBackStaysOnThread) --record->base->threadBoundCallBacks;
  }
  disposeClockCallBack(record);
  references.remove(record, record);
  letGo(record);
}

OSErr CallMeWhen_priv(KMCallBack callBack, KMCallBackUPP procedure, Word refCon, Word param1, Word param2,
                      Word param3) {
  if (!callBack || !procedure) return paramErr;
  const Kept record(*recordOf(callBack));
  const Kept base(*record->base);
  OSErr error = paramErr;
  {
    const CallBackLock lock(record.get());
    if (!record->isWaiting()) {
      record->procedure = procedure;
      record->refCon = refCon;
      record->param1 = param1;
      record->param2 = param2;
      record->param3 = param3;
      error = arm(record.get());
    }
  }
  if (record->has(callBackIsDue) && !CallBackLock::isHeld()) ExecuteCallBack_priv(record.get());
  tellOfLoops(base.get());
  return error;
}

void CancelCallBack_priv(KMCallBack callBack) {
  if (!callBack) return;
  const Kept record(*recordOf(callBack));
  bool waited = false;
  {
    const AtWork end(record->procedureRuns, AtWork::afterOthers);
    const CallBackLock lock(record.get());
    waited = record->has(callBackHasFired) && record->waitsForTasking();
    disarm(record.get());
    record->flags &= ~(callBackWakesUp | callBackFiredAsleep);
  }
  if (waited) setupNextMoviesTaskTime(OwnerInUse(record->base));
}

void ExecuteCallBack_priv(KMCallBack callBack) {
  // The procedure may dispose of its callback, and of the time base.
  const Kept<CallBackRecord> record = references.find(callBack);
  if (!record) return;
  const Kept base(*record->base);
  const AtWork firing(record->clockFires);
  AtWork inBase(base->procedures), running(record->procedureRuns, AtWork::ifNobodyIsThere);
  KMCallBackUPP procedure = nullptr;
  Word refCon;
  const Fired fired = takeFired(record.get(), !running.isInside(), &procedure, &refCon);
  if (fired == Fired::nothing && !running.isInside()) return;
  if (fired == Fired::runs) callProcedure(record.get(), procedure, refCon);
  running.leave();
  inBase.leave();
  const OwnerInUse thread(base.get());
  // What has fired while this thread was inside was queued, also where it had nothing to do there.
  if (isEmpty(record->procedureRuns) && !CallBackLock::isHeld()) callBackTask_priv(thread, 1);
  if (fired == Fired::queued && record->waitsForTasking()) CallBackLock::wakeThreadOf(*record.get());
  if (fired != Fired::nothing) tellOfLoops(base.get());
}

void CallBackLock::wakeThread(CallBackRecord* record) {
  setupNextMoviesTaskTime(OwnerInUse(record->base));
  letGo(record);
}

void stopCallBacks(TimeBase base) {
  for (Kept<CallBackRecord> record = callBackAfter(base, 0); record;
       record = callBackAfter(base, record->number)) {
    if (record->has(callBackNeedsNoClock)) continue;  // those that wait for the disposal
    const CallBackLock lock(record.get());
    record->flags |= callBackHasEnded;
    disarm(record.get());
  }
}

void endCallBacks(TimeBase base) {
  {
    const Lock lock(timeBaseLinks);
    base->callBacksHaveEnded = true;
  }
  stopCallBacks(base);
  waitForOthers(base->procedures);
}

std::int32_t GetCallBackType_priv(KMCallBack callBack) { return callBack ? recordOf(callBack)->type : 0; }
TimeBase GetCallBackTimeBase_priv(KMCallBack callBack) {
  return callBack ? recordOf(callBack)->base : nullptr;
}

OSErr AddCallBackToTimeBase_priv(KMCallBack callBack) {
  recordOf(callBack)->flags |= callBackIsListed;
  return noErr;
}
OSErr RemoveCallBackFromTimeBase_priv(KMCallBack callBack) {
  recordOf(callBack)->flags &= ~callBackIsListed;
  return noErr;
}

KMCallBack GetFirstCallBack_priv(TimeBase base) { return listedAfter(base, 0); }
KMCallBack GetNextCallBack_priv(KMCallBack callBack) {
  const CallBackRecord* record = recordOf(callBack);
  return listedAfter(record->base, record->number);
}
