/*
 * Runs installed tasks one after another, in their order, on a service thread that the first of
 * them starts. add() queues a copy and signals the semaphore; run() waits for it, takes the first
 * task and calls its procedure. A procedure that takes long holds up those behind it.
 */
#include <deque>
#include <new>

#include "host/errors.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/semaphore.h"
#include "host/system.h"

namespace {

thread_local bool isDeferredThread = false;

// Lives as long as the process, because its thread does.
class DeferredTasks {
 public:
  static DeferredTasks& get() {
    static Lasting<DeferredTasks> tasks;
    return *tasks;
  }

  OSErr add(const DeferredTask& task) {
    const Lock lock(mutex_);
    if (!isRunning_) {
      const OSErr error = StartServiceThread([](Word tasks) { tasks.to<DeferredTasks*>()->run(); }, this,
                                             [](Word tasks) { tasks.to<DeferredTasks*>()->renew(); });
      if (error != noErr) return error;
      isRunning_ = true;
    }
    tasks_.push_back(task);
    // Signalled once for each queued task and only after it is in the queue, so takeFirst() always
    // finds one.
    added_.signal();
    return noErr;
  }

 private:
  void renew() {
    new (&mutex_) Mutex;
    added_.renew();
  }

  void run() {
    isDeferredThread = true;
    for (;;) {
      added_.wait();
      const DeferredTask task = takeFirst();
      // Called without the lock, so that a procedure can install further tasks.
      task.procedure(task.parameter);
    }
  }

  DeferredTask takeFirst() {
    const Lock lock(mutex_);
    const DeferredTask task = tasks_.front();
    tasks_.pop_front();
    return task;
  }

  Mutex mutex_;
  std::deque<DeferredTask> tasks_ GUARDED_BY(mutex_);
  Semaphore added_;
  bool isRunning_ GUARDED_BY(mutex_) = false;
};

}  // namespace

OSErr DTInstall(DeferredTask* task) {
  if (!task || task->type != DeferredTask::installed || !task->procedure) return paramErr;
  return withoutExceptions([&] { return DeferredTasks::get().add(*task); });
}

bool DTCurrentContextIsDeferredTask() { return isDeferredThread; }
