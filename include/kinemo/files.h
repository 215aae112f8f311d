// Files that are open on the host.
#pragma once

#include "host/files.h"

extern "C" {

// The file behind an open fork's reference number.
OSErr PiltFSSpecFromOpenFile(std::int16_t reference, FSSpec* file);
OSErr PiltFSRefFromOpenFile(std::int16_t reference, FSRef* file);

// --- Forks that a program opens several times. It opens a file once for reading and once for writing, and
// all who want it that way share the fork: use these calls on it, and close it as often as it was opened.

// Opens the data fork of an alias' file, after a search near the place that it records. The permission: 1 for
// reading, 3 for reading and writing, 0 for both or else for reading. `changed`, which may be NULL, tells
// that the alias has been brought up to date. The reference is 0 on failure.
OSErr DKOpen(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed);
OSErr DKClose(std::int16_t reference);

// At a place from the start of the file; `count` comes back as how many bytes there were. With a request,
// which stays the caller's, the call answers at once and the request's completion tells the rest.
OSErr DKRead64(std::int16_t reference, Size* count, void* buffer, std::int64_t offset, ForkRequest* request);
OSErr DKWrite64(std::int16_t reference, Size count, const void* buffer, std::int64_t offset,
                ForkRequest* request);
// Adds media data at the end and tells where it begins. It may wait in memory until the file is flushed.
OSErr DKAppend64(std::int16_t reference, Size* count, const void* buffer, std::int64_t* offset);
OSErr DKGetEOF64(std::int16_t reference, std::int64_t* size);
OSErr DKFlush(std::int16_t reference);

}  // extern "C"
