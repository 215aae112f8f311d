/*
 * Runs the timers and sources of a thread turn by turn and sleeps between turns. A turn fires due
 * timers, serves sources, looks for a reason to end and then waits for a wake-up or the next time.
 * Lists and flags are guarded by the loop's mutex, which is free while timers and sources do their
 * work, so these may change the loop or run it again. A wake-up stays noted until a wait uses it,
 * so one that comes before the wait is not lost.
 */
#include "host/ferrow/event_loop.h"

#include <algorithm>
#include <utility>

#include "host/clock.h"
#include "host/errors.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/system.h"
#include "host/thread_owned.h"

namespace {

// Guards the list of all loops. Its weak pointers keep no loop alive after its owner has let it
// go.
Mutex loopsMutex;
std::vector<std::weak_ptr<EventLoop>>& loops() REQUIRES(loopsMutex) {
  static Lasting<std::vector<std::weak_ptr<EventLoop>>> all;
  return *all;
}

std::shared_ptr<EventLoop> newLoop() {
  auto loop = std::make_shared<EventLoop>();
  const Lock lock(loopsMutex);
  // Clears out ended loops whenever one is added, so the list does not grow with each thread that
  // comes and goes.
  std::erase_if(loops(), [](const auto& other) { return other.expired(); });
  loops().push_back(loop);
  return loop;
}

// Compares addresses and does not look into `item`, which may therefore be gone already. The
// caller holds the lock.
template <typename Item>
auto findItem(std::vector<std::shared_ptr<Item>>& items, const Item* item) {
  return std::find_if(items.begin(), items.end(), [&](const auto& each) { return each.get() == item; });
}

}  // namespace

std::shared_ptr<EventLoop> EventLoop::main() {
  static Lasting<std::shared_ptr<EventLoop>> loop(newLoop());
  return *loop;
}

std::shared_ptr<EventLoop> EventLoop::current() {
  if (IsMainThread()) return main();
  static constinit thread_local ThreadOwned<std::shared_ptr<EventLoop>> loop;
  return loop.get(newLoop);
}

std::shared_ptr<EventLoop> EventLoop::find(const EventLoop* loop) {
  const Lock lock(loopsMutex);
  for (const auto& each : loops()) {
    // The answer holds the loop, so it cannot end while the caller uses it.
    if (auto found = each.lock(); found.get() == loop) return found;
  }
  return nullptr;
}

void EventLoop::addTimer(std::shared_ptr<LoopTimer> timer, std::uint64_t first, std::uint64_t interval) {
  {
    const Lock lock(mutex_);
    timer->due_ = first;
    // Both ways to say "once" become 0, which fireTimers tests.
    timer->interval_ = interval == never ? 0 : interval;
    timers_.push_back(std::move(timer));
  }
  // After the block, because wake() takes the same lock. It makes a waiting loop reckon with the
  // new time.
  wake();
}

bool EventLoop::setTimer(const LoopTimer* timer, std::uint64_t next) {
  {
    const Lock lock(mutex_);
    const auto found = findItem(timers_, timer);
    if (found == timers_.end()) return false;
    (*found)->due_ = next;
  }
  wake();
  return true;
}

// Needs no wake-up: a wait for the removed timer just ends with nothing to fire.
bool EventLoop::removeTimer(const LoopTimer* timer) {
  std::shared_ptr<LoopTimer> removed;  // goes when the lock is free: its end may call the loop
  const Lock lock(mutex_);
  const auto found = findItem(timers_, timer);
  if (found == timers_.end()) return false;
  removed = std::move(*found);
  timers_.erase(found);
  return true;
}

void EventLoop::addSource(std::shared_ptr<LoopSource> source) {
  {
    const Lock lock(mutex_);
    // Puts the source behind those of equal order, so they are served in the order they were
    // added.
    const auto place = std::upper_bound(sources_.begin(), sources_.end(), source,
                                        [](const auto& a, const auto& b) { return a->order < b->order; });
    sources_.insert(place, std::move(source));
  }
  wake();
}

bool EventLoop::removeSource(const LoopSource* source) {
  // Declared before the lock so that it is destroyed after the lock is free, as in removeTimer.
  std::shared_ptr<LoopSource> removed;
  const Lock lock(mutex_);
  const auto found = findItem(sources_, source);
  if (found == sources_.end()) return false;
  removed = std::move(*found);
  sources_.erase(found);
  return true;
}

void EventLoop::wake() {
  const Lock lock(mutex_);
  woken_ = true;
  changed_.notify_all();
}

// Also counts as a wake-up, or a sleeping loop would not see the stop.
void EventLoop::stop() {
  const Lock lock(mutex_);
  stopped_ = woken_ = true;
  changed_.notify_all();
}

