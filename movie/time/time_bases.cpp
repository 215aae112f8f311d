// Making and disposing of time bases, what they know of their last change, and their name.
#include "movie/time_base.h"

#include <cstring>
#include <utility>

#include "foundation/app_globals.h"
#include "foundation/live_set.h"
#include "foundation/mutexes.h"
#include "foundation/thread_storage.h"
#include "host/fixed.h"
#include "kinemo/properties.h"
#include "kinemo/time_bases.h"
#include "movie/in_use.h"
#include "movie/procedures.h"
#include "movie/time/callbacks.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

namespace {

// Pointers from clients are looked up here through liveTimeBase. Disposal removes the time base
// first, so a second disposal stops at once and later lookups find nothing.
constinit LiveSet<TimeBaseRecord> timeBases;

TimeBase makeTimeBase(MoviesPerThreadStorage* thread) {
  auto* base = makeRecord<TimeBaseRecord>();
  // Only a missing clock component or a failed add counts as failure here. When the component is
  // found but does not open, takeDefaultClock still answers true, and the time base is made
  // without a clock. The add may fail after the clock was opened, so leaveSource closes it before
  // the record goes.
  if (base && !(takeDefaultClock(base) && timeBases.add(base))) {
    leaveSource(base);
    letGo(base);
    return nullptr;
  }
  if (base && thread) addToThread(base, thread);
  return base;
}

void disposeOfCallBacks(TimeBase base) {
  // The next record is found by the number of the last one, which is still held, so disposing of
  // it does not break the walk.
  for (Kept<CallBackRecord> record = callBackAfter(base, 0); record;
       record = callBackAfter(base, record->number)) {
    DisposeCallBack_priv(record.get());
  }
}

// Procedures may change the list whenever one has had its turn.
template <typename IsNext>
Kept<TimeBaseRecord> findInThread(const MoviesPerThreadStorage* thread, IsNext isNext) {
  const Lock lock(timeBaseLinks);
  for (TimeBase base = thread->timeBases; base; base = base->nextInThread) {
    // The search starts at the head each time and the lock ends with it, so the caller works
    // unlocked on a record that is held. isNext must refuse whatever had its turn, or the callers'
    // loops would not end.
    if (isNext(base)) return Kept(base);
  }
  return {};
}

// A new entry needs its own branch in KMTimeBaseGetProperty, and a writable one also in
// KMTimeBaseSetProperty, which copies into the uuid.
constexpr struct TimeBaseProperty {
  OSType name, type;
  std::uint32_t size, flags;
} timeBaseProperties[] = {
    {'uuid', 'uuid', sizeof(KMUUID), propertyIsReadable | propertyIsWritable},
    {'chng', 'trcd', sizeof(TimeRecord), propertyIsReadable},
};

OSErr findProperty(TimeBase base, OSType propertyClass, OSType name, const TimeBaseProperty** property) {
  if (!base) return paramErr;
  for (const TimeBaseProperty& each : timeBaseProperties) {
    if (propertyClass != 'kmim' || each.name != name) continue;
    *property = &each;
    return noErr;
  }
  return noSuchProperty;
}

}  // namespace

void callAtDisposal(TimeBase base) {
  // A procedure may dispose of the time base while the walk still needs it.
  const Kept keep(*base);
  for (Kept<CallBackRecord> record = callBackAfter(base, 0); record;
       record = callBackAfter(base, record->number)) {
    // For the next MoviesTask it would be too late.
    if (!record->has(callBackNeedsNoClock) || record->waitsForTasking()) continue;
    record->flags |= callBackHasEnded;  // its procedure arms it in vain
    ExecuteCallBack_priv(record.get());
  }
  waitForOthers(base->procedures);
}

TimeBase NewTimeBase_priv() { return makeTimeBase(MoviesGetPerThreadStorage()); }

void setMovieOfTimeBase(TimeBase base, Movie movie) { base->movie = movie; }

void DisposeTimeBase_priv(TimeBase base) {
  if (const Kept<TimeBaseRecord> live = liveTimeBase(base); live && live->movie)
    return;  // goes with its movie
  // Those of a thread go with its movies, and the client's own disposal may come after that.
  if (!timeBases.remove(base)) return;
  // From here to letGo the order counts: callbacks are called before they are disposed of, and the
  // clock that they were made on goes only after them.
  endCallBacks(base);
  // Slaves have no clock then that could watch for their callbacks.
  forEachSlave(base, bySource, [](TimeBase slave) {
    // The callbacks note the time at which they fall asleep, which still comes from this time
    // base, so this precedes leaveMaster. They sleep until changeSource gives the slave another
    // source.
    MasterHibernateTimeBase(slave);
    currentTime(slave);  // where it stays
    leaveMaster(slave, bySource);
    tellMoviesOfRate(slave);
  });
  callAtDisposal(base);  // while it is still whole
  disposeOfCallBacks(base);
  leaveSource(base);
  removeFromThread(base);
  // Offset slaves do not get their clock through this link, so they are only untied, without being
  // put to sleep.
  forEachSlave(base, byOffset, [](TimeBase slave) { leaveMaster(slave, byOffset); });
  leaveMaster(base, byOffset);
  letGo(base);
}

void endThreadsCallBacks(MoviesPerThreadStorage* thread) {
  const auto isNext = [](TimeBase base) {
    timeBaseLinks.isHeld();
    // Relies on endCallBacks setting this mark; otherwise the same time base would be found again
    // and again.
    return !base->callBacksHaveEnded;
  };
  while (const Kept<TimeBaseRecord> base = findInThread(thread, isNext)) endCallBacks(base.get());
}

