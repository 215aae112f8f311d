/*
 * Keeps trees of managers, each with the time at which its client next wants service, so that a
 * thread can learn from one top-level manager when it is wanted. A manager stores its own wish
 * and, as a cached result, the earliest time among itself and its children; a change is recomputed
 * upwards from where it happened until a level stays the same. If that makes a top-level time
 * earlier, the callbacks in taskSooner are told, after the lock is released. Trees are guarded by
 * the mutex of a movies block, which must exist before a tree is touched. Clients poll by
 * comparing the cached time with the wall clock.
 */
#include "foundation/idle_manager.h"

#include <atomic>
#include <new>
#include <utility>
#include <vector>

#include "foundation/app_globals.h"
#include "foundation/debug_keys.h"
#include "foundation/live_set.h"
#include "foundation/mutexes.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

struct KMIdleManagerRecord : RetiredLate {
  OSType tag = 'ordo';
  IdleThreadState* threadState = nullptr;  // of a top-level manager only
  TimeRecord nextTime{};                   // the earliest of the own time and the children's
  // Kept while the manager sleeps, so waking it restores the old wish.
  TimeRecord ownTime{};
  bool sleeps = false;
  // Lasts until the manager or one below it is given a time again, or until it is adopted anew.
  bool isPassedOver = false;  // by its parent
  KMIdleManager parent = nullptr;
  std::vector<KMIdleManager> children;
};

namespace {

// Clients keep managers for longer than they live.
constinit LiveSet<KMIdleManagerRecord> managers;

constexpr TimeScale milliseconds = 1000;
// Stands for due at once, not for a reading of the clock: values up to zero count as due without a
// look at it.
constexpr wide now = 0;
constexpr wide never = 0x7FFFFFFFFFF;  // some 278 years

IdleThreadState* threadState() { return &MoviesGetPerThreadStorage()->idle; }
TimeBase wallClock() { return processRecord().wallClock; }

// Guards the manager's tree. Clocks set the top one of another thread when they have work for it.
KMMLMutex* mutexOf(KMIdleManager manager) {
  // Only a top-level manager knows its block. For the others the calling thread's block is taken,
  // so the caller must be on a thread that uses the tree's block.
  return manager->threadState ? manager->threadState->mutex : threadState()->mutex;
}

wide timeIn(TimeScale scale) {
  TimeRecord time{};
  GetTimeBaseTime_priv(wallClock(), scale, &time);
  return time.value;
}

// Holds the lock of a tree while it changes. The clients whose thread is wanted earlier than was said hear of it
// only when the lock is free again: they may wait for another thread that needs it.
class TreeChange {
 public:
  explicit TreeChange(KMMLMutex* mutex) : hold_(mutex) {}
  ~TreeChange() {
    hold_.release();
    if (!state_) return;
    std::atomic<std::int32_t>& uses = MoviesGetPerThreadStorage()->ownUses;  // they may end that
    ++uses;
    state_->taskSooner.call(next_);
    --uses;
  }
  TreeChange(const TreeChange&) = delete;
  TreeChange& operator=(const TreeChange&) = delete;

  // Only notes the time for the destructor. A later note in the same change replaces the earlier
  // one, so the callbacks run at most once.
  void isDueSooner(IdleThreadState* state, const TimeRecord& next) {
    state_ = state;
    next_ = next;
  }

