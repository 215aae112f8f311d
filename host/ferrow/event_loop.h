// The loop that each thread has: its timers, its sources, and the waiting between them. Event loops and run
// loops are two ways to call it.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "host/mutex.h"
#include "host/system/waiting.h"

// Which of its timers and sources a loop serves. Without a token it serves those of the common modes, and all
// timers of event loops are among these.
using LoopMode = const void*;

// The questions of both classes are asked while the loop's lock is held: answer at once, and call no loop.
class LoopItem {
 public:
  explicit LoopItem(int order = 0) : order(order) {}
  virtual ~LoopItem() = default;
  // Whether it is served in this mode.
  virtual bool runsIn(LoopMode mode) const { return !mode; }

  const int order;  // lower ones go first, among timers of the same time and among sources
};

// A timer keeps its place in the loop, also after it has fired for the last time, until it is removed. It
// does not fire again inside its own call.
class LoopTimer : public LoopItem {
 public:
  using LoopItem::LoopItem;
  // Called on the loop's thread. It may remove the timer or set it to another time.
  virtual void fire() = 0;
  // Whether it has to wait though its time has come.
  virtual bool isHeld() const { return false; }

 private:
  friend struct EventLoop;
  std::uint64_t due_ = never;
  std::uint64_t interval_ = 0;
  bool firing_ = false;
};

// Work that another thread, or the loop's own, asks for: it notes what is to do, then wakes the loop.
class LoopSource : public LoopItem {
 public:
  using LoopItem::LoopItem;
  // Called on the loop's thread at every turn. Takes the note, does the work and answers whether there was
  // any.
  virtual bool perform() = 0;
};

// Any thread may call everything except run().
struct EventLoop {
  static std::shared_ptr<EventLoop> main();
  static std::shared_ptr<EventLoop> current();
  // The loop at this address; none when its thread has ended.
  static std::shared_ptr<EventLoop> find(const EventLoop* loop);

  // A timer belongs to one loop. Its first time is a reading of the clock, see timeAfter(); it may lie in the
  // past. Interval 0 or `never`: it fires once. A late timer fires once, not once for each time missed.
  void addTimer(std::shared_ptr<LoopTimer> timer, std::uint64_t first, std::uint64_t interval);
  // False: it is not there.
  bool setTimer(const LoopTimer* timer, std::uint64_t next);
  // False: it is not there. A call that is under way on the loop's thread still ends.
  bool removeTimer(const LoopTimer* timer);

  void addSource(std::shared_ptr<LoopSource> source);
  bool removeSource(const LoopSource* source);

  // Makes the loop take one more turn, now or when it runs next.
  void wake();
  // Ends the innermost run, or the next one when none is under way.
  void stop();

  struct Run {
    LoopMode mode = nullptr;
    std::uint64_t until = never;
    bool endAfterSource = false;             // after the first turn in which a source had work
    std::function<bool()> isDone = nullptr;  // asked at every turn, without a lock
  };
  enum class End { stopped, timedOut, servedSource, done };
  // On the loop's own thread: fires what is due, serves sources and waits, turn by turn. There is always at
  // least one turn. May be called again from inside timers and sources.
  End run(const Run& run);

 private:
  End takeTurns(const Run& run);
  void fireTimers(LoopMode mode);
  bool serveSources(LoopMode mode);
  void waitForWork(const Run& run);
  std::uint64_t nextTime(LoopMode mode) const REQUIRES(mutex_);

  Mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::shared_ptr<LoopTimer>> timers_ GUARDED_BY(mutex_);
  std::vector<std::shared_ptr<LoopSource>> sources_ GUARDED_BY(mutex_);
  bool woken_ GUARDED_BY(mutex_) = false;
  bool stopped_ GUARDED_BY(mutex_) = false;
};
