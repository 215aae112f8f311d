/*
 * Hands the public calls for callbacks and sync tasks to their implementations. Those that
 * programs make go through enter; the last three, meant for clocks, call the implementation
 * directly and must stay that way. Nothing is kept here.
 */
#include "kinemo/time_callbacks.h"

#include "entry/enter.h"
#include "movie/time_callbacks.h"

KMCallBack NewCallBack(TimeBase base, std::int16_t type) { return enter(NewCallBack_priv, base, type); }
void DisposeCallBack(KMCallBack callBack) { enter(DisposeCallBack_priv, callBack); }
// refCon and the three parameters go on as plain Words, so whatever they point to stays the
// caller's concern.
OSErr CallMeWhen(KMCallBack callBack, KMCallBackUPP procedure, Word refCon, Word param1, Word param2,
                 Word param3) {
  return enter(CallMeWhen_priv, callBack, procedure, refCon, param1, param2, param3);
}
void CancelCallBack(KMCallBack callBack) { enter(CancelCallBack_priv, callBack); }
std::int32_t GetCallBackType(KMCallBack callBack) { return enter(GetCallBackType_priv, callBack); }
TimeBase GetCallBackTimeBase(KMCallBack callBack) { return enter(GetCallBackTimeBase_priv, callBack); }
void KMDoCallBacks() { enter(KMDoCallBacks_priv); }
OSErr QueueSyncTask(KMSyncTask task) { return enter(QueueSyncTask_priv, task); }
OSErr DequeueSyncTask(KMSyncTask task) { return enter(DequeueSyncTask_priv, task); }
// The task comes before the time base, here and in the call that takes it out again.
OSErr QueueSyncTaskOnTimeBaseThread(KMSyncTask task, TimeBase base) {
  return enter(QueueSyncTaskOnTimeBaseThread_priv, task, base);
}
OSErr DequeueSyncTaskFromTimeBaseThread(KMSyncTask task, TimeBase base) {
  return enter(DequeueSyncTaskFromTimeBaseThread_priv, task, base);
}
// To walk the callbacks of a time base, begin here and give each result to GetNextCallBack. Fetch
// the next one before disposing of the current one.
KMCallBack GetFirstCallBack(TimeBase base) { return enter(GetFirstCallBack_priv, base); }
KMCallBack GetNextCallBack(KMCallBack callBack) { return enter(GetNextCallBack_priv, callBack); }

// These are called by clocks, in the middle of other calls or on threads of their own. The movies error there
// is somebody else's, so they leave it alone.
void ExecuteCallBack(KMCallBack callBack) { ExecuteCallBack_priv(callBack); }
// The error goes straight back to the clock, which has to look at the result.
OSErr AddCallBackToTimeBase(KMCallBack callBack) { return AddCallBackToTimeBase_priv(callBack); }
OSErr RemoveCallBackFromTimeBase(KMCallBack callBack) { return RemoveCallBackFromTimeBase_priv(callBack); }
