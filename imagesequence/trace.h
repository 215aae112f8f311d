// Trace points for the life of image sequences.
#pragma once

#include "movie/trace.h"

inline void trace(TraceEvent event, Word first, Word second = 0) {
  if (isKMTraceEnabled()) TracePoint(static_cast<std::uint32_t>(event), first, second);
}