 private:
  MutexHold hold_;
  IdleThreadState* state_ = nullptr;
  TimeRecord next_{};
};

// A sleeping manager hides its children as well. Times are compared in the scale of the earliest
// so far: with an own time of 5000 at scale 1000 and a child at 88200 of scale 44100, the child
// becomes 2000 and wins. On a tie the earlier candidate stays.
TimeRecord earliestTime(const KMIdleManagerRecord& manager) {
  if (manager.sleeps) return {never, milliseconds, wallClock()};
  TimeRecord earliest = manager.ownTime;
  for (KMIdleManager child : manager.children) {
    if (child->isPassedOver) continue;
    TimeRecord time = child->nextTime;
    ConvertTimeScale_priv(&time, earliest.scale);
    if (time.value < earliest.value) earliest = time;
  }
  return earliest;
}

// Climbs from the manager towards the root and stops at the first level whose result is unchanged,
// since nothing above can differ then. The caller holds the lock. Only a top-level time that moves
// forward is reported: from 5000 to 2000 the callbacks get 2000, while from 2000 to 5000 the new
// time is just stored.
void RecomputeAndPropagateNextIdleTime(KMIdleManager manager, TreeChange* change) {
  for (;;) {
    const TimeRecord earliest = earliestTime(*manager);
    if (earliest == manager->nextTime) return;
    TimeRecord old = manager->nextTime;
    ConvertTimeScale_priv(&old, earliest.scale);
    manager->nextTime = earliest;
    if (!manager->parent) {
      if (manager->threadState && old.value > earliest.value)
        change->isDueSooner(manager->threadState, earliest);
      return;
    }
    manager = manager->parent;
  }
}

// With a new wish, of its own or of one below it.
void countAgain(KMIdleManager manager, TreeChange* change) {
  // The recomputation stops below a parent that passes the manager over, so the whole chain is
  // walked here and every mark on it is cleared, each time with a fresh result for the parent.
  for (; manager->parent; manager = manager->parent) {
    if (std::exchange(manager->isPassedOver, false))
      RecomputeAndPropagateNextIdleTime(manager->parent, change);
  }
}

// Also true if both are the same manager. AdoptMePlease relies on this to refuse a cycle, in which
// the climb to the root would not end.
bool standsAbove(KMIdleManager manager, KMIdleManager other) {
  for (; other; other = other->parent) {
    if (other == manager) return true;
  }
  return false;
}

OSErr AdoptMePlease(KMIdleManager parent, KMIdleManager child, TreeChange* change) {
  if (!parent || standsAbove(child, parent)) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    // Comes first because it may throw for want of memory; the child's parent is then still
    // untouched.
    parent->children.push_back(child);
    child->parent = parent;
    child->isPassedOver = false;
    RecomputeAndPropagateNextIdleTime(parent, change);
    return noErr;
  });
}

void YouAreNoLongerMyParent(KMIdleManager parent, KMIdleManager child, TreeChange* change) {
  std::erase(parent->children, child);
  child->parent = nullptr;
  RecomputeAndPropagateNextIdleTime(parent, change);
}

// The debug key is read again only every 5 seconds.
bool idleManagersAreDisabled() {
  constexpr std::uint32_t interval = 300;
  IdleThreadState* state = threadState();
  const std::uint32_t ticks = TickCount();
  // The unsigned difference survives a wrap of the tick count: from 0xFFFFFFF0 to 0x11C it is 16 +
  // 284 = 300, and the key is read again.
  if (!state->modeWasRead || ticks - state->modeCheckTicks >= interval) {
    constexpr DebugKeyLookup table[] = {{"disabled", 1}, {nullptr, 0}};
    bool isDisabled = false;
    KMDebugKeysGetBoolean_priv("IdleManagerMode", &isDisabled, false, table, usualDebugKeyMode);
    state->modeIsDisabled = isDisabled;
    state->modeCheckTicks = ticks;
    // Set last, so that another thread sharing the state does not take the initial value for one
    // that was read.
    state->modeWasRead = true;
  }
  return state->modeIsDisabled;
}

// A coarse scale would cost precision when the clock's reading is added: 2 at scale 1 becomes 2000
// at scale 1000, and the sum keeps the fraction of the second.
void raiseScale(TimeRecord* time) {
  if (time->scale < milliseconds) ConvertTimeScale_priv(time, milliseconds);
}

}  // namespace

bool isIdleManager(KMIdleManager manager) { return managers.has(manager); }

