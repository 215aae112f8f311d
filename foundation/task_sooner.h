// The callbacks that clients install to hear that a thread's next task is due sooner than was said.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <vector>

#include "host/mutex.h"
#include "kinemo/next_task.h"

// They run under no lock: a client may hold one of its own around any call of the library, and take it in the
// callback too.
class TaskSoonerCallbacks {
 public:
  struct Entry {
    KMNextTaskNeededSoonerProc procedure;
    Word refCon;
    TimeScale scale;
    std::uint32_t flags;
    bool isFor(KMNextTaskNeededSoonerProc other, Word itsRefCon) const {
      return procedure == other && refCon == itsRefCon;
    }
  };

  // Takes the place of the one with the same procedure and reference constant. memFullErr.
  [[nodiscard]] OSErr install(const Entry& entry);
  // No other thread runs it any more when this returns, so that what it refers to can go.
  void uninstall(KMNextTaskNeededSoonerProc procedure, Word refCon);
  void uninstallAll();

  // Tells all of them how long it is until then.
  void call(const TimeRecord& next);

 private:
  struct Call;
  bool runsElsewhere(KMNextTaskNeededSoonerProc procedure, Word refCon) const REQUIRES(mutex_);

  Mutex mutex_;
  std::condition_variable callHasEnded_;
  std::vector<Entry> entries_ GUARDED_BY(mutex_);
  Call* calls_ GUARDED_BY(mutex_) = nullptr;
};
