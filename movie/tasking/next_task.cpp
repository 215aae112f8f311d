/*
 * Tells a thread how long it can wait before its movies need serving, and keeps the callbacks that
 * hear when that time moves closer. Both questions about the wait go through one function and
 * differ only in whether the time is adjusted for the program. The callbacks live in the thread's
 * idle state, so they must be removed on the thread that installed them.
 */
#include "movie/next_task.h"

#include <algorithm>

#include "foundation/app_globals.h"
#include "foundation/idle_manager.h"
#include "foundation/movie_list.h"
#include "foundation/thread_storage.h"
#include "host/drop_error.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

IdleThreadState& idleState() { return MoviesGetPerThreadStorage()->idle; }

OSErr timeUntilNext(TimeValue* duration, TimeScale scale, bool isForProgram) {
  if (!duration || scale <= 0) return paramErr;
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  *duration = 0;
  const KMIdleManager manager = AssureThreadTopLevelIdleManagerExists(&idleState());
  TimeRecord next{}, now{};
  TimeBase clock = nullptr;
  // Without a known next time the wait stays 0 and the call succeeds.
  if (!manager || KMIdleManagerGetNextIdleTime_priv(manager, &next) != noErr) return noErr;
  if (isForProgram) next = nextTimeForProgram(manager);
  if (const OSErr error = KMGetWallClockTimeBase_priv(&clock)) return error;
  GetTimeBaseTime_priv(clock, next.scale, &now);
  // A time already past counts as 0. At scale 600, 30 units left become 50 at scale 1000. The
  // result is then capped to fit the caller's 32 bits.
  const wide wait = convertedToScale(std::max<wide>(next.value - now.value, 0), next.scale, scale);
  *duration = static_cast<TimeValue>(std::min<wide>(wait, INT32_MAX));
  return noErr;
}

}  // namespace

OSErr KMGetTimeUntilNextTask_priv(TimeValue* duration, TimeScale scale) {
  return timeUntilNext(duration, scale, true);
}
OSErr timeUntilTimerIsNeeded(TimeValue* duration, TimeScale scale) {
  return timeUntilNext(duration, scale, false);
}

OSErr KMInstallNextTaskNeededSoonerCallback_priv(KMNextTaskNeededSoonerProc procedure, TimeScale scale,
                                                 std::uint32_t flags, Word refCon) {
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  if (!procedure || scale < 1) return paramErr;
  std::uint32_t hasOwnMovies = 0;
  KMGetCurrentThreadInfo(kmThreadHasOwnMovies, &hasOwnMovies);
  // A thread without movies of its own gives up the frequent timer before the callback is
  // installed.
  if (!hasOwnMovies) dropError("there may be none", KMRemoveFrequentTimer_priv());

  return idleState().taskSooner.install({procedure, refCon, scale, flags});
}

OSErr KMUninstallNextTaskNeededSoonerCallback_priv(KMNextTaskNeededSoonerProc procedure, Word refCon) {
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  if (!procedure) return paramErr;
  idleState().taskSooner.uninstall(procedure, refCon);
  return noErr;
}
