/*
 * Keeps a list of callbacks and tells them, each in its own time scale, how long it is from now
 * until a given time. A round of calls is a record on the caller's stack, linked into a list that
 * the mutex guards, and the callbacks run with the mutex released, so they may install and
 * uninstall. Uninstalling corrects the position of rounds under way and then waits until no other
 * thread is inside that callback.
 */
#include "foundation/task_sooner.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "foundation/app_globals.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

// One that tells the callbacks in turn.
struct TaskSoonerCallbacks::Call {
  std::size_t next = 0;  // moves when an earlier one is uninstalled
  Entry running{};
  std::thread::id thread = std::this_thread::get_id();
  Call* other = nullptr;
};

OSErr TaskSoonerCallbacks::install(const Entry& entry) {
  const Lock lock(mutex_);
  return withoutExceptions([&]() -> OSErr {
    mutex_.isHeld();
    for (Entry& each : entries_) {
      // The same procedure and refCon are never listed twice: a second install replaces the first
      // in place.
      if (each.isFor(entry.procedure, entry.refCon)) return each = entry, noErr;
    }
    entries_.push_back(entry);
    return noErr;
  });
}

void TaskSoonerCallbacks::uninstall(KMNextTaskNeededSoonerProc procedure, Word refCon) {
  Lock lock(mutex_);
  for (std::size_t i = 0; i < entries_.size(); ++i) {
    if (!entries_[i].isFor(procedure, refCon)) continue;
    entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(i));
    // If a round has next at 3 and entry 1 goes, next becomes 2, so no entry is skipped. If entry
    // 3 goes, next stays and meets the one that moved up.
    for (Call* call = calls_; call; call = call->other) call->next -= call->next > i;
    break;
  }
  callHasEnded_.wait(lock.toWait(), [&] {
    mutex_.isHeld();
    return !runsElsewhere(procedure, refCon);
  });
}

void TaskSoonerCallbacks::uninstallAll() {
  for (;;) {
    Entry last{};
    {
      const Lock lock(mutex_);
      if (entries_.empty()) {
        std::vector<Entry>().swap(entries_);
        return;
      }
      last = entries_.back();
    }
    uninstall(last.procedure, last.refCon);
  }
}

// Of two callbacks that uninstall themselves at once neither waits for the other.
bool TaskSoonerCallbacks::runsElsewhere(KMNextTaskNeededSoonerProc procedure, Word refCon) const {
  bool runs = false;
  for (const Call* call = calls_; call; call = call->other) {
    if (!call->running.isFor(procedure, refCon)) continue;
    if (call->thread == std::this_thread::get_id()) return false;
    runs = true;
  }
  return runs;
}

void TaskSoonerCallbacks::call(const TimeRecord& next) {
  Lock lock(mutex_);
  if (entries_.empty()) return;
  TimeRecord now{};
  GetTimeBaseTime_priv(processRecord().wallClock, next.scale, &now);
  Call call;
  call.other = std::exchange(calls_, &call);
  while (call.next < entries_.size()) {
    // A copy, because the list may change or move once the lock is released. Setting running under
    // the lock is what lets uninstall see this call.
    const Entry entry = call.running = entries_[call.next++];
    lock.unlock();
    TimeRecord duration{WideSubtract(next.value, now.value), next.scale, next.base};
    ConvertTimeScale_priv(&duration, entry.scale);
    // A time already past is told as 0, and one too far off as INT32_MAX.
    entry.procedure(static_cast<TimeValue>(std::clamp<wide>(duration.value, 0, INT32_MAX)), 0, entry.refCon);
    lock.lock();
    call.running = {};
    callHasEnded_.notify_all();
  }
  Call** link = &calls_;
  while (*link != &call) link = &(*link)->other;
  *link = call.other;
}
