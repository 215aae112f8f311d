/*
 * Calls a client's callback on a thread of its own, timed by a steady count of 60 refreshes per
 * second that is derived from the host clock. The state of a link lies apart from the reference in
 * a Link, which the object and its thread share and one mutex guards. The first start makes the
 * thread; later stops and starts only flip a flag and wake it. Finalizing the object tells the
 * thread to end and waits for that, unless it happens on this very thread.
 */
#include <condition_variable>
#include <memory>
#include <new>
#include <thread>

#include "host/clock.h"
#include "host/errors.h"
#include "host/mirel/runtime.h"
#include "host/mutex.h"
#include "host/system.h"
#include "host/system/waiting.h"
#include "host/vistrel.h"

namespace {

// 60000 / 1000 gives 60 refreshes per second.
constexpr std::int32_t timeScale = 60000, refreshPeriod = 1000;
// The product comes first, as 1000 / 60000 would be 0 in whole numbers. The result is 16666666
// nanoseconds.
constexpr std::uint64_t nanosecondsPerRefresh = 1'000'000'000ull * refreshPeriod / timeScale;

// Refresh 60 has the video time 60000, one second in units of timeScale, and the host time 999999.
// Host times are microseconds, as in VIGetCurrentHostTime.
VITimeStamp stampOf(std::uint64_t refresh) {
  VITimeStamp stamp{};
  stamp.videoTimeScale = timeScale;
  stamp.videoTime = static_cast<std::int64_t>(refresh) * refreshPeriod;
  stamp.hostTime = refresh * nanosecondsPerRefresh / 1000;
  stamp.rateScalar = 1;
  stamp.videoRefreshPeriod = refreshPeriod;
  stamp.flags = videoTimeValid | hostTimeValid | refreshPeriodValid | rateScalarValid;
  return stamp;
}

struct Link {
  Mutex mutex;
  // Serves start, stop, end and the exit of the thread alike, so it is signalled with notify_all
  // and each waiter checks its own condition.
  std::condition_variable changed;
  bool isRunning GUARDED_BY(mutex) = false, isEnded GUARDED_BY(mutex) = false;
  VIDisplayLinkOutputCallback callback GUARDED_BY(mutex) = nullptr;
  void* data GUARDED_BY(mutex) = nullptr;
  PVDirectDisplayID display GUARDED_BY(mutex) = 0;
  // Set by the start and cleared as the last thing the thread does with the link; end waits for
  // that.
  bool hasThread GUARDED_BY(mutex) = false;
  std::thread::id thread GUARDED_BY(mutex);  // once it runs

  void run(VIDisplayLinkRef reference);
  // Waits for a refresh during which the link ran all the time.
  bool waitFor(std::uint64_t refresh);
};

}  // namespace

struct VIDisplayLink : MRObject {
  std::shared_ptr<Link> link;
};

namespace {

bool Link::waitFor(std::uint64_t refresh) {
  // Declared before the lock, so it is destroyed after the mutex has been released.
  ClockWait place(mutex, changed);
  Lock lock(mutex);
  return !place.until(lock.toWait(), refresh * nanosecondsPerRefresh, [&] {
    // The thread-safety analysis looks at a lambda on its own, so it must be told that the mutex
    // is held.
    mutex.isHeld();
    return isEnded || !isRunning;
  });
}

void Link::run(VIDisplayLinkRef reference) {
  for (;;) {
    {
      Lock lock(mutex);
      while (!isEnded && !isRunning) changed.wait(lock.toWait());
      if (isEnded) return;
    }
    // The next whole refresh after now: at 20000000 ns this is 1 + 1 = 2, due at 33333332 ns.
    // Because it is taken from the clock each time, a slow callback skips refreshes instead of
    // piling them up.
    const std::uint64_t next = HostNanoseconds() / nanosecondsPerRefresh + 1;
    if (!waitFor(next)) continue;
    Lock lock(mutex);
    // Callback and data are copied as a pair under the lock and used without it. The callback can
    // therefore stop the link or replace itself without a deadlock.
    const auto call = callback;
    void* const its = data;
    lock.unlock();
    if (!call) continue;
    const VITimeStamp now = stampOf(next), output = stampOf(next + 1);
    std::uint64_t flags = 0;
    call(reference, &now, &output, 0, &flags, its);
  }
}

// When the callback drops the last reference, this runs on the link's own thread, and waiting for
// its exit would never end. That thread finds isEnded set once the callback returns. A link that
// never started has no thread to wait for.
void end(Link& link) {
  Lock lock(link.mutex);
  link.isEnded = true;
  link.changed.notify_all();
  if (link.thread == std::this_thread::get_id()) return;
  while (link.hasThread) link.changed.wait(lock.toWait());
}

// What its thread holds: the state, not the reference, whose last release ends the thread.
struct LinkThread {
  std::shared_ptr<Link> link;
  VIDisplayLinkRef reference;

