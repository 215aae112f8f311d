/*
 * Public entry points for finding folders and for opening, reading, writing, measuring and closing
 * files. The opening calls give out a 16-bit reference through a pointer, and the reading,
 * writing, size, flush and close calls take that number by value. Each function passes its
 * arguments in declared order through enter to its _priv counterpart and returns the result. No
 * table of open references is held at this level.
 */
#include "kinemo/files.h"

#include "entry/enter.h"
#include "kinemo/own_plug_ins/files.h"
#include "moviefile/files/open_files.h"
#include "moviefile/folders.h"

OSErr KMFindFolder(std::int16_t where, OSType kind, bool create, std::int16_t* volume, std::int32_t* folder) {
  return enter(KMFindFolder_priv, where, kind, create, volume, folder);
}
// The answer is a plain bool, so there is no error code in which a failed comparison could be told
// apart from two unequal specs.
bool FSSpecEqual(const FSSpec* a, const FSSpec* b) { return enter(FSSpecEqual_priv, a, b); }
OSErr DKOpen(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed) {
  return enter(DKOpen_priv, alias, permission, reference, changed);
}
// The two FSSpec pointers point in opposite directions: spec is const and only read, while
// resolved is writable and carries a result back. Both sit before flags, after the four parameters
// shared with DKOpen.
OSErr DKOpenWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                      const FSSpec* spec, FSSpec* resolved, std::uint32_t flags) {
  return enter(DKOpenWithFlags_priv, alias, permission, reference, changed, spec, resolved, flags);
}
// Here which and info stand between file and resolved. DKOpenUnicodeResWithFlags lacks both, so
// the two argument lists differ from the seventh position on.
OSErr DKOpenUnicodeWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                             const FSSpec* spec, const FSRef* file, std::uint32_t which,
                             const FSCatalogInfo* info, FSSpec* resolved, std::uint32_t flags) {
  return enter(DKOpenUnicodeWithFlags_priv, alias, permission, reference, changed, spec, file, which, info,
               resolved, flags);
}
OSErr DKOpenRes(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed) {
  return enter(DKOpenRes_priv, alias, permission, reference, changed);
}
OSErr DKOpenResWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed,
                         const FSSpec* spec, FSSpec* resolved, std::uint32_t flags) {
  return enter(DKOpenResWithFlags_priv, alias, permission, reference, changed, spec, resolved, flags);
}
OSErr DKOpenUnicodeResWithFlags(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                bool* changed, const FSSpec* spec, const FSRef* file, FSSpec* resolved,
                                std::uint32_t flags) {
  return enter(DKOpenUnicodeResWithFlags_priv, alias, permission, reference, changed, spec, file, resolved,
               flags);
}
OSErr DKClose(std::int16_t reference) { return enter(DKClose_priv, reference); }
// The count is passed by pointer, so it can be changed for the caller. DKWrite takes its count by
// value and cannot report a different number that way.
OSErr DKRead(std::int16_t reference, Size* count, void* buffer, std::uint32_t offset, ForkRequest* request) {
  return enter(DKRead_priv, reference, count, buffer, offset, request);
}
OSErr DKReadWithFlags(std::int16_t reference, Size* count, void* buffer, std::uint32_t offset,
                      ForkRequest* request, std::uint32_t flags) {
  return enter(DKReadWithFlags_priv, reference, count, buffer, offset, request, flags);
}
// Needed for positions past the range of a 32-bit offset, which ends at 4,294,967,295. Byte
// 5,000,000,000 given to DKRead would be converted to 705,032,704 before the call is made, without
// any error from this layer.
OSErr DKRead64(std::int16_t reference, Size* count, void* buffer, std::int64_t offset, ForkRequest* request) {
  return enter(DKRead64_priv, reference, count, buffer, offset, request);
}
OSErr DKRead64WithFlags(std::int16_t reference, Size* count, void* buffer, std::int64_t offset,
                        ForkRequest* request, std::uint32_t flags) {
  return enter(DKRead64WithFlags_priv, reference, count, buffer, offset, request, flags);
}
OSErr DKWrite(std::int16_t reference, Size count, const void* buffer, std::uint32_t offset,
              ForkRequest* request) {
  return enter(DKWrite_priv, reference, count, buffer, offset, request);
}
OSErr DKWrite64(std::int16_t reference, Size count, const void* buffer, std::int64_t offset,
                ForkRequest* request) {
  return enter(DKWrite64_priv, reference, count, buffer, offset, request);
}
// No position is passed by value and there is no ForkRequest; offset is a pointer, as is count, so
// both can be written for the caller.
OSErr DKAppend(std::int16_t reference, Size* count, const void* buffer, std::uint32_t* offset) {
  return enter(DKAppend_priv, reference, count, buffer, offset);
}
OSErr DKAppend64(std::int16_t reference, Size* count, const void* buffer, std::int64_t* offset) {
  return enter(DKAppend64_priv, reference, count, buffer, offset);
}
// A 32-bit result cannot express a length of 4 GiB or more, so use DKGetEOF64 where files may grow
// that large.
OSErr DKGetEOF(std::int16_t reference, std::uint32_t* size) { return enter(DKGetEOF_priv, reference, size); }
OSErr DKGetEOF64(std::int16_t reference, std::int64_t* size) {
  return enter(DKGetEOF64_priv, reference, size);
}
OSErr DKBeginNewMediaData(std::int16_t reference) { return enter(DKBeginNewMediaData_priv, reference); }
// Both folder and name are results, and they come as a pair: the folder reference alone does not
// hold the file name.
OSErr DKFindPlace(Handle alias, FSRef* folder, HFSUniStr255* name) {
  return enter(DKFindPlace_priv, alias, folder, name);
}
// Gives back only an error code and no new number, so the caller goes on using the reference it
// passed in.
OSErr DKOpenAgain(std::int16_t reference) { return enter(DKOpenAgain_priv, reference); }
OSErr DKFlush(std::int16_t reference) { return enter(DKFlush_priv, reference); }
