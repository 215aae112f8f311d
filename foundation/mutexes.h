// Locks inside the library.
#pragma once

#include "kinemo/mutexes.h"

// Holds a lock until the end of the scope. A NULL lock is passed over, as one that could not be made.
class MutexHold {
 public:
  explicit MutexHold(KMMLMutex* mutex) : mutex_(mutex) {
    if (mutex_) KMMLGrabMutex(mutex_);
  }
  ~MutexHold() { release(); }
  MutexHold(const MutexHold&) = delete;
  MutexHold& operator=(const MutexHold&) = delete;

  // Gives the lock back early.
  void release() {
    if (mutex_) KMMLReturnMutex(mutex_);
    mutex_ = nullptr;
  }

 private:
  KMMLMutex* mutex_;
};

// Whether the caller runs inside a deferred task of the host.
bool IAmTheDeferredTaskThread();
