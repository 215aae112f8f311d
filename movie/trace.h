// Trace points for the life of movies, tracks, media and their handlers.
#pragma once

#include "foundation/app_globals.h"
#include "host/system.h"

enum class Traced : std::int32_t { movie = 12, track = 16, media = 20, mediaHandler = 24 };

enum class TraceEvent : std::uint32_t { created = 0x20000004, disposed = 0x20010004, linked = 0x20020004 };

inline void trace(TraceEvent event, Word object, Traced kind) {
  if (isKMTraceEnabled()) TracePoint(static_cast<std::uint32_t>(event), object, kind);
}
