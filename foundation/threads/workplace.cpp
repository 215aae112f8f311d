/*
 * Keeps track of which threads are inside a place and lets a thread wait until the others have
 * left. Each AtWork links itself into its place's list on entering and out on leaving, all under
 * one mutex. Before a thread waits, it follows who waits for whom, and it does not wait for a
 * thread that is waiting for it.
 */
#include "foundation/workplace.h"

#include <condition_variable>
#include <cstdint>

Mutex workplaces;

// What is known of each thread. `workplaces` guards it.
struct Worker {
  const Workplace* awaited = nullptr;
  std::uint64_t search = 0;  // the last one that came by
};

namespace {

constinit thread_local Worker self;
constinit std::uint64_t searches GUARDED_BY(workplaces) = 0;
constinit int waiting GUARDED_BY(workplaces) = 0;

// Threads wait for it when the process ends.
std::condition_variable& someoneLeft() {
  static auto& condition = *new std::condition_variable;
  return condition;
}

}  // namespace

struct Workers {
  // Whether a thread waits for this one, perhaps through others.
  static bool waitsForMe(Worker& other) REQUIRES(workplaces) {
    // The number marks workers already met in this search, so a ring of waiting threads is not
    // followed for ever.
    if (!other.awaited || other.search == searches) return false;
    other.search = searches;
    for (const AtWork* each = other.awaited->newest; each; each = each->older_) {
      if (each->worker_ == &self || waitsForMe(*each->worker_)) return true;
    }
    return false;
  }

  // Whether others are inside: all, or only those for whom this thread can wait.
  static bool has(const Workplace& place, bool onlyAwaitable) REQUIRES(workplaces) {
    for (const AtWork* each = place.newest; each; each = each->older_) {
      if (each->worker_ == &self) continue;
      ++searches;
      if (!onlyAwaitable || !waitsForMe(*each->worker_)) return true;
    }
    return false;
  }

  static bool wait(Workplace& place, Lock<std::mutex>& lock) REQUIRES(workplaces) {
    if (has(place, true)) {
      ++waiting;
      // Makes this wait visible to the others: if A waits here for B, and B then wants to wait
      // where A is, B finds A waiting for it and goes on.
      self.awaited = &place;
      while (has(place, true)) someoneLeft().wait(lock.toWait());
      self.awaited = nullptr;
      --waiting;
    }
    // False means that someone is still inside for whom waiting would never end.
    return !has(place, false);
  }
};

AtWork::AtWork(Workplace& place, Entry entry) {
  Lock lock(workplaces);
  if (entry == ifNobodyIsThere && place.newest) return;
  if (entry == afterOthers) Workers::wait(place, lock);
  enter(place);
}

void AtWork::enter(Workplace& place) {
  // place_ stays null, and leave then has nothing to undo.
  if (place.isClosed) return;
  place_ = &place;
  worker_ = &self;
  older_ = place.newest;
  place.newest = this;
}

void AtWork::leave() {
  if (!place_) return;
  const Lock lock(workplaces);
  AtWork** at = &place_->newest;
  while (*at != this) at = &(*at)->older_;
  *at = older_;
  place_ = nullptr;
  // Waiters for different places share one condition, so all are woken and each looks at its own.
  if (waiting > 0) someoneLeft().notify_all();
}

bool waitForOthers(Workplace& place) {
  Lock lock(workplaces);
  return Workers::wait(place, lock);
}

bool closeAfterOthers(Workplace& place) {
  Lock lock(workplaces);
  const bool isAlone = Workers::wait(place, lock);
  // Closed under the lock that found it empty of others, so nobody can enter in between.
  if (isAlone) place.isClosed = true;
  return isAlone;
}

bool isEmpty(Workplace& place) {
  const Lock lock(workplaces);
  return !place.newest;
}
