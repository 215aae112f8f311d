// When MoviesTask has to be called next, for programs that have a timer of their own.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

// Called when the next task is due sooner than was answered, with the time until then in the scale that was
// given at installation.
using KMNextTaskNeededSoonerProc = void (*)(TimeValue duration, std::uint32_t flags, Word refCon);

extern "C" {

// Until the next task of the calling thread; 0 for now, 0x7FFFFFFF for more than 31 bits.
OSErr KMGetTimeUntilNextTask(TimeValue* duration, TimeScale scale);

// A procedure counts once with each reference constant: installing it again changes its scale and flags.
// From the first one on the library no longer serves the thread's movies by a timer of its own, unless the
// thread was entered with a movies state of its own.
OSErr KMInstallNextTaskNeededSoonerCallback(KMNextTaskNeededSoonerProc procedure, TimeScale scale,
                                            std::uint32_t flags, Word refCon);
OSErr KMUninstallNextTaskNeededSoonerCallback(KMNextTaskNeededSoonerProc procedure, Word refCon);

}  // extern "C"
