// The next task inside the library. The calls are described in kinemo/next_task.h.
#pragma once

#include "kinemo/next_task.h"

[[nodiscard]] OSErr KMGetTimeUntilNextTask_priv(TimeValue* duration, TimeScale scale);
// For the timer of controllers, which doesn't serve what only the program serves.
[[nodiscard]] OSErr timeUntilTimerIsNeeded(TimeValue* duration, TimeScale scale);
[[nodiscard]] OSErr KMInstallNextTaskNeededSoonerCallback_priv(KMNextTaskNeededSoonerProc procedure,
                                                               TimeScale scale, std::uint32_t flags,
                                                               Word refCon);
OSErr KMUninstallNextTaskNeededSoonerCallback_priv(KMNextTaskNeededSoonerProc procedure, Word refCon);