EventLoop::End EventLoop::run(const Run& run) {
  const End end = takeTurns(run);
  // This run may have used up a wake-up that was meant for the run around it.
  wake();
  return end;
}

EventLoop::End EventLoop::takeTurns(const Run& run) {
  for (;;) {
    // What memory is too short for comes in a later turn.
    withoutExceptions([&] { fireTimers(run.mode); });
    bool served = false;
    const bool isAsked = withoutExceptions([&] {
      served = serveSources(run.mode);
      return true;
    });
    // Sources that could not be asked may still have work, so the next turn comes without a wait.
    if (!isAsked) wake();
    {
      const Lock lock(mutex_);
      // Takes the stop away as it reads it, so one call ends one run and not those around it.
      if (std::exchange(stopped_, false)) return End::stopped;
    }
    if (run.isDone && run.isDone()) return End::done;
    if (served && run.endAfterSource) return End::servedSource;
    // Tested after the work, so a time in the past still gives one full turn.
    if (HostNanoseconds() >= run.until) return End::timedOut;
    waitForWork(run);
  }
}

void EventLoop::fireTimers(LoopMode mode) {
  // Read once: a timer that comes due during these calls waits for the next turn, and sources get
  // theirs.
  const std::uint64_t now = HostNanoseconds();
  const auto isReady = [&](const LoopTimer& timer) {
    return timer.due_ <= now && !timer.firing_ && timer.runsIn(mode) && !timer.isHeld();
  };
  Lock lock(mutex_);
  // Holds the timers, so one that is removed during its call lives until the call is over.
  std::vector<std::shared_ptr<LoopTimer>> ready;
  std::copy_if(timers_.begin(), timers_.end(), std::back_inserter(ready),
               [&](const auto& timer) { return isReady(*timer); });
  std::stable_sort(ready.begin(), ready.end(), [](const auto& a, const auto& b) {
    return std::pair(a->due_, a->order) < std::pair(b->due_, b->order);
  });
  for (auto& timer : ready) {
    // A timer before it may have removed it, set it to another time or run the loop.
    if (findItem(timers_, timer.get()) == timers_.end() || !isReady(*timer)) continue;
    const std::uint64_t interval = timer->interval_;
    // Moves to the first time after `now` in the old rhythm. Due at 100 with interval 30 and now
    // 170 gives 100 + (70 / 30 + 1) * 30 = 190; 130 and 160 are dropped. It is set before the
    // call, so a time that fire() sets itself remains.
    timer->due_ = interval ? timer->due_ + ((now - timer->due_) / interval + 1) * interval : never;
    // Keeps a run inside fire() from firing this timer again.
    timer->firing_ = true;
    lock.unlock();
    withoutExceptions([&] { timer->fire(); });
    lock.lock();
    timer->firing_ = false;
  }
  lock.unlock();  // before the last hold on a removed timer goes
}

bool EventLoop::serveSources(LoopMode mode) {
  // A copy, because sources may add or remove others while they work; each is looked up again
  // before its turn.
  std::vector<std::shared_ptr<LoopSource>> sources;
  {
    const Lock lock(mutex_);
    std::copy_if(sources_.begin(), sources_.end(), std::back_inserter(sources),
                 [&](const auto& source) { return source->runsIn(mode); });
  }
  bool served = false;
  for (const auto& source : sources) {
    {
      const Lock lock(mutex_);
      if (findItem(sources_, source.get()) == sources_.end()) continue;
    }
    // The sources after one that had work are still asked.
    served |= withoutExceptions([&] { return source->perform(); });
  }
  return served;
}

std::uint64_t EventLoop::nextTime(LoopMode mode) const {
  std::uint64_t next = never;
  for (const auto& timer : timers_) {
    // Passes over the timers that fireTimers would not fire. With their past times the wait would
    // end at once, over and over.
    if (!timer->firing_ && timer->runsIn(mode) && !timer->isHeld()) next = std::min(next, timer->due_);
  }
  return next;
}

void EventLoop::waitForWork(const Run& run) {
  ClockWait place(mutex_, changed_);
  Lock lock(mutex_);
  const std::uint64_t next = std::min(run.until, nextTime(run.mode));
  // A stopped clock does not reach `next` by waiting, so it is moved there, unless a wake-up is
  // noted. A run without a time limit needs the clock to be stopped here as well.
  if (!woken_ && next != never && clockIsStopped() && (run.until != never || clockIsStoppedHere())) {
    lock.unlock();
    moveStoppedClock(next);
    return;
  }
  place.until(lock.toWait(), next, [this] {
    mutex_.isHeld();
    return woken_;
  });
  woken_ = false;
}
