// Entering and leaving the library. A program enters before any other call and leaves as often as it entered.
#pragma once

#include "host/types.h"

extern "C" {

// Starts the library when that has not happened, and registers the program. memFullErr when memory is short.
OSErr EnterMovies();

// The last exit disposes of the calling thread's movies and time bases. Those of other threads stay until they are
// disposed of there, and files that the program has opened until it closes them. Inside a procedure, or while other
// threads work with movies or open them, the library goes when those calls have returned. Even so none of the
// program's procedures is called any more for the movies of the calling thread or still runs on another one, and what
// they use can be freed: unless ExitMovies was called in a procedure on one of the library's own threads. So the
// caller holds no lock that a procedure may wait for.
void ExitMovies();

// Major, minor and bug-fix revision, stage and non-release revision in one word: 0x07500000 is 7.5.
std::uint32_t GetDorvikVersion();

// While the program waits in its event loop, a timer lets its movies go on playing. It comes with the first
// movie; these calls install it, or remove it for good.
OSErr KMInstallFrequentTimer();
OSErr KMRemoveFrequentTimer();

// --- For programs that begin before they enter. EnterMovies does the first and the last too.

// Starts the library if that has not happened, and answers how it went: 0, or resFNotFound without a resource
// file.
OSErr INIT_KinemoLib();
// Whether the library writes trace points, by the debug key "KMTrace".
bool isKMTraceEnabled();
// Registers which threads this system lets the library run on.
void __KMInitializeGestaltValues();

}  // extern "C"
