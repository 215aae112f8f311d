// The library's recursive lock, and two small services for threads.
#pragma once

#include <cstdint>

struct KMMLMutex;

extern "C" {

// A lock that the thread that holds it may take again. NULL when memory is short. The creator destroys it;
// destroying NULL does nothing.
KMMLMutex* KMMLCreateMutex();
void KMMLDestroyMutex(KMMLMutex* mutex);

// Takes the lock, and waits while another thread has it. Every grab needs one return on the same thread.
void KMMLGrabMutex(KMMLMutex* mutex);
// Takes the lock only if that needs no waiting, and says whether it did.
bool KMMLTryGrabMutex(KMMLMutex* mutex);
void KMMLReturnMutex(KMMLMutex* mutex);

// The same calls for plug-ins that were built for debugging.
KMMLMutex* _DebugKMMLCreateMutex();
void _DebugKMMLDestroyMutex(KMMLMutex* mutex);
void _DebugKMMLGrabMutex(KMMLMutex* mutex);
bool _DebugKMMLTryGrabMutex(KMMLMutex* mutex);
void _DebugKMMLReturnMutex(KMMLMutex* mutex);

// Gives up the processor once, or for some milliseconds. Both answer 0.
std::int32_t KMMLYieldCPU();
std::int32_t KMMLYieldCPUTime(std::uint32_t milliseconds);

}  // extern "C"