void callAtThreadsDisposal(MoviesPerThreadStorage* thread) {
  const auto isNext = [](TimeBase base) {
    timeBaseLinks.isHeld();
    // Marks the time base while the links are locked, before any procedure runs. The first search
    // finds false and takes it, the next finds true and passes on.
    return !std::exchange(base->hasCalledAtLeaving, true);
  };
  while (const Kept<TimeBaseRecord> base = findInThread(thread, isNext)) {
    {
      // Another thread may just bring the movie here. Its time base comes first, and nobody has found the movie yet.
      const Movie movie = base->movie;
      const MovieInUse inUse(movie);
      if (!inUse.isRefused() && isMovie(movie)) closeProceduresOf(movie);
    }
    callAtDisposal(base.get());
  }
}

void disposeThreadsTimeBases(MoviesPerThreadStorage* thread) {
  const auto isNext = [](TimeBase base) {
    timeBaseLinks.isHeld();
    // DisposeTimeBase_priv turns back for a time base with a movie, so those are left out,
    // unmarked. The mark keeps the loop from retrying one that got a movie, or was disposed of
    // elsewhere, in between.
    return !base->movie && !std::exchange(base->goesWithThread, true);
  };
  while (const Kept<TimeBaseRecord> base = findInThread(thread, isNext)) DisposeTimeBase_priv(base.get());
}

Kept<TimeBaseRecord> liveTimeBase(TimeBase base) { return timeBases.find(base); }

TimeScale timeBaseScale(TimeBase base) { return base->scale; }

OSErr KMGetWallClockTimeBase_priv(TimeBase* base) {
  if (!base) return paramErr;
  ProcessRecord& process = processRecord();
  MutexHold hold(process.wallClockMutex);
  if (!process.wallClock) {
    // It belongs to no thread, so it does not end with the one that asked first. If making it
    // fails, wallClock stays null and the next call tries again.
    const TimeBase made = makeTimeBase(nullptr);
    if (made) SetTimeBaseRate_priv(made, fixedOne);
    process.wallClock = made;
  }
  *base = process.wallClock;
  return *base ? noErr : memFullErr;
}

OSErr GetTimeBaseTimesForLastChange(TimeBase base, TimeScale scale, TimeRecord* time, wide* hostTime) {
  const Kept<TimeBaseRecord> held = liveTimeBase(base);
  if (!held) return paramErr;
  const Kept<TimeBaseRecord> master = masterOf(base);
  if (!master && !base->clock) return paramErr;
  if (scale == 0) scale = base->scale;
  Lock lock(base->mutex);
  TimeRecord change = base->lastChange;
  std::uint64_t changeHostTime = base->lastChangeHostTime;
  if (master) {
    // A change of its own is told once, and counts on the master's time like the master's changes.
    base->lastChangeHostTime = 0;
    // 0 means that its own change was already told, or that there was none, so the master is
    // asked, in the master's scale. The mutex is released meanwhile, as the call locks the
    // master's.
    if (changeHostTime == 0) {
      lock.unlock();
      wide masterHostTime = 0;
      const OSErr error = GetTimeBaseTimesForLastChange(master.get(), 0, &change, &masterHostTime);
      if (error != noErr) return error;
      changeHostTime = static_cast<std::uint64_t>(masterHostTime);
      lock.lock();
    }
    // For example, a master's change at 1200 in scale 600 is 2000 in a scale of 1000, and 4000 at
    // rate 2 with no offset.
    change.value =
        timeAtSource(convertedToScale(change.value, change.scale, base->scale), base->rate, base->timeOffset);
    change.scale = base->scale;
    change.base = nullptr;
  }
  if (time) *time = {convertedToScale(change.value, change.scale, scale), scale, change.base};
  if (hostTime) *hostTime = static_cast<wide>(changeHostTime);
  return noErr;
}

OSErr KMTimeBaseGetPropertyInfo(TimeBase base, OSType propertyClass, OSType property, OSType* type,
                                std::uint32_t* size, std::uint32_t* flags) {
  const TimeBaseProperty* found = nullptr;
  if (const OSErr error = findProperty(base, propertyClass, property, &found); error != noErr) return error;
  if (type) *type = found->type;
  if (size) *size = found->size;
  if (flags) *flags = found->flags;
  return noErr;
}

OSErr KMTimeBaseGetProperty(TimeBase base, OSType propertyClass, OSType property, std::uint32_t size,
                            void* value, std::uint32_t* sizeUsed) {
  const TimeBaseProperty* found = nullptr;
  if (const OSErr error = findProperty(base, propertyClass, property, &found); error != noErr) return error;
  // Checked before the null test, so a null value with size 0 gives bufferTooSmall.
  if (size < found->size) return bufferTooSmall;
  if (!value) return paramErr;
  const Lock lock(base->mutex);
  if (property == 'uuid') {
    std::memcpy(value, &base->uuid, sizeof(KMUUID));
  } else {
    // This is the announced time, not the lastChange that GetTimeBaseTimesForLastChange reads, and
    // asking for it uses nothing up.
    const TimeRecord change{base->announcedTime, base->scale, base};
    std::memcpy(value, &change, sizeof change);
  }
  if (sizeUsed) *sizeUsed = found->size;
  return noErr;
}

OSErr KMTimeBaseSetProperty(TimeBase base, OSType propertyClass, OSType property, std::uint32_t size,
                            const void* value) {
  const TimeBaseProperty* found = nullptr;
  if (const OSErr error = findProperty(base, propertyClass, property, &found); error != noErr) return error;
  if (!(found->flags & propertyIsWritable)) return propertyIsReadOnly;
  // The size must match exactly; a greater one is refused too.
  if (size != sizeof(KMUUID)) return bufferTooSmall;
  if (!value) return paramErr;
  const Lock lock(base->mutex);
  std::memcpy(&base->uuid, value, sizeof(KMUUID));
  return noErr;
}
