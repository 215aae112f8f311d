// The memory of streaming components inside the library. The calls are described in
// kinemo/streaming_memory.h.
#pragma once

#include "kinemo/streaming_memory.h"

// Give memory back that has not been needed lately, or all that is not in use.
void KMSMemAllocIdle();
void KMSMemAllocDisposeFreePtrs();

struct StreamingMemoryUse {
  std::uint64_t allocated, unused;  // bytes
  std::uint32_t blocks;
};
StreamingMemoryUse streamingMemoryUse();

// Puts a message behind another one; answers what was its last buffer.
KMSStreamBuffer* KMSCatMessage(KMSStreamBuffer* message, KMSStreamBuffer* tail);
