// The record behind a time-base callback.
//
//   created -> armed (its clock watches) -> fired (queued to its thread) -> run -> disarmed, and so on
//
// A callback that runs at once skips the queue, unless its time base is just being changed.
#pragma once

#include <utility>

#include "foundation/workplace.h"
#include "movie/time/record.h"
#include "movie/time_callbacks.h"

enum CallBackFlag : std::uint16_t {
  callBackIsArmed = 0x1,
  callBackHasFired = 0x2,   // and still is armed
  callBackIsChosen = 0x4,   // runs in the present pass
  callBackWakesUp = 0x8,    // is armed when its time base wakes up
  callBackIsListed = 0x10,  // its clock wants to hear of changes
  callBackNeedsNoClock = 0x20,
  callBackFiredAsleep = 0x40,  // had fired when its time base went to sleep
  callBackSleeps = 0x80,       // and has no clock until then
  callBackHasEnded = 0x100,    // is never called again
  callBackIsDue = 0x200,       // while it is armed: fires when that is done
  callBackGoes = 0x400,        // is being disposed of
};

struct CallBackRecord;
struct CallBackLink : QueueElement {
  CallBackRecord* record;
};

struct CallBackRecord : KMCallBackHeader, KeptRecord {
  TimeBase base = nullptr;
  Kept<TimeBaseRecord> keptBase;  // its clock may fire while it is disposed of
  std::int16_t type = 0;
  std::uint64_t number = 0;  // in the order of the time base's list
  CallBackLink inTimeBase{}, inThread{};

  RecursiveMutex mutex;  // for arming, firing and the rest; see CallBackLock
  // Where its procedure runs, and where its clock fires it. Whoever cancels or disposes of the callback waits for
  // the end of that. Nobody goes in with the mutex.
  Workplace procedureRuns{}, clockFires{};
  std::atomic<std::uint16_t> flags{0};
  ComponentInstance clock = nullptr;
  KMCallBackUPP procedure GUARDED_BY(mutex) = nullptr;
  Word refCon GUARDED_BY(mutex), param1 GUARDED_BY(mutex), param2 GUARDED_BY(mutex), param3 GUARDED_BY(mutex);
  TimeRecord sleepsSince{};  // on its time base

  bool has(std::uint16_t flag) const { return flags & flag; }
  bool isWaiting() const { return has(callBackIsArmed) || (has(callBackSleeps) && has(callBackWakesUp)); }
  bool waitsForTasking() const { return (type & callBackAtOnceOrSoon) == 0; }
};

// Holds a callback's mutex while its clock is called. Call tellOfLoops() afterwards.
class THREAD_RULE(scoped_lockable) CallBackLock {
 public:
  explicit CallBackLock(CallBackRecord* record) THREAD_RULE(acquire_capability(record->mutex))
      : hold_(record->mutex) {
    ++held_;
  }
  ~CallBackLock() THREAD_RULE(release_capability()) {
    --held_;
    hold_.unlock();
    if (held_ == 0 && fired_) wakeThread(std::exchange(fired_, nullptr));
  }
  CallBackLock(const CallBackLock&) = delete;
  CallBackLock& operator=(const CallBackLock&) = delete;

  // Whether this thread has one, and whether it has another one too.
  static bool isHeld() { return held_ > 0; }
  static bool isHeldTwice() { return held_ > 1; }

  // A callback has fired that waits for the next MoviesTask of its thread, which is due sooner then. Clients who hear
  // of that may wait for another thread, which wants to cancel a callback: so they hear when no lock is held.
  static void wakeThreadOf(CallBackRecord& record) {
    if (fired_) return;  // clocks are told of time bases of one thread at a time
    ++record.holders;
    fired_ = &record;
    if (held_ == 0) wakeThread(std::exchange(fired_, nullptr));
  }

 private:
  static void wakeThread(CallBackRecord* record);  // and lets go of it

  static inline thread_local int held_ = 0;
  static inline thread_local CallBackRecord* fired_ = nullptr;
  std::unique_lock<std::recursive_mutex> hold_;
};

// Calls the procedure, which may dispose of the callback: whoever calls keeps it.
void callProcedure(CallBackRecord* record, KMCallBackUPP procedure, Word refCon);

// Holds what such a reference leads to, also one that a client or a clock has kept for too long. Nothing for one that is
// gone.
Kept<CallBackRecord> liveCallBack(KMCallBack callBack);

// Any reference to a callback leads to its record: the callback itself and the clock's record for it.
inline CallBackRecord* recordOf(KMCallBack callBack) {
  return static_cast<CallBackRecord*>(callBack->callBack);
}

// The next callback of a time base in the order of their creation, beginning behind a number; none at the
// end.
Kept<CallBackRecord> callBackAfter(TimeBase base, std::uint64_t number);

// Asks the clock for its own record, or gives that back. Only a callback that sleeps gives it back, and not with its
// mutex held, since a clock waits until it has stopped firing.
bool makeClockCallBack(CallBackRecord* record);
void disposeClockCallBack(CallBackRecord* record);

void disarm(CallBackRecord* record) REQUIRES(record->mutex);
