/*
 * Gives each thread's event loop an object that callers can hold, and forwards running, stopping
 * and waking to it. The object refers to the event loop weakly, so the calls that take a run loop
 * go through eventLoopOf() and do nothing once the event loop is gone. Modes are known to callers
 * by name and to the event loop by a token, which findMode() and makeMode() translate.
 */
#include "host/mirel/run_loop.h"

#include "host/errors.h"
#include "host/ferrow/event_loop.h"
#include "host/mirel/fields.h"
#include "host/mirel/owned.h"
#include "host/mirel/run_loops/run_loop_items.h"
#include "host/mutex.h"
#include "host/system.h"
#include "host/thread_owned.h"

const MRStringRef kMRRunLoopCommonModes = MRLiteral("kMRRunLoopCommonModes");

// The modes that have been named, each a token for the event loop; the common ones have none.
struct MRRunLoop : MRObject {
  struct Fields {
    std::weak_ptr<EventLoop> loop;
    Mutex mutex;
    // The address of each element is the mode's token. The extra pointer keeps that address fixed
    // when the vector grows.
    std::vector<std::unique_ptr<Owned<MRStringRef>>> modes GUARDED_BY(mutex);
  } fields;
};

namespace {

// With no equal or hash procedure, run loops are compared and hashed by address.
constexpr MRRuntimeClass runLoopClass = {
    .name = "MRRunLoop", .init = beginFields<MRRunLoop>, .finalize = endFields<MRRunLoop>};

MRRunLoopRef createRunLoop(const std::shared_ptr<EventLoop>& loop) {
  auto* runLoop = createInstance<MRRunLoop>(nullptr, MRRunLoopGetTypeID());
  // Throwing instead of returning null keeps the callers from storing a failed result; a later
  // call tries again.
  if (!runLoop) throw std::bad_alloc();
  runLoop->fields.loop = loop;
  return runLoop;
}

}  // namespace

std::shared_ptr<EventLoop> eventLoopOf(MRRunLoopRef runLoop) {
  return runLoop ? runLoop->fields.loop.lock() : nullptr;
}

std::optional<LoopMode> findMode(MRRunLoopRef runLoop, MRStringRef name) {
  // Three answers are possible: a null token for the common modes, also meant by a missing name,
  // the token of a known mode, or no value for a name not seen before. Only the first works
  // without a run loop.
  if (!name || MREqual(name, kMRRunLoopCommonModes)) return nullptr;
  const Lock lock(runLoop->fields.mutex);
  for (const auto& mode : runLoop->fields.modes) {
    if (MREqual(*mode, name)) return mode.get();
  }
  return std::nullopt;
}

LoopMode makeMode(MRRunLoopRef runLoop, MRStringRef name) {
  if (const auto mode = findMode(runLoop, name)) return *mode;
  const Lock lock(runLoop->fields.mutex);
  auto& modes = runLoop->fields.modes;
  // A copy, so that a mutable string changed later by the caller does not rename the mode.
  auto mode = std::make_unique<Owned<MRStringRef>>(MRStringCreateCopy(nullptr, name));
  if (!*mode) throw std::bad_alloc();
  modes.push_back(std::move(mode));
  return modes.back().get();
}

MRTypeID MRRunLoopGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&runLoopClass);
  return type;
}

MRRunLoopRef MRRunLoopGetMain() {
  return withoutExceptions([&] {
    // Made on the first call and never released, so the pointer stays good for the life of the
    // process.
    static const MRRunLoopRef loop = createRunLoop(EventLoop::main());
    return loop;
  });
}

MRRunLoopRef MRRunLoopGetCurrent() {
  return withoutExceptions([&]() -> MRRunLoopRef {
    // The main thread must get the very object that MRRunLoopGetMain() returns, not a second one
    // for the same event loop.
    if (IsMainThread()) return MRRunLoopGetMain();
    static constinit thread_local ThreadOwned<Owned<MRRunLoopRef>> loop;
    return loop.get([] { return createRunLoop(EventLoop::current()); });
  });
}

void MRRunLoopRun() {
  withoutExceptions([&] { EventLoop::current()->run({}); });
}

std::int32_t MRRunLoopRunFor(MRStringRef mode, double seconds, bool endAfterOneSource) {
  // A failure is reported as a timeout, the same answer as for a run that ended without a stop or
  // a served source.
  return withoutExceptionsOr<std::int32_t>(kMRRunLoopTimedOut, [&]() -> std::int32_t {
    const MRRunLoopRef loop = MRRunLoopGetCurrent();
    if (!loop) return kMRRunLoopTimedOut;
    const EventLoop::End end = EventLoop::current()->run({.mode = findMode(loop, mode).value_or(nullptr),
                                                          .until = timeAfter(seconds),
                                                          .endAfterSource = endAfterOneSource});
    switch (end) {
      case EventLoop::End::stopped:
        return kMRRunLoopStopped;
      case EventLoop::End::servedSource:
        return kMRRunLoopHandledSource;
      default:
        return kMRRunLoopTimedOut;
    }
  });
}

void MRRunLoopStop(MRRunLoopRef loop) {
  if (const auto eventLoop = eventLoopOf(loop)) eventLoop->stop();
}

void MRRunLoopWakeUp(MRRunLoopRef loop) {
  if (const auto eventLoop = eventLoopOf(loop)) eventLoop->wake();
}
