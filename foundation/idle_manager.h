// Idle managers inside the library. The calls are described in kinemo/idle_managers.h.
#pragma once

#include "foundation/thread_storage.h"
#include "kinemo/types.h"

// The other calls take managers that are there.
bool isIdleManager(KMIdleManager manager);

KMIdleManager KMIdleManagerOpen_priv();
OSErr KMIdleManagerClose_priv(KMIdleManager manager);
OSErr KMIdleManagerSetParent_priv(KMIdleManager manager, KMIdleManager parent);
OSErr KMIdleManagerSetNextIdleTime_priv(KMIdleManager manager, const TimeRecord* time);
OSErr KMIdleManagerSetNextIdleTimeDelta_priv(KMIdleManager manager, TimeValue fromNow, TimeScale scale);
OSErr KMIdleManagerSetNextIdleTimeNow_priv(KMIdleManager manager);
OSErr KMIdleManagerSetNextIdleTimeNever_priv(KMIdleManager manager);
// While it sleeps it wants no service, whatever it and its children wish. NULL does nothing.
void letSleep(KMIdleManager manager, bool sleeps);
// Nobody here will serve what it and its children wish now: its thread need not wake for it before their next wish. NULL
// does nothing.
void passOver(KMIdleManager manager);
// With what was passed over: for the program, which serves that too.
[[nodiscard]] TimeRecord nextTimeForProgram(KMIdleManager manager);
[[nodiscard]] OSErr KMIdleManagerGetNextIdleTime_priv(KMIdleManager manager, TimeRecord* time);
[[nodiscard]] OSErr KMIdleManagerNeedsAnIdle_priv(KMIdleManager manager, bool* needsOne);

// The manager at the top of a movies block, made when it is missing. NULL when idle managers are switched
// off.
KMIdleManager AssureThreadTopLevelIdleManagerExists(IdleThreadState* state);

// Hang a manager under the top of the calling thread, or take it from there, when a movie changes threads.
// paramErr when it hangs elsewhere.
[[nodiscard]] OSErr AttachIdleManagerToCurrentThread(KMIdleManager manager);
[[nodiscard]] OSErr DetachIdleManagerFromCurrentThread(KMIdleManager manager);

// Called when a movies block is made and destroyed.
void SetUpIdleManagerThreadGlobals(MoviesPerThreadStorage* block);
void TearDownIdleManagerThreadGlobals(MoviesPerThreadStorage* block);
