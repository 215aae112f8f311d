// What the start and end of the library ask of the streaming client.
#pragma once

#include "host/types.h"

OSErr _INIT_KinemoStreamingLib(std::int32_t reserved);

// The cache of connection speeds of this user: loads it when it is not loaded, and lets go of it.
void KMSBandwidthCacheInitialize();
void KMSBandwidthCacheDispose();
// Writes the cache when it has changed.
OSErr KMSBandwidthCacheSave();
