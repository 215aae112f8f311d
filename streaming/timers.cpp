#include <atomic>
#include <new>
#include <utility>

#include "host/events.h"
#include "host/mirel/mirel.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "kinemo/streaming_threads.h"

namespace {

constexpr OSErr cannotBeMade = -5409;
constexpr double never = 3.4028234663852886e38;

double seconds(std::uint32_t milliseconds) { return milliseconds * 0.001; }

}  // namespace

struct KMSTimer {
  const KMSCallbackProc procedure;
  const Word refCon;
  const bool isIdleTimer;
  std::atomic<std::int32_t> references{1};
  std::uint32_t interval = 0;
  bool runs = false;
  EventLoopTimerRef idleTimer = nullptr;
  MRRunLoopTimerRef loopTimer = nullptr;
  std::uint32_t loopInterval = 0;  // at which it repeats
  MRRunLoopRef loop = nullptr;     // of the thread that started it first

  void call() const {
    if (procedure) procedure(0, 0, 0, refCon);
  }

  OSErr install() {
    if (isIdleTimer) {
      const auto fire = [](EventLoopTimerRef, void* timer) { static_cast<KMSTimer*>(timer)->call(); };
      return InstallEventLoopIdleTimer(GetCurrentEventLoop(), seconds(interval), seconds(interval), fire,
                                       this, &idleTimer);
    }
    const auto fire = [](MRRunLoopTimerRef, void* timer) { static_cast<KMSTimer*>(timer)->call(); };
    loopTimer = MRRunLoopTimerCreate(nullptr, MRAbsoluteTimeGetCurrent() + seconds(interval),
                                     seconds(interval), 0, 0, fire, this);
    if (!loopTimer) return cannotBeMade;
    loopInterval = interval;
    if (!loop) loop = MRRetain(MRRunLoopGetCurrent());
    MRRunLoopAddTimer(loop, loopTimer, kMRRunLoopCommonModes);
    return noErr;
  }

  // A timer keeps the interval that it was made with.
  OSErr startAgain(std::uint32_t milliseconds) {
    if (!loopTimer || milliseconds == 0 || milliseconds == loopInterval) {
      fireIn(milliseconds);
      return noErr;
    }
    interval = milliseconds;
    removeLoopTimer();
    return install();
  }

  OSErr fireIn(std::uint32_t milliseconds) {
    interval = milliseconds;
    if (idleTimer) return SetEventLoopTimerNextFireTime(idleTimer, seconds(interval));
    if (loopTimer) MRRunLoopTimerSetNextFireDate(loopTimer, MRAbsoluteTimeGetCurrent() + seconds(interval));
    return noErr;
  }

  void removeLoopTimer() {
    if (!loopTimer) return;
    MRRunLoopTimerInvalidate(loopTimer);
    MRRelease(std::exchange(loopTimer, nullptr));
  }
  void removeIdleTimer() {
    if (idleTimer) RemoveEventLoopTimer(idleTimer);
    idleTimer = nullptr;
  }
};

OSErr KMSTimerCreate(KMSCallbackProc procedure, Word refCon, bool isIdleTimer, KMSTimerRef* timer) {
  if (!timer) return paramErr;
  *timer = new (std::nothrow) KMSTimer{procedure, refCon, isIdleTimer};
  return *timer ? noErr : memFullErr;
}

OSErr KMSTimerStart(KMSTimerRef timer, std::uint32_t milliseconds) {
  if (!timer) return paramErr;
  if (timer->runs) return noErr;
  if (timer->idleTimer || timer->loopTimer) {
    if (const OSErr error = timer->startAgain(milliseconds)) return error;
  } else {
    if (milliseconds != 0) timer->interval = milliseconds;
    if (const OSErr error = timer->install()) return error;
  }
  timer->runs = true;
  return noErr;
}

OSErr KMSTimerSetNextFireTimeFromNow(KMSTimerRef timer, std::uint32_t milliseconds) {
  if (!timer) return paramErr;
  return timer->fireIn(milliseconds);
}

OSErr KMSTimerStop(KMSTimerRef timer) {
  if (!timer) return paramErr;
  timer->removeIdleTimer();
  if (timer->loopTimer) MRRunLoopTimerSetNextFireDate(timer->loopTimer, never);
  timer->runs = false;
  return noErr;
}

void KMSTimerRetain(KMSTimerRef timer) {
  if (timer) ++timer->references;
}
void KMSTimerRelease(KMSTimerRef timer) {
  if (!timer || --timer->references > 0) return;
  timer->removeIdleTimer();
  timer->removeLoopTimer();
  MRRelease(timer->loop);
  delete timer;
}

OSErr KMSTimerGetPropertyInfo(KMSTimerRef, OSType propertyClass, OSType property, OSType* type,
                              std::uint32_t* size, std::uint32_t* flags) {
  if (propertyClass != 'stmr' || property != 'idle') return noSuchProperty;
  if (type) *type = 'bool';
  if (size) *size = sizeof(bool);
  if (flags) *flags = propertyIsReadable;
  return noErr;
}
OSErr KMSTimerGetProperty(KMSTimerRef timer, OSType propertyClass, OSType property, std::uint32_t size,
                          void* value, std::uint32_t* sizeUsed) {
  if (propertyClass != 'stmr' || property != 'idle') return noSuchProperty;
  if (size != sizeof(bool)) return bufferTooSmall;
  *static_cast<bool*>(value) = timer->isIdleTimer;
  if (sizeUsed) *sizeUsed = sizeof(bool);
  return noErr;
}
OSErr KMSTimerSetProperty(KMSTimerRef, OSType, OSType, std::uint32_t, const void*) { return noSuchProperty; }
