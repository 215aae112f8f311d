// Data references: where the bytes of a movie or of its media are.
//
// A data reference is a type and a handle whose contents depend on it. For files and addresses the library
// makes them itself:
//   'alis'  an alias (host/aliases.h): who opens a movie lets it search for files that were moved or renamed
//   'url '  the text of a URL in ASCII with a zero behind it, which a stored one can lack
// Whoever gets a data reference or a string from a call owns it, and nothing is handed out after an error.
// The address for the type may always be NULL. paramErr: a missing argument, or a kind of reference that the
// question does not apply to; memFullErr also stands for text that is no URL.
#pragma once

#include "host/files.h"
#include "host/mirel/string.h"
#include "host/mirel/url.h"
#include "kinemo/types.h"

// How a path is written: /folder/name, Volume:folder:name or \folder\name. The last is for 'url ' references
// only; all other numbers answer paramErr.
enum : std::int32_t { nativePathStyle = -1, posixPathStyle = 0, colonPathStyle = 1, windowsPathStyle = 2 };

// The flag of the calls that make data references: a URL that begins with "file:" stays a 'url ' reference.
// Without it such a URL gives an 'alis' reference.
inline constexpr std::uint32_t keepFileURL = 0x1;

extern "C" {

// --- Making. Only an FSRef needs its file to exist; in the other cases its folder does.

OSErr KMNewDataReferenceFromFSRef(const FSRef* file, std::uint32_t flags, Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromFSSpec(const FSSpec* file, std::uint32_t flags, Handle* dataRef, OSType* type);

// A file by its folder and name.
OSErr KMNewDataReferenceFromFSRefUnicode(const FSRef* folder, const UniChar* name, std::uint32_t length,
                                         std::uint32_t flags, Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromFSRefMRString(const FSRef* folder, MRStringRef name, std::uint32_t flags,
                                          Handle* dataRef, OSType* type);

// The bytes are UTF-8.
OSErr KMNewDataReferenceFromURL(const char* url, std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                OSType* type);
OSErr KMNewDataReferenceFromURLUnicode(const UniChar* url, std::uint32_t length, std::uint32_t flags,
                                       Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromURLMRString(MRStringRef url, std::uint32_t flags, Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromMRURL(MRURLRef url, std::uint32_t flags, Handle* dataRef, OSType* type);

// The whole path, from the root on; paramErr for a mere name. Here and below, bytes are in the encoding of
// the application (GetApplicationTextEncoding).
OSErr KMNewDataReferenceFromFullPath(const char* path, std::uint32_t length, std::int32_t style,
                                     std::uint32_t flags, Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromFullPathUnicode(const UniChar* path, std::uint32_t length, std::int32_t style,
                                            std::uint32_t flags, Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromFullPathMRString(MRStringRef path, std::int32_t style, std::uint32_t flags,
                                             Handle* dataRef, OSType* type);

// A path that begins at the folder which the anchor names. A 'url ' anchor gets a closing "/" if it has none.
OSErr KMNewDataReferenceFromRelativePath(Handle anchor, OSType anchorType, const char* path,
                                         std::uint32_t length, std::int32_t style, std::uint32_t flags,
                                         Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromRelativePathUnicode(Handle anchor, OSType anchorType, const UniChar* path,
                                                std::uint32_t length, std::int32_t style, std::uint32_t flags,
                                                Handle* dataRef, OSType* type);
OSErr KMNewDataReferenceFromRelativePathMRString(Handle anchor, OSType anchorType, MRStringRef path,
                                                 std::int32_t style, std::uint32_t flags, Handle* dataRef,
                                                 OSType* type);

// A name in the folder that a data reference names. noHandlerFound for a folder of another kind.
OSErr KMNewDataReferenceWithDirectory(Handle folder, OSType folderType, const char* name,
                                      std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                      OSType* type);
OSErr KMNewDataReferenceWithDirectoryUnicode(Handle folder, OSType folderType, const UniChar* name,
                                             std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                             OSType* type);
OSErr KMNewDataReferenceWithDirectoryMRString(Handle folder, OSType folderType, MRStringRef name,
                                              std::uint32_t flags, Handle* dataRef, OSType* type);

// --- Asking. Text in a handle has no length and no closing zero: bytes in the application's encoding or
// UTF-16 units. In a name, characters that the encoding lacks become "?"; a path with one answers memFullErr.

OSErr KMGetDataReferenceTargetName(Handle dataRef, OSType type, Handle* name);
OSErr KMGetDataReferenceTargetNameUnicode(Handle dataRef, OSType type, Handle* name);
OSErr KMGetDataReferenceTargetNameMRString(Handle dataRef, OSType type, MRStringRef* name);

OSErr KMGetDataReferenceFullPath(Handle dataRef, OSType type, std::int32_t style, Handle* path);
OSErr KMGetDataReferenceFullPathUnicode(Handle dataRef, OSType type, std::int32_t style, Handle* path);
OSErr KMGetDataReferenceFullPathMRString(Handle dataRef, OSType type, std::int32_t style, MRStringRef* path);

// The folder that holds the file.
OSErr KMGetDataReferenceDirectoryDataReference(Handle dataRef, OSType type, std::uint32_t flags,
                                               Handle* folder, OSType* folderType);

}  // extern "C"
