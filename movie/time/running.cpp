// Running the callbacks that have fired, and sync tasks, on their thread.
#include <atomic>

#include "foundation/idle_manager.h"
#include "foundation/thread_storage.h"
#include "movie/time/callbacks.h"
#include "movie/time_base.h"

namespace {

constexpr std::uint32_t afterChange = 0x1, inDeferredTask = 0x2;  // passes of callBackTask_priv
constexpr std::int16_t runsSoon = 0x4000;

bool deferredTaskIsInstalled GUARDED_BY(timeBaseLinks) = false;

// Without the lock, for which all threads with movies would wait in each pass.
bool isEmpty(QueueHeader& queue) { return !std::atomic_ref(queue.head).load(); }

template <typename Procedure>
void forEachFired(MoviesPerThreadStorage* thread, Procedure procedure) {
  for (QueueElement* at = thread->firedCallBacks.head; at; at = at->next) {
    procedure(static_cast<CallBackLink*>(at)->record);
  }
}

// Deferred tasks serve the movies that threads share. A thread with its own runs its callbacks itself.
bool runsInPass(const CallBackRecord* record, const MoviesPerThreadStorage* thread, std::uint32_t pass)
    REQUIRES(timeBaseLinks) {
  if (pass == 0) return record->waitsForTasking();
  if (record->waitsForTasking() || isHeld(record->base)) return false;
  const bool isForDeferredTask = record->type & runsSoon && thread->enterNesting == 0;
  return isForDeferredTask == (pass == inDeferredTask);
}

void toolBoxDeferredTask(Word) {
  {
    const Lock lock(timeBaseLinks);
    deferredTaskIsInstalled = false;
  }
  callBackTask_priv(MoviesGetPerThreadStorage(), inDeferredTask);
}

void installDeferredTask() {
  DeferredTask task{};
  task.type = DeferredTask::installed;
  task.procedure = toolBoxDeferredTask;
  DTInstall(&task);
}

// Marks what runs in this pass, so that what fires meanwhile waits for the next one.
void chooseCallBacks(MoviesPerThreadStorage* thread, std::uint32_t pass) {
  bool needsDeferredTask = false;
  {
    const Lock lock(timeBaseLinks);
    forEachFired(thread, [&](CallBackRecord* record) {
      timeBaseLinks.isHeld();
      if (runsInPass(record, thread, pass)) {
        record->flags |= callBackIsChosen;
      } else if (pass == afterChange && runsInPass(record, thread, inDeferredTask)) {
        needsDeferredTask = !deferredTaskIsInstalled;
      }
    });
    deferredTaskIsInstalled |= needsDeferredTask;
  }
  if (needsDeferredTask) installDeferredTask();
}

Kept<CallBackRecord> nextChosen(MoviesPerThreadStorage* thread, std::uint32_t pass) {
  const Lock lock(timeBaseLinks);
  CallBackRecord* first = nullptr;
  forEachFired(thread, [&](CallBackRecord* record) {
    timeBaseLinks.isHeld();
    if (!first && record->has(callBackIsChosen) && runsInPass(record, thread, pass)) first = record;
  });
  return Kept<CallBackRecord>(first);
}

// Takes the callback out of the queue and calls its procedure, unless another thread was faster, or cancelled
// it and perhaps let it fire anew. One that runs at once, and still does, stays there. So whoever was inside looks
// again afterwards, also when there was nothing to do: then this answers true.
bool run(CallBackRecord* record, MoviesPerThreadStorage* thread) {
  const AtWork inBase(record->base->procedures);
  const AtWork running(record->procedureRuns,
                       record->waitsForTasking() ? AtWork::always : AtWork::ifNobodyIsThere);
  KMCallBackUPP procedure = nullptr;
  Word refCon;
  Kept<TimeBaseRecord> base;  // its own thread may dispose of it meanwhile
  {
    const Lock hold(record->mutex);
    const Lock lock(timeBaseLinks);
    const bool isChosen =
        record->flags.fetch_and(static_cast<std::uint16_t>(~callBackIsChosen)) & callBackIsChosen;
    if (!running.isInside()) return false;
    if (!isChosen || !record->has(callBackHasFired)) return !record->waitsForTasking();
    Dequeue(&record->inThread, &thread->firedCallBacks);
    record->flags &= ~(callBackIsArmed | callBackHasFired);
    procedure = record->procedure;
    refCon = record->refCon;
    base = Kept<TimeBaseRecord>(record->base);
  }
  callProcedure(record, procedure, refCon);
  return true;
}

KMSyncTask takeSyncTask(MoviesPerThreadStorage* thread) {
  const Lock lock(timeBaseLinks);
  QueueElement* task = thread->syncTasks.head;
  if (task) Dequeue(task, &thread->syncTasks);
  return reinterpret_cast<KMSyncTask>(task);
}

std::size_t countSyncTasks(MoviesPerThreadStorage* thread) {
  const Lock lock(timeBaseLinks);
  std::size_t count = 0;
  for (QueueElement* at = thread->syncTasks.head; at; at = at->next) ++count;
  return count;
}

// A task that queues itself again waits for the next pass.
void runSyncTasks(MoviesPerThreadStorage* thread) {
  for (std::size_t left = countSyncTasks(thread); left > 0; --left) {
    const KMSyncTask task = takeSyncTask(thread);
    if (!task) return;
    setupNextMoviesTaskTime(thread);
    if (task->procedure) task->procedure(task);
  }
}

bool hasWork(MoviesPerThreadStorage* thread) {
  const Lock lock(timeBaseLinks);
  bool found = thread->syncTasks.head;
  forEachFired(thread, [&](const CallBackRecord* record) { found |= record->waitsForTasking(); });
  return found;
}

bool isQueued(KMSyncTask task, const MoviesPerThreadStorage* thread) {
  QueueElement* at = thread->syncTasks.head;
  while (at && reinterpret_cast<KMSyncTask>(at) != task) at = at->next;
  return at != nullptr;
}

OSErr queueTask(KMSyncTask task, MoviesPerThreadStorage* thread) {
  if (!task || !thread) return paramErr;
  {
    const Lock lock(timeBaseLinks);
    // A second time it would close the queue to a ring.
    if (!isQueued(task, thread)) Enqueue(task, &thread->syncTasks);
  }
  setupNextMoviesTaskTime(thread);
  return noErr;
}

OSErr dequeueTask(KMSyncTask task, MoviesPerThreadStorage* thread) {
  if (!task || !thread) return paramErr;
  {
    const Lock lock(timeBaseLinks);
    if (const OSErr error = Dequeue(task, &thread->syncTasks); error != noErr) return error;
  }
  setupNextMoviesTaskTime(thread);
  return noErr;
}

}  // namespace