  static void run(Word parameter) {
    // Takes over the record from the start, and with it a share in the state that lasts until this
    // function returns.
    const std::unique_ptr<LinkThread> own(parameter.to<LinkThread*>());
    Link& link = *own->link;
    {
      const Lock lock(link.mutex);
      // Must be known before the first callback, since end compares with it.
      link.thread = std::this_thread::get_id();
    }
    link.run(own->reference);
    // Declared after own, so the mutex is unlocked before own gives up what may be the last share
    // in it.
    const Lock lock(link.mutex);
    link.hasThread = false;
    link.changed.notify_all();
  }
  // Builds both anew in place without destroying the old ones, so whoever held or awaited them is
  // forgotten. The flags and the callback stay.
  static void renew(Word parameter) {
    Link& link = *parameter.to<LinkThread*>()->link;
    new (&link.mutex) Mutex;
    new (&link.changed) std::condition_variable;
  }
};

constexpr MRRuntimeClass linkClass{.name = "VIDisplayLink",
                                   .init =
                                       [](void* object) {
                                         // The instance comes without constructed C++ members, so
                                         // the pointer is built here and destroyed by hand in
                                         // finalize.
                                         new (&static_cast<VIDisplayLink*>(object)->link)
                                             std::shared_ptr<Link>(std::make_shared<Link>());
                                       },
                                   .finalize =
                                       [](void* object) {
                                         auto& link = static_cast<VIDisplayLink*>(object)->link;
                                         // Comes before the pointer is destroyed, so that normally
                                         // the thread is done with the link by then.
                                         end(*link);
                                         link.~shared_ptr();
                                       }};

}  // namespace

std::uint64_t VIGetCurrentHostTime() { return HostNanoseconds() / 1000; }
double VIGetHostClockFrequency() { return 1e6; }

OSErr VIDisplayLinkCreateWithPVDisplay(PVDirectDisplayID display, VIDisplayLinkRef* link) {
  GDHandle device;
  if (!link || DMGetGDeviceByDisplayID(display, &device, true) != noErr) return paramErr;
  static const MRTypeID type = MRRuntimeRegisterClass(&linkClass);
  *link = createInstance<VIDisplayLink>(nullptr, type);
  if (!*link) return memFullErr;
  const Lock lock((**link).link->mutex);
  (**link).link->display = display;
  return noErr;
}

OSErr VIDisplayLinkSetCurrentPVDisplay(VIDisplayLinkRef link, PVDirectDisplayID display) {
  GDHandle device;
  if (!link || DMGetGDeviceByDisplayID(display, &device, true) != noErr) return paramErr;
  const Lock lock(link->link->mutex);
  link->link->display = display;
  return noErr;
}

// Takes effect at the next refresh. With a NULL callback the link goes on running but calls
// nothing.
OSErr VIDisplayLinkSetOutputCallback(VIDisplayLinkRef link, VIDisplayLinkOutputCallback callback,
                                     void* data) {
  if (!link) return paramErr;
  const Lock lock(link->link->mutex);
  link->link->callback = callback;
  link->link->data = data;
  return noErr;
}

bool VIDisplayLinkIsRunning(VIDisplayLinkRef link) {
  if (!link) return false;
  const Lock lock(link->link->mutex);
  return link->link->isRunning;
}

OSErr VIDisplayLinkStart(VIDisplayLinkRef reference) {
  if (!reference) return paramErr;
  const std::shared_ptr<Link> link = reference->link;
  const Lock lock(link->mutex);
  if (link->isRunning) return linkRunningErr;
  if (!link->hasThread) {
    auto* const thread = new (std::nothrow) LinkThread{link, reference};
    // The thread never took the record over when this fails, so it is deleted here.
    if (!thread || StartServiceThread(&LinkThread::run, thread, &LinkThread::renew) != noErr) {
      delete thread;
      return memFullErr;
    }
    // The lock has been held since before the thread began, so the thread cannot clear this before
    // it is set.
    link->hasThread = true;
  }
  link->isRunning = true;
  link->changed.notify_all();
  return noErr;
}

// The thread stays and sleeps until the next start. A callback that is already under way may still
// be running when this returns.
OSErr VIDisplayLinkStop(VIDisplayLinkRef link) {
  if (!link) return paramErr;
  const Lock lock(link->link->mutex);
  if (!link->link->isRunning) return linkStoppedErr;
  link->link->isRunning = false;
  link->link->changed.notify_all();
  return noErr;
}

void VIDisplayLinkRelease(VIDisplayLinkRef link) { MRRelease(link); }
