// What run loops, their sources and their timers share.
#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "host/ferrow/event_loop.h"
#include "host/mirel/run_loop.h"
#include "host/mutex.h"

// None when the loop's thread has ended.
std::shared_ptr<EventLoop> eventLoopOf(MRRunLoopRef runLoop);

// The loop's token for a mode: NULL for the common modes, nothing for a name that it does not know.
std::optional<LoopMode> findMode(MRRunLoopRef runLoop, MRStringRef name);

// The same; a new name becomes a mode of its own.
LoopMode makeMode(MRRunLoopRef runLoop, MRStringRef name);

// What a loop holds for a source or a timer of Mirel's: Base is LoopSource or LoopTimer.
template <typename Base>
class LoopEntry : public Base {
 public:
  using Base::Base;
  bool runsIn(LoopMode mode) const override {
    const Lock lock(mutex_);
    return std::find(modes_.begin(), modes_.end(), mode) != modes_.end();
  }
  void addMode(LoopMode mode) {
    if (runsIn(mode)) return;
    const Lock lock(mutex_);
    modes_.push_back(mode);
  }
  // Answers whether none is left.
  bool removeMode(LoopMode mode) {
    const Lock lock(mutex_);
    std::erase(modes_, mode);
    return modes_.empty();
  }

 private:
  mutable Mutex mutex_;
  std::vector<LoopMode> modes_ GUARDED_BY(mutex_);
};

// Where a source or timer is: in one loop at most.
template <typename Entry>
struct LoopPlace {
  Mutex mutex;
  std::weak_ptr<EventLoop> loop GUARDED_BY(mutex);
  std::weak_ptr<Entry> entry GUARDED_BY(mutex);

  // The entry in this loop, or none. Declare its variable before the lock, because it may be the last hold on
  // the object that the mutex is a part of.
  std::shared_ptr<Entry> entryIn(const std::shared_ptr<EventLoop>& other) const REQUIRES(mutex) {
    return other && other == loop.lock() ? entry.lock() : nullptr;
  }
};
