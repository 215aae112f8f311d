// Run loops: one for each thread, which waits and calls what is due.
#pragma once

#include "host/mirel/object.h"
#include "host/mirel/string.h"

// A thread's run loop is its event loop too (host/events.h): the timers of both are called by either.
using MRRunLoopRef = struct MRRunLoop*;
using MRRunLoopSourceRef = struct MRRunLoopSource*;
using MRRunLoopTimerRef = struct MRRunLoopTimer*;

// A mode is a string that says which sources and timers may be called while the loop runs. This one stands
// for every mode that no source or timer of the loop was added to by its own name.
extern "C" const MRStringRef kMRRunLoopCommonModes;

// What a source calls after it was signalled.
struct MRRunLoopSourceContext {
  void* info;
  void (*perform)(void* info);
};

using MRRunLoopTimerProc = void (*)(MRRunLoopTimerRef timer, void* info);

// Why a run ended.
enum MRRunLoopResult : std::int32_t {
  kMRRunLoopStopped = 2,
  kMRRunLoopTimedOut = 3,
  kMRRunLoopHandledSource = 4,
};

extern "C" {

MRTypeID MRRunLoopGetTypeID();
MRTypeID MRRunLoopSourceGetTypeID();
MRTypeID MRRunLoopTimerGetTypeID();

// The calling thread's run loop, and the main thread's. A loop lives as long as its thread; retain it to
// keep it for longer.
MRRunLoopRef MRRunLoopGetCurrent();
MRRunLoopRef MRRunLoopGetMain();

// Runs the calling thread's loop in the common modes until it is stopped.
void MRRunLoopRun();

// Runs it in one mode for at most that many seconds. With 0 it calls what is due and comes back.
std::int32_t MRRunLoopRunFor(MRStringRef mode, double seconds, bool endAfterOneSource);

// Ends the loop's innermost run, or its next one when it is not running. Any thread may call this.
void MRRunLoopStop(MRRunLoopRef loop);

// Makes a waiting loop look again at what is due. Any thread may call this.
void MRRunLoopWakeUp(MRRunLoopRef loop);

// A source calls its procedure on the loop that it was added to, once after each signal: signals that come
// before the procedure begins count as one, and one that comes while it runs leads to one more call. Of
// several that are due the lowest order goes first. Signal from any thread, then wake the loop.
MRRunLoopSourceRef MRRunLoopSourceCreate(MRAllocatorRef allocator, MRIndex order,
                                         const MRRunLoopSourceContext* context);
void MRRunLoopSourceSignal(MRRunLoopSourceRef source);
void MRRunLoopAddSource(MRRunLoopRef loop, MRRunLoopSourceRef source, MRStringRef mode);
void MRRunLoopRemoveSource(MRRunLoopRef loop, MRRunLoopSourceRef source, MRStringRef mode);

// A timer calls its procedure at the first date (seconds as in MRAbsoluteTimeGetCurrent) and then at every
// interval, or once with an interval of 0. A late timer is called once, not once for each time that it
// missed. The flags are 0. The procedure may remove, re-arm and invalidate its own timer.
MRRunLoopTimerRef MRRunLoopTimerCreate(MRAllocatorRef allocator, double firstDate, double interval,
                                       std::uint32_t flags, MRIndex order, MRRunLoopTimerProc procedure,
                                       void* info);
void MRRunLoopAddTimer(MRRunLoopRef loop, MRRunLoopTimerRef timer, MRStringRef mode);
void MRRunLoopRemoveTimer(MRRunLoopRef loop, MRRunLoopTimerRef timer, MRStringRef mode);

// A date in the far future (3.4e38) parks the timer until it gets another one.
void MRRunLoopTimerSetNextFireDate(MRRunLoopTimerRef timer, double date);

// Takes the timer out of its loop for good.
void MRRunLoopTimerInvalidate(MRRunLoopTimerRef timer);
}
