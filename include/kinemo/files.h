// Files that are open on the host, and forks that a program shares with itself.
//
// A program opens a file once for reading and once for writing, and all who want it that way share the fork:
// use these calls on it, and close it as often as it was opened. What is appended waits in memory until the
// buffer is full or the file is flushed, written at a place, or closed; readers find it there.
#pragma once

#include "host/files.h"

extern "C" {

// A folder by what it is for: a kind of the host's, or the library's own folder ('km' and "\304 "), its
// plug-ins ('km3c', 'kmex') or the classes of browsers ("hrj\304"). fnfErr when it is missing and not to be
// made.
OSErr KMFindFolder(std::int16_t where, OSType kind, bool create, std::int16_t* volume, std::int32_t* folder);

// The file behind an open fork's reference number.
OSErr PiltFSSpecFromOpenFile(std::int16_t reference, FSSpec* file);
OSErr PiltFSRefFromOpenFile(std::int16_t reference, FSRef* file);

// The same place and name, whatever the case of its letters.
bool FSSpecEqual(const FSSpec* a, const FSSpec* b);

// --- Opening. The permission: 1 for reading, 3 for reading and writing, 0 for both or else for reading.
// permErr when somebody else writes the file. The reference is 0 on failure.
inline constexpr std::uint32_t appendsAtOnce = 0x80000000;  // with the permission: nothing waits in memory

// Opens the data fork of an alias' file, after a search near the place that it records. `changed`, which may
// be NULL, tells that the alias has been brought up to date.
OSErr DKOpen(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed);
// Opens the file of `spec` when there is one, and `resolved` says which file it was; the flags are those of
// kinemo/aliases.h. Any of the addresses may be NULL.
OSErr DKOpenWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                      const FSSpec* spec, FSSpec* resolved, std::uint32_t flags);
// The reference comes first of all. With the item's catalog information its type need not be asked for again.
OSErr DKOpenUnicodeWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                             const FSSpec* spec, const FSRef* file, std::uint32_t which,
                             const FSCatalogInfo* info, FSSpec* resolved, std::uint32_t flags);

// The same for the resource fork, whose reference is that of a resource file. eofErr when there is none.
OSErr DKOpenRes(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed);
OSErr DKOpenResWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                         const FSSpec* spec, FSSpec* resolved, std::uint32_t flags);
OSErr DKOpenUnicodeResWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                bool* changed, const FSSpec* spec, const FSRef* file, FSSpec* resolved,
                                std::uint32_t flags);

// 0 is no reference, and closing it does nothing. movieFileNotOpen for one that these calls did not open.
OSErr DKClose(std::int16_t reference);

// --- Reading and writing at a place from the start of the file. `count` comes back as how many bytes there
// were. With a request, which stays the caller's, the call answers at once and the request's completion tells
// the rest. The forms without 64 answer needs64BitPlace for what is beyond 32 bits.
OSErr DKRead(std::int16_t reference, Size* count, void* buffer, std::uint32_t offset, ForkRequest* request);
OSErr DKReadWithFlags(std::int16_t reference, Size* count, void* buffer, std::uint32_t offset,
                      ForkRequest* request, std::uint32_t flags);
OSErr DKRead64(std::int16_t reference, Size* count, void* buffer, std::int64_t offset, ForkRequest* request);
// Flags: 0x1 the host may keep the data in its caches, 0x2 further requests are under way.
OSErr DKRead64WithFlags(std::int16_t reference, Size* count, void* buffer, std::int64_t offset,
                        ForkRequest* request, std::uint32_t flags);
OSErr DKWrite(std::int16_t reference, Size count, const void* buffer, std::uint32_t offset,
              ForkRequest* request);
OSErr DKWrite64(std::int16_t reference, Size count, const void* buffer, std::int64_t offset,
                ForkRequest* request);

// Adds media data at the end and tells where it begins. An empty file first gets the beginning of a movie
// file, and what waits in memory is always part of an atom for media data.
OSErr DKAppend(std::int16_t reference, Size* count, const void* buffer, std::uint32_t* offset);
OSErr DKAppend64(std::int16_t reference, Size* count, const void* buffer, std::int64_t* offset);
OSErr DKGetEOF(std::int16_t reference, std::uint32_t* size);
OSErr DKGetEOF64(std::int16_t reference, std::int64_t* size);
OSErr DKFlush(std::int16_t reference);

}  // extern "C"
