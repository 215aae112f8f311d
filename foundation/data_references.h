// Data references inside the library: the same operations, which leave the thread's movies error alone. They
// are described in kinemo/data_references.h.
#pragma once

#include "host/mirel/owned.h"
#include "kinemo/data_references.h"

// The handle and the type belong together: the type tells how the handle is to be read. The
// queries below take the same pair as their first two parameters.
[[nodiscard]] OSErr KMNewDataReferenceFromFSRef_priv(const FSRef* file, std::uint32_t flags, Handle* dataRef,
                                                     OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromFSSpec_priv(const FSSpec* file, std::uint32_t flags,
                                                      Handle* dataRef, OSType* type);
// An FSRef stands for something that exists. Folder and name are given apart, so that the file
// itself need not exist yet.
[[nodiscard]] OSErr KMNewDataReferenceFromFSRefUnicode_priv(const FSRef* folder, const UniChar* name,
                                                            std::uint32_t length, std::uint32_t flags,
                                                            Handle* dataRef, OSType* type);
// An MRStringRef knows its own length, so the MRString forms take none, while those with a plain
// character pointer do.
[[nodiscard]] OSErr KMNewDataReferenceFromFSRefMRString_priv(const FSRef* folder, MRStringRef name,
                                                             std::uint32_t flags, Handle* dataRef,
                                                             OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromURL_priv(const char* url, std::uint32_t length, std::uint32_t flags,
                                                   Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromURLUnicode_priv(const UniChar* url, std::uint32_t length,
                                                          std::uint32_t flags, Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromURLMRString_priv(MRStringRef url, std::uint32_t flags,
                                                           Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromMRURL_priv(MRURLRef url, std::uint32_t flags, Handle* dataRef,
                                                     OSType* type);
// The style says how the path is written. A path read with KMGetDataReferenceFullPath_priv in one
// style has to come back here with the same style.
[[nodiscard]] OSErr KMNewDataReferenceFromFullPath_priv(const char* path, std::uint32_t length,
                                                        std::int32_t style, std::uint32_t flags,
                                                        Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromFullPathUnicode_priv(const UniChar* path, std::uint32_t length,
                                                               std::int32_t style, std::uint32_t flags,
                                                               Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromFullPathMRString_priv(MRStringRef path, std::int32_t style,
                                                                std::uint32_t flags, Handle* dataRef,
                                                                OSType* type);
// The anchor is a data reference too, a handle with its type, and the path is read starting from
// it. The anchor pair goes in by value, and the new pair comes back through the last two pointers.
[[nodiscard]] OSErr KMNewDataReferenceFromRelativePath_priv(Handle anchor, OSType anchorType,
                                                            const char* path, std::uint32_t length,
                                                            std::int32_t style, std::uint32_t flags,
                                                            Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromRelativePathUnicode_priv(Handle anchor, OSType anchorType,
                                                                   const UniChar* path, std::uint32_t length,
                                                                   std::int32_t style, std::uint32_t flags,
                                                                   Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceFromRelativePathMRString_priv(Handle anchor, OSType anchorType,
                                                                    MRStringRef path, std::int32_t style,
                                                                    std::uint32_t flags, Handle* dataRef,
                                                                    OSType* type);
// The folder pair has the form that KMGetDataReferenceDirectoryDataReference_priv gives back. To
// name a neighbour of a file, ask for the file's folder there and pass the result on here with the
// other name.
[[nodiscard]] OSErr KMNewDataReferenceWithDirectory_priv(Handle folder, OSType folderType, const char* name,
                                                         std::uint32_t length, std::uint32_t flags,
                                                         Handle* dataRef, OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceWithDirectoryUnicode_priv(Handle folder, OSType folderType,
                                                                const UniChar* name, std::uint32_t length,
                                                                std::uint32_t flags, Handle* dataRef,
                                                                OSType* type);
[[nodiscard]] OSErr KMNewDataReferenceWithDirectoryMRString_priv(Handle folder, OSType folderType,
                                                                 MRStringRef name, std::uint32_t flags,
                                                                 Handle* dataRef, OSType* type);

// The queries for open data handlers pass this function and its relatives as pointers to a
// template that expects an OSErr result and the handle and type in front. Another order of
// parameters would break those calls.
[[nodiscard]] OSErr KMGetDataReferenceTargetName_priv(Handle dataRef, OSType type, Handle* name);
[[nodiscard]] OSErr KMGetDataReferenceTargetNameUnicode_priv(Handle dataRef, OSType type, Handle* name);
// The caller owns the string and has to release it. KMGetDataHandlerTargetNameMRString_priv takes
// an error from here as a reason to ask the handler itself, so an error is not final there.
[[nodiscard]] OSErr KMGetDataReferenceTargetNameMRString_priv(Handle dataRef, OSType type, MRStringRef* name);
// The style stands before the output, and the handler queries hand on their arguments in just this
// order.
[[nodiscard]] OSErr KMGetDataReferenceFullPath_priv(Handle dataRef, OSType type, std::int32_t style,
                                                    Handle* path);
[[nodiscard]] OSErr KMGetDataReferenceFullPathUnicode_priv(Handle dataRef, OSType type, std::int32_t style,
                                                           Handle* path);
[[nodiscard]] OSErr KMGetDataReferenceFullPathMRString_priv(Handle dataRef, OSType type, std::int32_t style,
                                                            MRStringRef* path);
// Gives back a handle and a type, which only together make up the reference to the folder.
[[nodiscard]] OSErr KMGetDataReferenceDirectoryDataReference_priv(Handle dataRef, OSType type,
                                                                  std::uint32_t flags, Handle* folder,
                                                                  OSType* folderType);

// A name or path with each ":" as "/" and the other way round. A "/" in a name of the host is a ":" in a
// POSIX path, and so it is between the two ways of writing a whole path.
Owned<MRStringRef> exchangeColonsAndSlashes(MRStringRef text);

// The extension of the target's name as a code, see foundation/file_names.h.
[[nodiscard]] OSErr KMGetDataReferenceTargetNameExtension(Handle dataRef, OSType type, OSType fileType,
                                                          OSType* extension);
