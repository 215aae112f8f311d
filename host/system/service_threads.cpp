/*
 * Runs background threads and brings them back after a fork, which leaves the child with only the
 * thread that called it. For this, each thread has an entry in a list with its function and
 * parameter. The entry goes when the function returns or when the thread cannot be started. The
 * fork handlers hold threadsLock across the fork, so that the child finds the list whole.
 */
#include <pthread.h>

#include <csignal>
#include <new>
#include <utility>

#include "host/errors.h"
#include "host/mutex.h"
#include "host/service_role.h"
#include "host/system.h"
#include "host/system/waiting.h"

namespace {

// In a child, run begins again from the start with the same parameter; renew, which may be null,
// is called before that.
struct ServiceThread {
  void (*run)(Word);
  Word parameter;
  void (*renew)(Word);
  ServiceThread* next = nullptr;
};

// Both are there as long as the process, because the threads are.
Mutex threadsLock;
constinit ServiceThread* threads GUARDED_BY(threadsLock) = nullptr;
// The calling thread's entry. If a service thread forks, it lives on in the child and must not be
// started twice.
constinit thread_local const ServiceThread* own = nullptr;
constinit thread_local bool hasServiceRole = false;

void forget(ServiceThread* thread) {
  {
    const Lock lock(threadsLock);
    // Walks the links and not the entries, so the first needs no special case. The entry must be
    // in the list: the loop does not check for its end.
    ServiceThread** place = &threads;
    while (*place != thread) place = &(*place)->next;
    *place = thread->next;
  }
  delete thread;
}

void* runThread(void* argument) {
  auto* thread = static_cast<ServiceThread*>(argument);
  own = thread;
  const ServiceThreadRole role;
  thread->run(thread->parameter);
  own = nullptr;
  forget(thread);
  return nullptr;
}

// Signals of faults are not blocked: they concern the thread that made them, whose program may report them.
sigset_t signalsForOthers() {
  sigset_t signals;
  sigfillset(&signals);
  for (const int fault : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT, SIGSYS}) {
    sigdelset(&signals, fault);
  }
  return signals;
}

bool start(ServiceThread* thread) {
  const sigset_t blocked = signalsForOthers();
  sigset_t before;
  // A new thread inherits its maker's mask, so the signals are blocked before it exists and the
  // caller's mask is restored after.
  pthread_sigmask(SIG_BLOCK, &blocked, &before);
  pthread_t started;
  const bool isStarted = pthread_create(&started, nullptr, runThread, thread) == 0;
  if (isStarted) pthread_detach(started);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return isStarted;
}

// All locks are renewed before the first thread runs, since it may need those of another.
void startAgainInChild() WITHOUT_THREAD_RULES {
  ClockWait::forgetAll();
  for (const ServiceThread* thread = threads; thread; thread = thread->next) {
    if (thread != own && thread->renew) thread->renew(thread->parameter);
  }
  for (ServiceThread* thread = threads; thread; thread = thread->next) {
    if (thread != own) start(thread);
  }
  // Locked before the fork. Until now a new thread that finished early had to wait in forget(), so
  // no entry vanished under the loop.
  threadsLock.unlock();
}

bool watchForks() {
  return pthread_atfork([]() WITHOUT_THREAD_RULES { threadsLock.lock(); },
                        []() WITHOUT_THREAD_RULES { threadsLock.unlock(); }, startAgainInChild) == 0;
}

}  // namespace

OSErr StartServiceThread(void (*run)(Word), Word parameter, void (*renew)(Word)) {
  static const bool isWatching = watchForks();
  auto* thread = new (std::nothrow) ServiceThread{run, parameter, renew};
  if (!isWatching || !thread) {
    delete thread;
    return memFullErr;
  }
  {
    // Entered before the start, because the thread may finish at once and look for its entry.
    const Lock lock(threadsLock);
    thread->next = threads;
    threads = thread;
  }
  if (start(thread)) return noErr;
  forget(thread);
  return memFullErr;
}

bool IsServiceThread() { return hasServiceRole; }
// The earlier value is kept, so roles can be nested.
ServiceThreadRole::ServiceThreadRole() : before_(std::exchange(hasServiceRole, true)) {}
ServiceThreadRole::~ServiceThreadRole() { hasServiceRole = before_; }