KMIdleManager KMIdleManagerOpen_priv() {
  // A client without a manager still gets served, as KMIdleManagerNeedsAnIdle_priv answers true
  // for null.
  if (idleManagersAreDisabled()) return nullptr;
  auto* manager = new (std::nothrow) KMIdleManagerRecord;
  if (!manager) return nullptr;
  // A new manager is due at once until its client says otherwise.
  manager->nextTime = manager->ownTime = {now, milliseconds, wallClock()};
  if (managers.add(manager)) return manager;
  delete manager;
  return nullptr;
}

OSErr KMIdleManagerClose_priv(KMIdleManager manager) {
  if (!manager) return noErr;
  managers.remove(manager);
  TreeChange change(threadState()->mutex);
  if (manager->parent) YouAreNoLongerMyParent(manager->parent, manager, &change);
  // The children are not closed with it. They stay valid, without a parent.
  for (KMIdleManager child : manager->children) child->parent = nullptr;
  manager->tag = 'pelt';
  delete manager;
  return noErr;
}

OSErr KMIdleManagerSetParent_priv(KMIdleManager manager, KMIdleManager parent) {
  if (!manager) return paramErr;
  TreeChange change(threadState()->mutex);
  const KMIdleManager old = manager->parent;
  if (old) YouAreNoLongerMyParent(old, manager, &change);
  const OSErr error = AdoptMePlease(parent, manager, &change);
  // The old parent is left before the new one is tried, so a refusal, also that of a null parent,
  // leads back to the old one.
  if (error != noErr && old) AdoptMePlease(old, manager, &change);
  return error;
}

OSErr KMIdleManagerSetNextIdleTime_priv(KMIdleManager manager, const TimeRecord* time) {
  if (!manager || !time) return paramErr;
  TreeChange change(mutexOf(manager));
  TimeRecord wish = *time;
  raiseScale(&wish);
  if (wish != manager->ownTime) {
    manager->ownTime = wish;
    RecomputeAndPropagateNextIdleTime(manager, &change);
  }
  // Done even if the wish is the same as before: asking again is enough to end being passed over.
  countAgain(manager, &change);
  return noErr;
}

OSErr KMIdleManagerSetNextIdleTimeDelta_priv(KMIdleManager manager, TimeValue fromNow, TimeScale scale) {
  if (scale < 1) return paramErr;
  if (!manager) return noErr;
  TimeRecord time{fromNow, scale, wallClock()};
  raiseScale(&time);
  time.value = WideAdd(time.value, timeIn(time.scale));
  return KMIdleManagerSetNextIdleTime_priv(manager, &time);
}

OSErr KMIdleManagerSetNextIdleTimeNow_priv(KMIdleManager manager) {
  const TimeRecord time{now, milliseconds, wallClock()};
  return manager ? KMIdleManagerSetNextIdleTime_priv(manager, &time) : noErr;
}

// Silences only the manager's own wish; a child that is due earlier still sets the cached time.
OSErr KMIdleManagerSetNextIdleTimeNever_priv(KMIdleManager manager) {
  const TimeRecord time{never, milliseconds, wallClock()};
  return manager ? KMIdleManagerSetNextIdleTime_priv(manager, &time) : noErr;
}

void letSleep(KMIdleManager manager, bool sleeps) {
  if (!manager || manager->sleeps == sleeps) return;
  TreeChange change(mutexOf(manager));
  manager->sleeps = sleeps;
  RecomputeAndPropagateNextIdleTime(manager, &change);
}

// Leaves the manager's own times alone and only makes the parent ignore them. Without a parent
// there is nothing to do.
void passOver(KMIdleManager manager) {
  if (!manager) return;
  TreeChange change(mutexOf(manager));
  if (!manager->parent || std::exchange(manager->isPassedOver, true)) return;
  RecomputeAndPropagateNextIdleTime(manager->parent, &change);
}

