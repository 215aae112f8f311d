/*
 * Runs decode tasks one after another on a single service thread, which the first installed task
 * starts. Installing puts a task at the end of a queue and signals a semaphore; the thread takes
 * tasks from the head and calls them with the mutex released. When a minute passes without a
 * signal and the queue is empty, the thread ends, and the next task starts another.
 */
#include <new>

#include "host/errors.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/semaphore.h"
#include "kinemo/decode_tasks.h"

namespace {

// Lives as long as the process, because its thread may.
class DecodeThread {
 public:
  static DecodeThread& get() {
    static Lasting<DecodeThread> thread;
    return *thread;
  }

  OSErr add(ICMVideoDecodeTask* task) {
    const Lock lock(mutex_);
    if (!isRunning_ && !start()) return memFullErr;
    // One that waits already would cut the queue.
    Dequeue(task, &queue_);
    Enqueue(task, &queue_);
    hasWork_.signal();
    return noErr;
  }

  OSErr remove(ICMVideoDecodeTask* task) {
    const Lock lock(mutex_);
    return Dequeue(task, &queue_);
  }

 private:
  bool start() REQUIRES(mutex_) {
    isRunning_ = StartServiceThread([](Word thread) { thread.to<DecodeThread*>()->run(); }, this,
                                    [](Word thread) { thread.to<DecodeThread*>()->renew(); }) == noErr;
    return isRunning_;
  }

  void renew() {
    new (&mutex_) Mutex;
    hasWork_.renew();
  }

  ICMVideoDecodeTask* takeFirst() {
    const Lock lock(mutex_);
    auto* task = reinterpret_cast<ICMVideoDecodeTask*>(queue_.head);
    if (task) Dequeue(task, &queue_);
    return task;
  }

  // Ends only while no task can come in between.
  bool endsNow() {
    // Shares the mutex with add(): either the new task is seen here, or add() finds isRunning_
    // false and starts a thread.
    const Lock lock(mutex_);
    if (!queue_.head) isRunning_ = false;
    return !isRunning_;
  }

  void run() {
    constexpr std::int64_t patience = 60000;  // milliseconds
    for (;;) {
      // One wake-up empties the queue, so signals can be left over: after three quick tasks, two
      // more waits may return at once and find nothing.
      if (!hasWork_.wait(patience) && endsNow()) return;
      while (const ICMVideoDecodeTask* task = takeFirst()) task->procedure(task->refCon);
    }
  }

  Mutex mutex_;
  QueueHeader queue_ GUARDED_BY(mutex_){};
  bool isRunning_ GUARDED_BY(mutex_) = false;
  Semaphore hasWork_;
};

}  // namespace

OSErr ICMInstallVideoDecodeTask(ICMVideoDecodeTask* task) {
  return task && task->procedure ? DecodeThread::get().add(task) : paramErr;
}

// A task leaves the queue before its procedure is called, so this neither stops nor awaits one
// that has begun.
OSErr ICMUninstallVideoDecodeTask(ICMVideoDecodeTask* task) { return DecodeThread::get().remove(task); }
