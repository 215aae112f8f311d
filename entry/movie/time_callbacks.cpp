/*
 * Publishes time base callbacks and sync tasks, choosing the way in by what the call works on.
 * Calls that start from a time base use enterTimeBase, and those that start from an existing
 * callback use enterCallBack, which looks the callback up before running anything. Sync tasks and
 * KMDoCallBacks use plain enter. The three functions for clocks at the end go straight to their
 * private operations.
 */
#include "kinemo/time_callbacks.h"

#include "entry/enter_time_base.h"
#include "movie/time/callbacks.h"

namespace {

// Clients dispose of callbacks that went with their time base, and call others that are gone.
template <typename Result, typename... Parameters, typename... Arguments>
Result enterCallBack(Result (*operation)(KMCallBack, Parameters...), KMCallBack callBack,
                     Arguments&&... arguments) {
  // The holder is declared in the condition, so it lasts until the operation has returned. Even
  // DisposeCallBack therefore runs while the record is held. The fixed first parameter of the
  // operation lets only functions on callbacks in.
  if (const Kept<CallBackRecord> held = liveCallBack(callBack))
    return enter(operation, callBack, std::forward<Arguments>(arguments)...);
  // The operation and enter are both skipped on this path, so the movies error has to be cleared
  // here.
  ZeroOutMoviesError();
  return noAnswer<Result>();
}

}  // namespace

KMCallBack NewCallBack(TimeBase base, std::int16_t type) {
  return enterTimeBase(NewCallBack_priv, base, type);
}
void DisposeCallBack(KMCallBack callBack) { enterCallBack(DisposeCallBack_priv, callBack); }
// For a callback that is gone, the result is noAnswer<OSErr>() with the movies error cleared, not
// the paramErr that AddCallBackToTimeBase returns.
OSErr CallMeWhen(KMCallBack callBack, KMCallBackUPP procedure, Word refCon, Word param1, Word param2,
                 Word param3) {
  return enterCallBack(CallMeWhen_priv, callBack, procedure, refCon, param1, param2, param3);
}
void CancelCallBack(KMCallBack callBack) { enterCallBack(CancelCallBack_priv, callBack); }
std::int32_t GetCallBackType(KMCallBack callBack) { return enterCallBack(GetCallBackType_priv, callBack); }
TimeBase GetCallBackTimeBase(KMCallBack callBack) {
  return enterCallBack(GetCallBackTimeBase_priv, callBack);
}
void KMDoCallBacks() { enter(KMDoCallBacks_priv); }
OSErr QueueSyncTask(KMSyncTask task) { return enter(QueueSyncTask_priv, task); }
OSErr DequeueSyncTask(KMSyncTask task) { return enter(DequeueSyncTask_priv, task); }
// The task comes first and the base second, so this cannot use enterTimeBase, which takes the base
// in front.
OSErr QueueSyncTaskOnTimeBaseThread(KMSyncTask task, TimeBase base) {
  return enter(QueueSyncTaskOnTimeBaseThread_priv, task, base);
}
OSErr DequeueSyncTaskFromTimeBaseThread(KMSyncTask task, TimeBase base) {
  return enter(DequeueSyncTaskFromTimeBaseThread_priv, task, base);
}
KMCallBack GetFirstCallBack(TimeBase base) { return enterTimeBase(GetFirstCallBack_priv, base); }
KMCallBack GetNextCallBack(KMCallBack callBack) { return enterCallBack(GetNextCallBack_priv, callBack); }

// These are called by clocks, in the middle of other calls or on threads of their own. The movies error there
// is somebody else's, so they leave it alone.
void ExecuteCallBack(KMCallBack callBack) { ExecuteCallBack_priv(callBack); }
// The temporary from liveCallBack lives until the end of the whole return expression, so it still
// holds the callback while the private operation runs. Moving the check into a statement of its
// own would lose that.
OSErr AddCallBackToTimeBase(KMCallBack callBack) {
  return !liveCallBack(callBack) ? OSErr{paramErr} : AddCallBackToTimeBase_priv(callBack);
}
OSErr RemoveCallBackFromTimeBase(KMCallBack callBack) {
  return !liveCallBack(callBack) ? OSErr{paramErr} : RemoveCallBackFromTimeBase_priv(callBack);
}
