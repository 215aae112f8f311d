// Time-base callbacks and sync tasks inside the library. The calls are described in kinemo/time_callbacks.h.
#pragma once

#include "kinemo/time_callbacks.h"

struct MoviesPerThreadStorage;

KMCallBack NewCallBack_priv(TimeBase base, std::int16_t type);
void DisposeCallBack_priv(KMCallBack callBack);
[[nodiscard]] OSErr CallMeWhen_priv(KMCallBack callBack, KMCallBackUPP procedure, Word refCon, Word param1,
                                    Word param2, Word param3);
void CancelCallBack_priv(KMCallBack callBack);
void ExecuteCallBack_priv(KMCallBack callBack);
std::int32_t GetCallBackType_priv(KMCallBack callBack);
TimeBase GetCallBackTimeBase_priv(KMCallBack callBack);

[[nodiscard]] OSErr AddCallBackToTimeBase_priv(KMCallBack callBack);
[[nodiscard]] OSErr RemoveCallBackFromTimeBase_priv(KMCallBack callBack);
KMCallBack GetFirstCallBack_priv(TimeBase base);
KMCallBack GetNextCallBack_priv(KMCallBack callBack);

[[nodiscard]] OSErr QueueSyncTask_priv(KMSyncTask task);
[[nodiscard]] OSErr DequeueSyncTask_priv(KMSyncTask task);
[[nodiscard]] OSErr QueueSyncTaskOnTimeBaseThread_priv(KMSyncTask task, TimeBase base);
[[nodiscard]] OSErr DequeueSyncTaskFromTimeBaseThread_priv(KMSyncTask task, TimeBase base);
void KMDoCallBacks_priv();

// Runs what has fired on a thread; nothing for NULL. The pass chooses which: 0 first the sync tasks, then the
// callbacks that wait for movie tasking; with 0x1 those that run at once but were held back; with 0x2 those
// that run in a deferred task.
void callBackTask_priv(MoviesPerThreadStorage* thread, std::uint32_t pass);

// A callback that runs at once runs wherever its event is noticed: on the clock's thread, or on one that only opens
// another film. True there for the movies of other threads. These may just read their media or get their turn: so what
// its procedure changes on the time base they follow in their next turn. The caller keeps the movie.
bool isCalledElsewhere(Movie movie);

// Tells the thread's top idle manager whether a pass 0 has anything to do.
void setupNextMoviesTaskTime(MoviesPerThreadStorage* thread);
