/*
 * Fires callbacks at their microsecond time from one service thread. Waiting callbacks form a
 * linked list sorted by `due`, and the thread sleeps on a semaphore until the first is due or a
 * new time is set. The mutex guards the list and `firing_`, but it is free while a callback runs,
 * so that the callback can schedule or forget itself. `forget` unlinks a callback and then waits
 * until a run in progress on another thread has ended.
 */
#include "schedule.h"

#include <atomic>
#include <condition_variable>
#include <new>
#include <thread>

#include "host/clock.h"
#include "host/mutex.h"
#include "host/semaphore.h"
#include "host/system.h"

namespace {

// A sound device that has become slower since then puts it off.
std::uint64_t dueNow(const ClockCallBack& callBack) {
  if (callBack.due == never) return never;
  // Due at 10000 with 500 ahead then and 200 now, it comes at 10300.
  return callBack.due + static_cast<std::uint64_t>(callBack.aheadWhenWatched - callBack.ahead());
}

// Lives as long as the process, because its thread does.
class Schedule {
 public:
  static Schedule& get() {
    static auto* schedule = new Schedule;
    current_ = schedule;
    return *schedule;
  }
  // NULL until something was scheduled.
  static Schedule* current() { return current_; }

  std::uint64_t set(ClockCallBack* callBack, std::uint64_t time) {
    std::uint64_t before = never;
    {
      const Lock lock(mutex_);
      before = dueNow(*callBack);
      if (time == before) return before;
      if (before != never) remove(callBack);
      if (time != never) insert(callBack, time);
    }
    // Only a new time has to wake the thread. After a removal it wakes at the old time, looks at
    // the list afresh and sleeps again.
    if (time != never) changed_.signal();
    return before;
  }

  void forget(ClockCallBack* callBack) {
    Lock lock(mutex_);
    if (callBack->due != never) remove(callBack);
    // A callback that forgets itself is still `firing_` here, and its own thread would wait for
    // its end forever.
    if (std::this_thread::get_id() == thread_) return;
    fired_.wait(lock.toWait(), [&] {
      mutex_.isHeld();
      return firing_ != callBack;
    });
  }

 private:
  Schedule() {
    StartServiceThread([](Word schedule) { schedule.to<Schedule*>()->run(); }, this,
                       [](Word schedule) { schedule.to<Schedule*>()->renew(); });
  }

  void renew() WITHOUT_THREAD_RULES {
    new (&mutex_) Mutex;
    new (&fired_) std::condition_variable;
    changed_.renew();
    firing_ = nullptr;
  }

  // The list is in the order of the times.
  void insert(ClockCallBack* callBack, std::uint64_t time) REQUIRES(mutex_) {
    ClockCallBack** place = &first_;
    while (*place && (*place)->due <= time) place = &(*place)->next;
    callBack->due = time;
    callBack->aheadWhenWatched = callBack->ahead();
    callBack->next = *place;
    *place = callBack;
  }

  // The callback must be in the list, or the walk runs past its end; callers check `due` first.
  void remove(ClockCallBack* callBack) REQUIRES(mutex_) {
    ClockCallBack** place = &first_;
    while (*place != callBack) place = &(*place)->next;
    *place = callBack->next;
    callBack->due = never;
  }

  std::uint64_t nextTime() {
    const Lock lock(mutex_);
    return first_ ? first_->due : never;
  }

  void run() {
    {
      const Lock lock(mutex_);
      thread_ = std::this_thread::get_id();
    }
    for (;;) {
      const std::uint64_t time = nextTime();
      if (time == never || clockTime() < time) {
        changed_.waitUntil(time == never ? never : time * 1000);
      } else {
        fireFirst();
      }
    }
  }

  void fireFirst() {
    ClockCallBack* callBack = nullptr;
    {
      const Lock lock(mutex_);
      // The list may have changed since `nextTime` let go of the mutex.
      if (!first_ || first_->due > clockTime()) return;
      callBack = first_;
      // Read before `remove`, which sets `due` to `never`.
      const std::uint64_t due = dueNow(*callBack);
      remove(callBack);
      if (due > clockTime()) return insert(callBack, due);
      // Set under the same lock as the removal, so that `forget` finds the callback either in the
      // list or firing.
      firing_ = callBack;
    }
    ExecuteCallBack(callBack);
    const Lock lock(mutex_);
    firing_ = nullptr;
    fired_.notify_all();
  }

  static inline std::atomic<Schedule*> current_;

  Mutex mutex_;
  std::condition_variable fired_;
  Semaphore changed_;
  std::thread::id thread_ GUARDED_BY(mutex_);
  ClockCallBack* first_ GUARDED_BY(mutex_) = nullptr;
  ClockCallBack* firing_ GUARDED_BY(mutex_) = nullptr;
};

}  // namespace

std::uint64_t clockTime() {
  std::uint64_t time = 0;
  Microseconds(&time);
  return time;
}

std::uint64_t schedule(ClockCallBack* callBack, std::uint64_t time) {
  return Schedule::get().set(callBack, time);
}
void forget(ClockCallBack* callBack) {
  if (Schedule* const current = Schedule::current()) current->forget(callBack);
}
