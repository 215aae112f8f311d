// Data references from files, URLs, paths and folders with names.
#include <algorithm>
#include <cstring>
#include <string>

#include "foundation/alias_conversions.h"
#include "foundation/aliases.h"
#include "foundation/data_references.h"
#include "foundation/data_references/data_reference_text.h"
#include "foundation/file_names.h"
#include "foundation/text/string_handles.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/errors.h"

namespace {

using String = Owned<MRStringRef>;
using URL = Owned<MRURLRef>;

// A file that is missing can be named all the same: it may be about to be created.
OSErr unlessMissing(OSErr error) { return error == fnfErr ? noErr : error; }

// The type is written only after success, and a caller that does not need it may pass null. The
// makers pass their call as the first argument, so its error goes through unchanged.
OSErr answer(OSErr error, OSType made, OSType* type) {
  if (error == noErr && type) *type = made;
  return error;
}

// No more than a file's name can have, though the host would take one character more.
constexpr MRIndex longestNameOfPath = 254;

OSErr makeURLReference(MRStringRef url, Handle* dataRef, OSType* type) {
  // Room is taken for the longest possible conversion, plus the closing zero, because the real
  // size is known only after the text is written.
  const MRIndex room = MRStringGetMaximumSizeForEncoding(MRStringGetLength(url), encodingASCII);
  OSErr error = noErr;
  OwnedHandle made(QRMemNewHandle(Size{room} + 1, &error));
  if (error != noErr) return error;
  // Text that cannot be written as ASCII is refused here, so a 'url ' reference never holds a
  // damaged address.
  if (!MRStringGetCString(url, *made, room + 1, encodingASCII)) return paramErr;
  // Cuts the handle to the text and its zero: ten characters leave eleven bytes.
  QRMemSetHandleSize(made, static_cast<Size>(std::char_traits<char>::length(*made)) + 1);
  *dataRef = made.release();
  return answer(noErr, 'url ', type);
}

// All ways to a URL reference end here. A URL with the file scheme becomes an alias unless
// keepFileURL is set, so callers must look at the type they get back and not assume 'url '.
OSErr fromURL(MRURLRef given, std::uint32_t flags, Handle* dataRef, OSType* type) {
  const URL absolute(MRURLCopyAbsoluteURL(given));
  // A relative URL is first resolved against its base, because the reference stores only text and
  // the base would be lost. If that gives nothing, the URL is used as given.
  const MRURLRef url = absolute ? MRURLRef{absolute} : given;
  if (KMMRURLHasFileSchemeTag(url) && !(flags & keepFileURL))
    return answer(KMMRURLToAlias(url, dataRef), 'alis', type);
  // This string still belongs to the URL, so it is not put in an owner; releasing it here would
  // release it once too often.
  MRStringRef text = MRURLGetString(url);
  return text ? makeURLReference(text, dataRef, type) : memFullErr;
}

OSErr referToURL(MRStringRef text, std::uint32_t flags, Handle* dataRef, OSType* type) {
  const URL url(MRURLCreateWithString(nullptr, text, nullptr));
  return url ? fromURL(url, flags, dataRef, type) : memFullErr;
}

// The folder must exist, but the file need not. The name is taken in the file system's own form,
// so a piece cut from a POSIX path must have its colons and slashes exchanged first.
OSErr referToFileIn(const FSRef* folder, MRStringRef name, Handle* dataRef, OSType* type) {
  return answer(unlessMissing(KMFSNewAliasMinimalMRString(folder, name, dataRef, nullptr)), 'alis', type);
}

OSErr referToPath(MRStringRef path, Handle* dataRef, OSType* type) {
  const MRIndex length = MRStringGetLength(path);
  FSRef item;
  // The whole path is tried first. Only fnfErr leads on to the second attempt below; other errors
  // are final.
  OSErr error = KMFSMakeRefFromMRStringPath(path, 0, length, &item, nullptr);
  if (error == noErr) return answer(FSNewAliasMinimal(&item, dataRef), 'alis', type);
  if (error != fnfErr) return error;

  MRRange slash;
  // The missing item is split from its folder at the last slash. For "/a/b/new.mov" the slash is
  // at 4, so the name starts at 5 and has 12 - 5 = 7 characters, and the folder is "/a/b/". A path
  // without a slash has no folder to look in and gives paramErr.
  if (!MRStringFind(path, MRLiteral("/"), {0, length}, kMRCompareBackwards, &slash)) return paramErr;
  const MRIndex nameStart = slash.location + 1;
  if (length - nameStart > longestNameOfPath) return errNameTooLong;
  // Here the folder itself must exist, so just the last part of a path may be missing. A missing
  // path that ends with "/" has an empty name and is looked up unchanged, so it fails again.
  error = KMFSMakeRefFromMRStringPath(path, 0, nameStart, &item, nullptr);
  if (error != noErr) return error;
  const String name(MRStringCreateWithSubstring(nullptr, path, {nameStart, length - nameStart}));
  // A colon in a POSIX name stands for a slash in the file system's name, so "a:b" is handed on as
  // "a/b".
  return referToFileIn(&item, exchangeColonsAndSlashes(name), dataRef, type);
}

// "Disk:folder:name" is "/Volumes/Disk/folder/name".
OSErr referToClassicPath(MRStringRef path, Handle* dataRef, OSType* type) {
  // The exchange does two things at once: the colons between the parts become slashes, and a slash
  // within a name becomes the colon that POSIX paths use for it.
  const String posix(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("/Volumes/%@"),
                                              exchangeColonsAndSlashes(path).get()));
  if (!posix) return memFullErr;
  // What names no disk is no whole path, and no file lies beside the disks.
  MRRange colon;
  // In "Disk:name" the last colon is at 4, so the path may name a missing file. "Disk" has no
  // colon and ":name" has it at 0; neither names a disk and something on it.
  const bool isOnDisk =
      MRStringFind(path, MRLiteral(":"), {0, MRStringGetLength(path)}, kMRCompareBackwards, &colon) &&
      colon.location > 0;
  FSRef disk;
  // Such a path must already lead to something. Without this lookup referToPath would take the
  // missing item for a new file in /Volumes and make an alias for it.
  const OSErr error =
      isOnDisk ? noErr : KMFSMakeRefFromMRStringPath(posix, 0, MRStringGetLength(posix), &disk, nullptr);
  return error == noErr ? referToPath(posix, dataRef, type) : error;
}

