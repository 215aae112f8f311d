// For plug-ins that wait for somebody outside of the process.
#pragma once

extern "C" {

// Whether the program has left the library, and a call on another thread still keeps it. The program may wait for that
// thread before it ends: so who has nothing to go on with gives up soon.
bool KMIsLibraryLeft();

}  // extern "C"
