#include "streaming/startup.h"

OSErr _INIT_KinemoStreamingLib(std::int32_t) { return 0; }
void KMSBandwidthCacheInitialize() {}
void KMSBandwidthCacheDispose() {}
OSErr KMSBandwidthCacheSave() { return 0; }
