// Statistics inside the library; described in kinemo/streaming_statistics.h.
#pragma once

#include "kinemo/streaming_statistics.h"

// Adds what the memory of streaming components comes to.
[[nodiscard]] OSErr KMSMemAllocGetStats(const KMSStatRequest* request);
