#include <deque>
#include <mutex>
#include <thread>

#include "host/clock.h"
#include "host/errors.h"
#include "host/system.h"

namespace {

thread_local bool isDeferredThread = false;

// Lives as long as the process, because its thread does.
class DeferredTasks {
 public:
  static DeferredTasks& get() {
    static auto* tasks = new DeferredTasks;
    return *tasks;
  }

  void add(const DeferredTask& task) {
    std::lock_guard lock(mutex_);
    tasks_.push_back(task);
    added_.signal();
  }

 private:
  DeferredTasks() { std::thread(&DeferredTasks::run, this).detach(); }

  void run() {
    isDeferredThread = true;
    for (;;) {
      added_.wait();
      const DeferredTask task = takeFirst();
      task.procedure(task.parameter);
    }
  }

  DeferredTask takeFirst() {
    std::lock_guard lock(mutex_);
    const DeferredTask task = tasks_.front();
    tasks_.pop_front();
    return task;
  }

  std::mutex mutex_;
  std::deque<DeferredTask> tasks_;
  Semaphore added_;
};

}  // namespace

OSErr DTInstall(DeferredTask* task) {
  if (!task || task->type != DeferredTask::installed || !task->procedure) return paramErr;
  DeferredTasks::get().add(*task);
  return noErr;
}

bool DTCurrentContextIsDeferredTask() { return isDeferredThread; }