// The native style is read as POSIX. Windows paths end in paramErr here; they are accepted only
// relative to a URL.
OSErr fromPath(MRStringRef path, std::int32_t style, Handle* dataRef, OSType* type) {
  switch (style) {
    case nativePathStyle:
    case posixPathStyle:
      return referToPath(path, dataRef, type);
    case colonPathStyle:
      return referToClassicPath(path, dataRef, type);
    default:
      return paramErr;
  }
}

// The anchor always names a folder, so its path gets a closing "/". What the server was asked stands behind it.
OSErr closeAnchor(Handle anchor) {
  const std::string text(textUpToZeroIn(anchor));
  const std::string path = text.substr(0, text.find_first_of("?#"));
  if (path.empty() || path.back() == '/') return noErr;
  const std::string closed = path + '/' + text.substr(path.size());
  // The anchor is rewritten in place, so the handle that the caller passed in keeps the added
  // slash. The extra byte is the closing zero.
  return QRMemPtrToXHand(closed.c_str(), anchor, static_cast<Size>(closed.size()) + 1);
}

OSErr relativeToURL(Handle anchor, MRStringRef path, std::int32_t style, std::uint32_t flags, Handle* dataRef,
                    OSType* type) {
  // A handle can be valid and yet have no block behind it, and closeAnchor reads the block.
  if (!*anchor) return paramErr;
  if (const OSErr error = closeAnchor(anchor); error != noErr) return error;
  const String text = textOfURLReference(anchor);
  const URL base(text ? MRURLCreateWithString(nullptr, text, nullptr) : nullptr);
  if (!base) return memFullErr;
  // The lowest style, native, is raised to POSIX, which matches how fromPath reads it. The path is
  // declared to be no directory.
  const URL relative(MRURLCreateWithFileSystemPathRelativeToBase(
      nullptr, path, std::max<std::int32_t>(style, posixPathStyle), false, base));
  if (!relative) return memFullErr;
  // The new URL still leans on its base, so it has to be made whole before its text can stand
  // alone in a reference.
  const URL absolute(MRURLCopyAbsoluteURL(relative));
  return absolute ? fromURL(absolute, flags, dataRef, type) : paramErr;
}

// Works on text: the folder's full path is written in the same style as the relative path, the two
// are joined, and the result is handled like any full path. "Disk:folder" and "name" give
// "Disk:folder:name", and the file at the end may be missing.
OSErr relativeToAlias(Handle anchor, MRStringRef path, std::int32_t style, Handle* dataRef, OSType* type) {
  String folder;
  const OSErr error = KMGetDataReferenceFullPathMRString_priv(anchor, 'alis', style, folder.out());
  if (error != noErr) return error;
  const String whole = joinedPath(folder, style == colonPathStyle ? ':' : '/', path);
  return whole ? fromPath(whole, style, dataRef, type) : memFullErr;
}

