// Calls that stay for programs of earlier systems. Most of them have nothing left to do.
#pragma once

#include "host/types.h"

extern "C" {

std::int32_t KMsyscall();

// Says that an extension file was loaded; nothing waits for one.
void KinemoExtensionLoaded(OSType code);

// Prints a back-trace when the private library that makes one is there, and says so otherwise.
void KMDebugShowMeTheBackTrace(Word argument);

}  // extern "C"
