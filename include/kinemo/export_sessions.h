// Export sessions: what the user has chosen for an export, kept for as many runs as wanted, also in another
// process.
//
// A session belongs to one thread at a time. Its movie must live as long as it, unless the session was read
// from a handle: then it has a movie of its own.
#pragma once

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

struct KMExportSessionRecord;
using KMExportSession = KMExportSessionRecord*;

extern "C" {

// NULL when memory is short. The caller owns one hold; the last one that is released ends the session. NULL
// may be held and released.
KMExportSession KMExportSessionCreate();
KMExportSession KMExportSessionRetain(KMExportSession session);
void KMExportSessionRelease(KMExportSession session);

// Lets the user choose format, settings and target. The default reference, the track and the exporter may be
// NULL; flags and the rest are those of ConvertMovieToDataRef. userCanceledErr when the user has cancelled.
OSErr KMExportSessionShowUI(KMExportSession session, Movie movie, Track onlyTrack, Handle defaultRef,
                            OSType defaultType, OSType fileType, OSType creator, std::uint32_t flags,
                            ComponentInstance exporter);
// A copy of the target, and its type; either may be NULL.
OSErr KMExportSessionGetTargetDataRef(KMExportSession session, Handle* target, OSType* type);

// Writes the file. Nothing is left of one that fails, and what was there before is there still. The answer is
// not the movies error.
OSErr KMExportSessionPerform(KMExportSession session, MovieProgressUPP progress, Word refCon);

// The session as an XML property list in the caller's handle, and back. exporterHasNoSettings for exporters
// without settings that can be kept; the choice of a movie file cannot be kept either.
OSErr KMExportSessionConvertToHandle(KMExportSession session, Handle stored);
KMExportSession KMExportSessionCreateFromHandle(Handle stored);

}  // extern "C"