void callBackTask_priv(MoviesPerThreadStorage* thread, std::uint32_t pass) {
  if (!thread || (isEmpty(thread->firedCallBacks) && isEmpty(thread->syncTasks))) return;
  const AtWork inside(thread->users);  // a procedure may end the thread's part of the library
  if (pass == 0) runSyncTasks(thread);
  chooseCallBacks(thread, pass);
  bool ranOne = false;
  while (const Kept<CallBackRecord> record = nextChosen(thread, pass)) ranOne |= run(record.get(), thread);
  if (!ranOne) return;
  if (pass == 0) {
    setupNextMoviesTaskTime(thread);
  } else {
    callBackTask_priv(thread, afterChange);  // what has fired again meanwhile
  }
}

void setupNextMoviesTaskTime(MoviesPerThreadStorage* thread) {
  const KMIdleManager top = thread ? std::atomic_ref(thread->idle.topLevel).load() : nullptr;
  if (!top) return;
  if (!hasWork(thread)) {
    KMIdleManagerSetNextIdleTimeNever_priv(top);
    // Another thread may have queued something just before that.
    if (!hasWork(thread)) return;
  }
  KMIdleManagerSetNextIdleTimeNow_priv(top);
}

void KMDoCallBacks_priv() { callBackTask_priv(MoviesGetPerThreadStorage(), 0); }

OSErr QueueSyncTask_priv(KMSyncTask task) { return queueTask(task, MoviesGetPerThreadStorage()); }
OSErr DequeueSyncTask_priv(KMSyncTask task) { return dequeueTask(task, MoviesGetPerThreadStorage()); }
OSErr QueueSyncTaskOnTimeBaseThread_priv(KMSyncTask task, TimeBase base) {
  const Kept<TimeBaseRecord> held = liveTimeBase(base);
  return held ? queueTask(task, OwnerInUse(base)) : OSErr{paramErr};
}
OSErr DequeueSyncTaskFromTimeBaseThread_priv(KMSyncTask task, TimeBase base) {
  const Kept<TimeBaseRecord> held = liveTimeBase(base);
  return held ? dequeueTask(task, OwnerInUse(base)) : OSErr{paramErr};
}
