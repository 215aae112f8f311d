// How fast this user's computer got data from servers, to begin with next time.
//
// A measurement holds for the network that it was made in, and for a month. The unit is the caller's. All
// processes of the user share one file. Texts are UTF-8 with a closing zero. Any thread may call these.
#pragma once

#include "host/types.h"

extern "C" {

OSErr KMSBandwidthCacheInitialize();
// The highest value for the server or, without one, for its domain; 0 when there is none.
OSErr KMSBandwidthCacheLookup(const char* server, std::int32_t* bandwidth);
// `localAddress` is the dotted address at which this computer got the data. Without such an address nothing
// is kept, and the answer is 0.
OSErr KMSBandwidthCacheUpdate(const char* server, const char* localAddress, std::int32_t bandwidth);
OSErr KMSBandwidthCacheSave();
// Forgets everything, in the file as well.
OSErr KMSBandwidthCacheReset();
// Frees what this process has of it.
void KMSBandwidthCacheDispose();

}  // extern "C"
