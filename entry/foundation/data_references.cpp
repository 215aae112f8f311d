/*
 * Makes data references from files, URLs, paths and folders, and gets names, paths and folders
 * back from them. A reference is a pair throughout: a Handle and an OSType, written through two
 * pointers by the calls that make one and taken side by side by the calls that read one. Text
 * comes as char, UniChar or MRStringRef, with a separate operation for each form. No signature has
 * a movie, track or media, so enter refuses nothing and only looks after the movies error and a
 * shortage of memory.
 */
#include "kinemo/data_references.h"

#include "entry/enter.h"
#include "foundation/data_references.h"

// A client has to store the type along with the Handle, because every call here that takes a
// reference asks for both.
OSErr KMNewDataReferenceFromFSRef(const FSRef* file, std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromFSRef_priv, file, flags, dataRef, type);
}
OSErr KMNewDataReferenceFromFSSpec(const FSSpec* file, std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromFSSpec_priv, file, flags, dataRef, type);
}
// Takes a folder and a name in place of the one file that KMNewDataReferenceFromFSRef takes.
OSErr KMNewDataReferenceFromFSRefUnicode(const FSRef* folder, const UniChar* name, std::uint32_t length,
                                         std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromFSRefUnicode_priv, folder, name, length, flags, dataRef, type);
}
// An MRStringRef knows its own length, so the length parameter falls away and the flags follow the
// name directly.
OSErr KMNewDataReferenceFromFSRefMRString(const FSRef* folder, MRStringRef name, std::uint32_t flags,
                                          Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromFSRefMRString_priv, folder, name, flags, dataRef, type);
}
// The text is given by pointer and length, and nothing at this level looks for a terminating zero
// or checks the length against the text.
OSErr KMNewDataReferenceFromURL(const char* url, std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                OSType* type) {
  return enter(KMNewDataReferenceFromURL_priv, url, length, flags, dataRef, type);
}
OSErr KMNewDataReferenceFromURLUnicode(const UniChar* url, std::uint32_t length, std::uint32_t flags,
                                       Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromURLUnicode_priv, url, length, flags, dataRef, type);
}
// This takes the URL as text, while KMNewDataReferenceFromMRURL below takes a URL object. Both
// lead to the same kind of pair.
OSErr KMNewDataReferenceFromURLMRString(MRStringRef url, std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromURLMRString_priv, url, flags, dataRef, type);
}
OSErr KMNewDataReferenceFromMRURL(MRURLRef url, std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromMRURL_priv, url, flags, dataRef, type);
}
// Length, style and flags are three 32-bit integers in a row. They convert to each other silently,
// so the order has to be watched when a call is changed.
OSErr KMNewDataReferenceFromFullPath(const char* path, std::uint32_t length, std::int32_t style,
                                     std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromFullPath_priv, path, length, style, flags, dataRef, type);
}
OSErr KMNewDataReferenceFromFullPathUnicode(const UniChar* path, std::uint32_t length, std::int32_t style,
                                            std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromFullPathUnicode_priv, path, length, style, flags, dataRef, type);
}
// Without a length the style comes right after the path, so arguments cannot simply be copied over
// from the char or UniChar form.
OSErr KMNewDataReferenceFromFullPathMRString(MRStringRef path, std::int32_t style, std::uint32_t flags,
                                             Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromFullPathMRString_priv, path, style, flags, dataRef, type);
}
// The anchor is itself a data reference, hence its own type beside it. The pair that comes back
// through the last two pointers is a new one.
OSErr KMNewDataReferenceFromRelativePath(Handle anchor, OSType anchorType, const char* path,
                                         std::uint32_t length, std::int32_t style, std::uint32_t flags,
                                         Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromRelativePath_priv, anchor, anchorType, path, length, style, flags,
               dataRef, type);
}
OSErr KMNewDataReferenceFromRelativePathUnicode(Handle anchor, OSType anchorType, const UniChar* path,
                                                std::uint32_t length, std::int32_t style, std::uint32_t flags,
                                                Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceFromRelativePathUnicode_priv, anchor, anchorType, path, length, style, flags,
               dataRef, type);
}
// As with full paths, the MRStringRef form drops the length, which leaves seven arguments instead
// of eight.
OSErr KMNewDataReferenceFromRelativePathMRString(Handle anchor, OSType anchorType, MRStringRef path,
                                                 std::int32_t style, std::uint32_t flags, Handle* dataRef,
                                                 OSType* type) {
  return enter(KMNewDataReferenceFromRelativePathMRString_priv, anchor, anchorType, path, style, flags,
               dataRef, type);
}
// The folder is given as a data reference, in the same form that
// KMGetDataReferenceDirectoryDataReference writes. There is no style here, unlike in the calls
// that take a path.
OSErr KMNewDataReferenceWithDirectory(Handle folder, OSType folderType, const char* name,
                                      std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                      OSType* type) {
  return enter(KMNewDataReferenceWithDirectory_priv, folder, folderType, name, length, flags, dataRef, type);
}
OSErr KMNewDataReferenceWithDirectoryUnicode(Handle folder, OSType folderType, const UniChar* name,
                                             std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                             OSType* type) {
  return enter(KMNewDataReferenceWithDirectoryUnicode_priv, folder, folderType, name, length, flags, dataRef,
               type);
}
OSErr KMNewDataReferenceWithDirectoryMRString(Handle folder, OSType folderType, MRStringRef name,
                                              std::uint32_t flags, Handle* dataRef, OSType* type) {
  return enter(KMNewDataReferenceWithDirectoryMRString_priv, folder, folderType, name, flags, dataRef, type);
}
// This call and the Unicode one below both write a Handle, so its type does not show which text it
// holds. The client has to remember which of them it called.
OSErr KMGetDataReferenceTargetName(Handle dataRef, OSType type, Handle* name) {
  return enter(KMGetDataReferenceTargetName_priv, dataRef, type, name);
}
OSErr KMGetDataReferenceTargetNameUnicode(Handle dataRef, OSType type, Handle* name) {
  return enter(KMGetDataReferenceTargetNameUnicode_priv, dataRef, type, name);
}
OSErr KMGetDataReferenceTargetNameMRString(Handle dataRef, OSType type, MRStringRef* name) {
  return enter(KMGetDataReferenceTargetNameMRString_priv, dataRef, type, name);
}
// The style says which form of path is wanted, and comes after the reference's own type. The
// result is a Handle, as it is for the Unicode form.
OSErr KMGetDataReferenceFullPath(Handle dataRef, OSType type, std::int32_t style, Handle* path) {
  return enter(KMGetDataReferenceFullPath_priv, dataRef, type, style, path);
}
OSErr KMGetDataReferenceFullPathUnicode(Handle dataRef, OSType type, std::int32_t style, Handle* path) {
  return enter(KMGetDataReferenceFullPathUnicode_priv, dataRef, type, style, path);
}
OSErr KMGetDataReferenceFullPathMRString(Handle dataRef, OSType type, std::int32_t style, MRStringRef* path) {
  return enter(KMGetDataReferenceFullPathMRString_priv, dataRef, type, style, path);
}
// Two pairs are in play: dataRef and type are read, folder and folderType are written. The result
// can be passed to the calls above that take a folder.
OSErr KMGetDataReferenceDirectoryDataReference(Handle dataRef, OSType type, std::uint32_t flags,
                                               Handle* folder, OSType* folderType) {
  return enter(KMGetDataReferenceDirectoryDataReference_priv, dataRef, type, flags, folder, folderType);
}
