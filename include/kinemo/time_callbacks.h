// Being called when something happens on a time base, and small tasks for a thread's next MoviesTask.
//
// A callback belongs to a time base, and is disposed of with it. It is armed for one call; a procedure that
// wants another arms it again. Unless its type says otherwise the procedure runs on the thread that owns the
// time base, in its next MoviesTask or while it waits in the program's event loop.
#pragma once

#include "host/system.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"

// The type of a callback: what it waits for, and where it runs, for example callBackAtTime | callBackAtOnce.
// The parameters of CallMeWhen are 0 where none are named. All events but the last are the clock's business;
// this is what the library's own clock knows.
enum CallBackType : std::int16_t {
  callBackAtTime = 1,        // a time is reached: CallBackDirection, the time, its scale
  callBackAtRateChange = 2,  // the rate changes
  callBackAtTimeJump = 3,    // the time is set, or goes round in a loop
  callBackAtExtremes = 4,    // the start or stop time is reached: CallBackExtremes
  callBackAtDisposal = 5,    // the time base goes; only together with one of the last two below

  callBackStaysOnThread = 0x2000,  // the time base cannot change its thread while this callback exists
  callBackAtOnce = -0x8000,        // runs on whatever thread notices the event, once the time base is at rest
  callBackAtOnceOrSoon = -0x4000,  // the same, but in a deferred task when it could not run at once
};
// What runs at once is mostly called on the clock's own thread. There it may set a film's time and rate, change its
// time base and dispose of movies, tracks and media. All else belongs to the film's thread: it opens and makes no
// films, and leaves controllers and windows alone.

enum CallBackDirection : std::int32_t { callBackForward = 1, callBackBackward = 2 };  // or both together
enum CallBackExtremes : std::int32_t { callBackAtStart = 1, callBackAtStop = 2 };     // or both together

// What a callback begins with, and also the clock's own record for it (the answer to ClockNewCallBack). The
// clock fills in the first word; the library writes the last two.
struct KMCallBackHeader {
  std::uintptr_t notifyFlags;  // what the clock wants to hear of, while the callback is listed
  Word reserved;
  KMCallBack callBack;
  KMCallBack clockCallBack;
};
enum : std::uintptr_t {
  notifyOfRateChanges = 0x1,
  notifyOfTimeChanges = 0x2,
  notifyOfStartStopChanges = 0x4
};

// A task stays the caller's; it must live until it has run or was taken out.
struct KMSyncTaskRecord {
  QueueElement* next;
  KMSyncTaskUPP procedure;
};

extern "C" {

// NULL when the time base has no thread or no clock, when memory is short, and on another thread than the
// time base's for a callback that stays there.
KMCallBack NewCallBack(TimeBase base, std::int16_t type);
// Also inside its own procedure. On another thread this call and CancelCallBack wait while that runs: hold no
// lock that it needs. NULL does nothing.
void DisposeCallBack(KMCallBack callBack);

// Arms the callback. paramErr when it is armed already, or has no procedure; else what its clock says.
OSErr CallMeWhen(KMCallBack callBack, KMCallBackUPP procedure, Word refCon, Word param1, Word param2,
                 Word param3);
// Its procedure is not called any more, even if the event has happened.
void CancelCallBack(KMCallBack callBack);

std::int32_t GetCallBackType(KMCallBack callBack);
TimeBase GetCallBackTimeBase(KMCallBack callBack);

// Runs the calling thread's tasks and the callbacks whose events have happened.
void KMDoCallBacks();

// --- Tasks, for the calling thread or for the one that owns a time base. paramErr without a task or a
// thread, queueErr when the task to be taken out is not there.

OSErr QueueSyncTask(KMSyncTask task);
OSErr DequeueSyncTask(KMSyncTask task);
OSErr QueueSyncTaskOnTimeBaseThread(KMSyncTask task, TimeBase base);
OSErr DequeueSyncTaskFromTimeBaseThread(KMSyncTask task, TimeBase base);

// --- For clocks. Each call takes the callback or the clock's record for it.

// The event has happened. May be called on any thread, but not while the clock holds a lock that it needs for
// its own calls; and a callback must not be disposed of meanwhile, so ClockDisposeCallBack waits for the end.
void ExecuteCallBack(KMCallBack callBack);

// A listed callback is told of the changes of its time base that its notifyFlags name. Both answer 0.
OSErr AddCallBackToTimeBase(KMCallBack callBack);
OSErr RemoveCallBackFromTimeBase(KMCallBack callBack);

// The clock's records of the listed callbacks, in the order in which they were made; NULL at the end.
KMCallBack GetFirstCallBack(TimeBase base);
KMCallBack GetNextCallBack(KMCallBack callBack);

}  // extern "C"
