/*
 * Publishes how a host schedules its tasking: it can ask how long it may wait, and install a
 * callback for when the next task is needed sooner. All three calls go through enter.
 */
#include "kinemo/next_task.h"

#include "entry/enter.h"
#include "movie/next_task.h"

OSErr KMGetTimeUntilNextTask(TimeValue* duration, TimeScale scale) {
  return enter(KMGetTimeUntilNextTask_priv, duration, scale);
}
OSErr KMInstallNextTaskNeededSoonerCallback(KMNextTaskNeededSoonerProc procedure, TimeScale scale,
                                            std::uint32_t flags, Word refCon) {
  return enter(KMInstallNextTaskNeededSoonerCallback_priv, procedure, scale, flags, refCon);
}
// Scale and flags are not passed here, so installations that differ only in those cannot be told
// apart. Keep the refCon as well as the procedure.
OSErr KMUninstallNextTaskNeededSoonerCallback(KMNextTaskNeededSoonerProc procedure, Word refCon) {
  return enter(KMUninstallNextTaskNeededSoonerCallback_priv, procedure, refCon);
}