// Unlike earliestTime, this counts direct children that are passed over, and those of a manager
// that sleeps.
TimeRecord nextTimeForProgram(KMIdleManager manager) {
  MutexHold hold(mutexOf(manager));
  TimeRecord earliest = manager->nextTime;
  for (KMIdleManager child : manager->children) {
    TimeRecord time = child->nextTime;
    ConvertTimeScale_priv(&time, earliest.scale);
    if (time.value < earliest.value) earliest = time;
  }
  return earliest;
}

OSErr KMIdleManagerGetNextIdleTime_priv(KMIdleManager manager, TimeRecord* time) {
  if (!manager || !time) return paramErr;
  MutexHold hold(mutexOf(manager));
  *time = manager->nextTime;
  return noErr;
}

// Answers true unless it can show that nothing is due. At scale 1000, a time of 0 gives true and
// the never value gives false, both without the clock; 5000 gives true once the clock has reached
// 5000.
OSErr KMIdleManagerNeedsAnIdle_priv(KMIdleManager manager, bool* needsOne) {
  if (!needsOne) return paramErr;
  *needsOne = true;
  if (!manager || !wallClock()) return noErr;
  TimeRecord next{};
  dropError("both are there", KMIdleManagerGetNextIdleTime_priv(manager, &next));
  // Mostly the answer needs no look at the wall clock, which all threads share.
  const bool isNever = next.scale == milliseconds && next.value >= never;
  *needsOne = next.value <= now || (!isNever && timeIn(next.scale) >= next.value);
  return noErr;
}

KMIdleManager AssureThreadTopLevelIdleManagerExists(IdleThreadState* state) {
  TimeBase clock = nullptr;
  dropError("without a clock nothing is due", KMGetWallClockTimeBase_priv(&clock));
  // Several threads may share the state, and the clock's thread looks without the lock: it finds a whole one, or none.
  MutexHold hold(state->mutex);
  if (state->topLevel) return state->topLevel;
  const KMIdleManager made = KMIdleManagerOpen_priv();
  if (made) {
    // Must precede the next call, which finds the mutex through it. That call locks the mutex
    // already held here, so the mutex has to be recursive.
    made->threadState = state;
    // Otherwise the zero time of a new manager would make the whole thread look due all the time.
    KMIdleManagerSetNextIdleTimeNever_priv(made);
  }
  std::atomic_ref(state->topLevel) = made;
  return made;
}

OSErr AttachIdleManagerToCurrentThread(KMIdleManager manager) {
  if (!manager || manager->parent) return paramErr;
  IdleThreadState* state = threadState();
  KMIdleManager top = AssureThreadTopLevelIdleManagerExists(state);
  TreeChange change(state->mutex);
  // If no top-level manager could be made, the manager stays on its own and the call still
  // succeeds.
  if (top) AdoptMePlease(top, manager, &change);
  return noErr;
}

OSErr DetachIdleManagerFromCurrentThread(KMIdleManager manager) {
  IdleThreadState* state = threadState();
  TreeChange change(state->mutex);
  // Only a direct child of this block's top-level manager can be detached; one deeper in the tree
  // goes along with its parent.
  if (!manager || !manager->parent || manager->parent != state->topLevel) return paramErr;
  YouAreNoLongerMyParent(manager->parent, manager, &change);
  return noErr;
}

void SetUpIdleManagerThreadGlobals(MoviesPerThreadStorage* block) { block->idle.mutex = KMMLCreateMutex(); }

void TearDownIdleManagerThreadGlobals(MoviesPerThreadStorage* block) {
  IdleThreadState& state = block->idle;
  // Closed before the mutex is destroyed, because closing locks the mutex of the calling thread's
  // block, which may be this one.
  KMIdleManagerClose_priv(state.topLevel);
  state.topLevel = nullptr;
  KMMLDestroyMutex(state.mutex);
  state.mutex = nullptr;
  state.taskSooner.uninstallAll();
}