// The anchor's type decides the method, and types other than these two are refused with paramErr.
OSErr referToRelativePath(Handle anchor, OSType anchorType, MRStringRef path, std::int32_t style,
                          std::uint32_t flags, Handle* dataRef, OSType* type) {
  if (style < nativePathStyle || style > windowsPathStyle) return paramErr;
  if (anchorType == 'url ') return relativeToURL(anchor, path, style, flags, dataRef, type);
  if (anchorType == 'alis') return relativeToAlias(anchor, path, style, dataRef, type);
  return paramErr;
}

// Unlike a relative path, the name is a single item, and no path style applies to it. For an alias
// it goes to the file system as it stands, without exchanging colons and slashes.
OSErr referToNameInFolder(Handle folder, OSType folderType, MRStringRef name, std::uint32_t flags,
                          Handle* dataRef, OSType* type) {
  if (folderType == 'alis') {
    FSRef item;
    const OSErr error = FSResolveAlias(nullptr, folder, &item, nullptr);
    return error != noErr ? error : referToFileIn(&item, name, dataRef, type);
  }
  // Other folder types are reported as noHandlerFound here, whereas a relative path reports them
  // as paramErr.
  if (folderType != 'url ') return noHandlerFound;
  const String text = textOfURLReference(folder);
  if (!text) return paramErr;
  if (const URL url{MRURLCreateWithString(nullptr, text, nullptr)}) {
    const URL whole(MRURLCreateCopyAppendingPathComponent(nullptr, url, name, false));
    return whole ? fromURL(whole, flags, dataRef, type) : memFullErr;
  }
  // If the folder's text does not parse as a URL, the name is joined to it as plain text and the
  // whole is tried once more.
  const String whole = joinedPath(text, '/', name);
  return whole ? referToURL(whole, flags, dataRef, type) : memFullErr;
}

String stringOf(const UniChar* units, std::uint32_t length) {
  // The length must fit a signed index; beyond that the cast could turn it negative. The empty
  // owner reaches the callers as a missing string, which they report as memFullErr.
  if (length > INT32_MAX) return {};
  return String(MRStringCreateWithCharacters(nullptr, units, static_cast<MRIndex>(length)));
}
// Bytes are read in the application's encoding unless the caller names another; false says that
// they carry no byte order mark to look for.
String stringOf(const char* bytes, std::uint32_t length,
                TextEncoding encoding = GetApplicationTextEncoding()) {
  if (length > INT32_MAX) return {};
  return String(MRStringCreateWithBytes(nullptr, bytes, static_cast<MRIndex>(length), encoding, false));
}

}  // namespace

// The FSRef stands for an item that exists, so fnfErr is not forgiven here as it is for a folder
// with a name. The flags have no effect on an alias.
OSErr KMNewDataReferenceFromFSRef_priv(const FSRef* file, std::uint32_t, Handle* dataRef, OSType* type) {
  if (!file || !dataRef) return paramErr;
  return answer(FSNewAliasMinimal(file, dataRef), 'alis', type);
}

OSErr KMNewDataReferenceFromFSSpec_priv(const FSSpec* file, std::uint32_t, Handle* dataRef, OSType* type) {
  if (!file || !dataRef) return paramErr;
  return answer(KMNewAlias_priv(file, dataRef, true), 'alis', type);
}

OSErr KMNewDataReferenceFromFSRefUnicode_priv(const FSRef* folder, const UniChar* name, std::uint32_t length,
                                              std::uint32_t, Handle* dataRef, OSType* type) {
  if (!folder || !name || !dataRef) return paramErr;
  // The length counts UniChar units, not bytes. A missing file is accepted, as in referToFileIn.
  const OSErr error = FSNewAliasMinimalUnicode(folder, length, name, dataRef, nullptr);
  return answer(unlessMissing(error), 'alis', type);
}

OSErr KMNewDataReferenceFromFSRefMRString_priv(const FSRef* folder, MRStringRef name, std::uint32_t,
                                               Handle* dataRef, OSType* type) {
  if (!folder || !name || !dataRef) return paramErr;
  return referToFileIn(folder, name, dataRef, type);
}

// --- URLs

