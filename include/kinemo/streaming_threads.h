// A thread for the network that all streaming components share, and timers.
#pragma once

#include "host/types.h"

// Gets 0, 0, 0 and the reference constant.
using KMSCallbackProc = std::int32_t (*)(Word, Word, Word, Word refCon);

struct KMSNetworkThreadCallback {
  KMSCallbackProc procedure;
  Word refCon;
  std::uint32_t flags;  // the component's own
  std::uint32_t id;     // filled in when the callback is added
};

using KMSNetworkThreadRef = struct OpaqueKMSNetworkThread*;
using KMSTimerRef = struct KMSTimer*;

// What a callback of the network thread answers so as not to be called again.
inline constexpr std::int32_t kmsRemoveCallback = -2222;

extern "C" {

// --- The thread, which starts when it is first needed and runs as long as the process. All calls answer
// paramErr for another reference.

OSErr KMSNetworkThreadCreate(std::uint32_t flags, KMSNetworkThreadRef* thread);
OSErr KMSNetworkThreadRetain(KMSNetworkThreadRef thread);
OSErr KMSNetworkThreadRelease(KMSNetworkThreadRef thread);

// Lets the thread call all its callbacks, this one too. It does so again whenever one is added.
OSErr KMSNetworkThreadAddCallback(KMSNetworkThreadRef thread, KMSNetworkThreadCallback* callback);
// After this the callback is not called any more, unless the caller is on that thread itself.
OSErr KMSNetworkThreadCancelCallback(KMSNetworkThreadRef thread, const KMSNetworkThreadCallback* callback);

// 'netw'/'runl' is the thread's run loop (MRRunLoopRef), which the caller releases. There are no others.
OSErr KMSNetworkThreadGetProperty(KMSNetworkThreadRef thread, OSType propertyClass, OSType property,
                                  std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr KMSNetworkThreadSetProperty(KMSNetworkThreadRef thread, OSType propertyClass, OSType property,
                                  std::uint32_t size, const void* value);

// --- Timers, which call back again and again on the thread that started them first. An idle timer only runs
// while the thread waits for events.

OSErr KMSTimerCreate(KMSCallbackProc procedure, Word refCon, bool isIdleTimer, KMSTimerRef* timer);
// 0 keeps the interval. Starting a timer that runs changes nothing.
OSErr KMSTimerStart(KMSTimerRef timer, std::uint32_t milliseconds);
OSErr KMSTimerSetNextFireTimeFromNow(KMSTimerRef timer, std::uint32_t milliseconds);
OSErr KMSTimerStop(KMSTimerRef timer);
void KMSTimerRetain(KMSTimerRef timer);
void KMSTimerRelease(KMSTimerRef timer);
// 'stmr'/'idle' bool, the kind of timer. It cannot be set.
OSErr KMSTimerGetPropertyInfo(KMSTimerRef timer, OSType propertyClass, OSType property, OSType* type,
                              std::uint32_t* size, std::uint32_t* flags);
OSErr KMSTimerGetProperty(KMSTimerRef timer, OSType propertyClass, OSType property, std::uint32_t size,
                          void* value, std::uint32_t* sizeUsed);
OSErr KMSTimerSetProperty(KMSTimerRef timer, OSType propertyClass, OSType property, std::uint32_t size,
                          const void* value);

}  // extern "C"
