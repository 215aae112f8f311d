#include "movie/next_task.h"

#include <algorithm>
#include <cstdlib>

#include "foundation/app_globals.h"
#include "foundation/idle_manager.h"
#include "foundation/movie_list.h"
#include "foundation/thread_storage.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"

namespace {

IdleThreadState& idleState() { return MoviesGetPerThreadStorage()->idle; }

// The entry of a procedure and its reference constant, or the end of the list.
TaskSoonerEntry* find(IdleThreadState& state, KMNextTaskNeededSoonerProc procedure, Word refCon)
    REQUIRES(state.taskSoonerMutex) {
  TaskSoonerEntry* end = state.taskSoonerEntries + state.taskSoonerCount;
  return std::find_if(state.taskSoonerEntries, end, [=](const TaskSoonerEntry& entry) {
    return entry.procedure == procedure && entry.refCon == refCon;
  });
}

bool growIfFull(IdleThreadState& state) REQUIRES(state.taskSoonerMutex) {
  if (state.taskSoonerCount < state.taskSoonerCapacity) return true;
  const std::int32_t capacity = std::max(32, state.taskSoonerCapacity * 2);
  auto* entries =
      static_cast<TaskSoonerEntry*>(std::calloc(static_cast<std::size_t>(capacity), sizeof(TaskSoonerEntry)));
  if (!entries) return false;
  std::copy_n(state.taskSoonerEntries, state.taskSoonerCount, entries);
  std::free(state.taskSoonerEntries);
  state.taskSoonerEntries = entries;
  state.taskSoonerCapacity = capacity;
  return true;
}

}  // namespace

OSErr KMGetTimeUntilNextTask_priv(TimeValue* duration, TimeScale scale) {
  if (!duration || scale <= 0) return paramErr;
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  *duration = 0;
  const KMIdleManager manager = AssureThreadTopLevelIdleManagerExists(&idleState());
  TimeRecord next{}, now{};
  TimeBase clock = nullptr;
  if (!manager || KMIdleManagerGetNextIdleTime_priv(manager, &next) != noErr) return noErr;
  if (const OSErr error = KMGetWallClockTimeBase_priv(&clock)) return error;
  GetTimeBaseTime_priv(clock, next.scale, &now);
  const wide wait = convertedToScale(std::max<wide>(next.value - now.value, 0), next.scale, scale);
  *duration = static_cast<TimeValue>(std::min<wide>(wait, INT32_MAX));
  return noErr;
}

OSErr KMInstallNextTaskNeededSoonerCallback_priv(KMNextTaskNeededSoonerProc procedure, TimeScale scale,
                                                 std::uint32_t flags, Word refCon) {
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  if (!procedure || scale < 1) return paramErr;
  std::uint32_t hasOwnMovies = 0;
  KMGetCurrentThreadInfo(kmThreadHasOwnMovies, &hasOwnMovies);
  if (!hasOwnMovies) KMRemoveFrequentTimer_priv();

  IdleThreadState& state = idleState();
  const Lock hold(state.taskSoonerMutex);
  TaskSoonerEntry* entry = find(state, procedure, refCon);
  if (entry == state.taskSoonerEntries + state.taskSoonerCount) {
    if (!growIfFull(state)) return memFullErr;
    entry = state.taskSoonerEntries + state.taskSoonerCount++;
  }
  *entry = {procedure, refCon, scale, flags};
  return noErr;
}

OSErr KMUninstallNextTaskNeededSoonerCallback_priv(KMNextTaskNeededSoonerProc procedure, Word refCon) {
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  if (!procedure) return paramErr;
  IdleThreadState& state = idleState();
  const Lock hold(state.taskSoonerMutex);
  TaskSoonerEntry* end = state.taskSoonerEntries + state.taskSoonerCount;
  TaskSoonerEntry* entry = find(state, procedure, refCon);
  if (entry == end) return noErr;
  std::move(entry + 1, end, entry);
  end[-1] = {};
  --state.taskSoonerCount;
  return noErr;
}