OSErr KMNewDataReferenceFromURL_priv(const char* url, std::uint32_t length, std::uint32_t flags,
                                     Handle* dataRef, OSType* type) {
  if (!url || !dataRef) return paramErr;
  // URL bytes are read as UTF-8, while those of paths and names use the application's encoding.
  // The finished reference must still fit ASCII.
  const String text = stringOf(url, length, encodingUTF8);
  return text ? referToURL(text, flags, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceFromURLUnicode_priv(const UniChar* url, std::uint32_t length, std::uint32_t flags,
                                            Handle* dataRef, OSType* type) {
  if (!url || !dataRef) return paramErr;
  const String text = stringOf(url, length);
  return text ? referToURL(text, flags, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceFromURLMRString_priv(MRStringRef url, std::uint32_t flags, Handle* dataRef,
                                             OSType* type) {
  if (!url || !dataRef) return paramErr;
  return referToURL(url, flags, dataRef, type);
}

// Takes the URL as parsed, so a relative one keeps its base until fromURL resolves it.
OSErr KMNewDataReferenceFromMRURL_priv(MRURLRef url, std::uint32_t flags, Handle* dataRef, OSType* type) {
  if (!url || !dataRef) return paramErr;
  return fromURL(url, flags, dataRef, type);
}

// --- Full paths

OSErr KMNewDataReferenceFromFullPath_priv(const char* path, std::uint32_t length, std::int32_t style,
                                          std::uint32_t, Handle* dataRef, OSType* type) {
  if (!path || !dataRef) return paramErr;
  // From here all three forms of a full path, bytes, UniChars and string, follow the same route
  // through fromPath.
  const String text = stringOf(path, length);
  return text ? fromPath(text, style, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceFromFullPathUnicode_priv(const UniChar* path, std::uint32_t length,
                                                 std::int32_t style, std::uint32_t, Handle* dataRef,
                                                 OSType* type) {
  if (!path || !dataRef) return paramErr;
  const String text = stringOf(path, length);
  return text ? fromPath(text, style, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceFromFullPathMRString_priv(MRStringRef path, std::int32_t style, std::uint32_t,
                                                  Handle* dataRef, OSType* type) {
  if (!path || !dataRef) return paramErr;
  return fromPath(path, style, dataRef, type);
}

// --- Relative paths

OSErr KMNewDataReferenceFromRelativePath_priv(Handle anchor, OSType anchorType, const char* path,
                                              std::uint32_t length, std::int32_t style, std::uint32_t flags,
                                              Handle* dataRef, OSType* type) {
  if (!anchor || !path || !dataRef) return paramErr;
  // Checked and converted before the anchor is looked at, so a path that cannot be converted fails
  // without changing the anchor.
  const String text = stringOf(path, length);
  return text ? referToRelativePath(anchor, anchorType, text, style, flags, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceFromRelativePathUnicode_priv(Handle anchor, OSType anchorType, const UniChar* path,
                                                     std::uint32_t length, std::int32_t style,
                                                     std::uint32_t flags, Handle* dataRef, OSType* type) {
  if (!anchor || !path || !dataRef) return paramErr;
  const String text = stringOf(path, length);
  return text ? referToRelativePath(anchor, anchorType, text, style, flags, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceFromRelativePathMRString_priv(Handle anchor, OSType anchorType, MRStringRef path,
                                                      std::int32_t style, std::uint32_t flags,
                                                      Handle* dataRef, OSType* type) {
  if (!anchor || !path || !dataRef) return paramErr;
  return referToRelativePath(anchor, anchorType, path, style, flags, dataRef, type);
}

// --- Names in a folder

OSErr KMNewDataReferenceWithDirectory_priv(Handle folder, OSType folderType, const char* name,
                                           std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                           OSType* type) {
  if (!folder || !name || !dataRef) return paramErr;
  // Only the name is converted; whether the folder's type is supported is found out in
  // referToNameInFolder.
  const String text = stringOf(name, length);
  return text ? referToNameInFolder(folder, folderType, text, flags, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceWithDirectoryUnicode_priv(Handle folder, OSType folderType, const UniChar* name,
                                                  std::uint32_t length, std::uint32_t flags, Handle* dataRef,
                                                  OSType* type) {
  if (!folder || !name || !dataRef) return paramErr;
  const String text = stringOf(name, length);
  return text ? referToNameInFolder(folder, folderType, text, flags, dataRef, type) : memFullErr;
}

OSErr KMNewDataReferenceWithDirectoryMRString_priv(Handle folder, OSType folderType, MRStringRef name,
                                                   std::uint32_t flags, Handle* dataRef, OSType* type) {
  if (!folder || !name || !dataRef) return paramErr;
  return referToNameInFolder(folder, folderType, name, flags, dataRef, type);
}
