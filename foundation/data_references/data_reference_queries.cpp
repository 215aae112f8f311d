// The name, path and folder of what a data reference names.
#include <algorithm>
#include <string>

#include "foundation/alias_conversions.h"
#include "foundation/data_references.h"
#include "foundation/data_references/data_reference_text.h"
#include "foundation/file_names.h"
#include "foundation/text/string_handles.h"
#include "host/mirel/mirel.h"
#include "host/text.h"

namespace {

using String = Owned<MRStringRef>;
using URL = Owned<MRURLRef>;

// The name carries its own length and need not end with a zero, so the count must come from the
// structure.
String stringOf(const HFSUniStr255& name) {
  return String(MRStringCreateWithCharacters(nullptr, name.unicode, name.length));
}

// Hands the string over to the caller, who must then release it. Helpers may leave the owner empty
// without an error of their own, because an empty one turns into memFullErr here.
OSErr give(String& text, MRStringRef* out) {
  *out = text.give();
  return *out ? noErr : memFullErr;
}

bool findLastSlash(MRStringRef text, MRRange* slash) {
  return MRStringFind(text, MRLiteral("/"), {0, MRStringGetLength(text)}, kMRCompareBackwards, slash);
}

// The URL parser finds the name where it can. Other text is cut after its last slash: in "x/y z"
// the slash is at 1, so the name starts at 2 and is "y z". Text without a slash is all name and is
// returned with a reference of its own.
String lastNameOf(MRStringRef url) {
  if (const URL parsed{MRURLCreateWithString(nullptr, url, nullptr)})
    return String(MRURLCopyLastPathComponent(parsed));
  MRRange slash;
  if (!findLastSlash(url, &slash)) return String::retained(url);
  const MRIndex start = slash.location + 1;
  return String(MRStringCreateWithSubstring(nullptr, url, {start, MRStringGetLength(url) - start}));
}

OSErr copyTargetName(Handle dataRef, OSType type, MRStringRef* name) {
  String found;
  if (type == 'alis') {
    HFSUniStr255 units;
    // Reads the name stored in the alias and does not search for the file, so this also works when
    // the file is gone.
    const OSErr error = FSCopyAliasInfo(dataRef, &units, nullptr, nullptr, nullptr);
    if (error != noErr) return error;
    found = stringOf(units);
  } else if (type == 'url ') {
    const String url = textOfURLReference(dataRef);
    if (!url) return paramErr;
    found = lastNameOf(url);
  } else {
    return paramErr;
  }
  return give(found, name);
}

OSErr posixPathOf(const FSRef& item, String* path) {
  std::string text(512, '\0');
  OSErr error = FSRefMakePath(&item, text.data(), text.size());
  // The buffer grows by 512 bytes, to 1024, 1536 and so on, for as long as the path does not fit.
  // Other errors end the loop and are returned.
  while (error == errNameTooLong) {
    text.resize(text.size() + 512);
    error = FSRefMakePath(&item, text.data(), text.size());
  }
  if (error != noErr) return error;
  // The buffer is longer than the path, so the text is taken only up to its first zero.
  path->reset(MRStringCreateWithCString(nullptr, text.c_str(), encodingUTF8));
  return noErr;
}
OSErr posixPathOf(const FSRef& folder, MRStringRef name, String* path) {
  String folderPath;
  if (const OSErr error = posixPathOf(folder, &folderPath)) return error;
  // The name comes in the file system's form and may hold a slash, which would look like a
  // separator in a POSIX path; the exchange writes it as a colon.
  const String written = exchangeColonsAndSlashes(name);
  // If either part is missing, the path stays empty and noErr is returned; the failure shows up in
  // give().
  if (folderPath && written) *path = joinedPath(folderPath, '/', written);
  return noErr;
}

// "Volume:folder:name": folder after folder is put in front.
OSErr ConstructHFSPathMRStringFromFSRefAndName(FSRef folder, MRStringRef name, String* path) {
  *path = String::retained(name);
  // Climbs from the folder to the volume. For "a.mov" in "folder" on "Disk" the path is first
  // "folder:a.mov", then "Disk:folder:a.mov", and the loop ends because Disk's parent is the
  // parent of all root folders.
  for (bool isVolume = false; !isVolume;) {
    FSCatalogInfo info;
    HFSUniStr255 folderName;
    FSRef parent;
    const OSErr error = FSGetCatalogInfo(&folder, catalogNodeFlags, &info, &folderName, nullptr, &parent);
    if (error != noErr) return error;
    const String front = stringOf(folderName);
    // joinedPath needs both strings, so this must come before it. It also catches a join that
    // failed in the round before.
    if (!front || !*path) return memFullErr;
    *path = joinedPath(front, ':', *path);
    // Decided from the folder just added, before moving on to its parent; otherwise the volume's
    // name would be left out or the climb would go too far.
    isVolume = info.parentFolder == parentOfRootFolder;
    folder = parent;
  }
  return noErr;
}

// The top folder of a volume lies in no other folder.
bool findVolume(Handle alias, FSRef* item, String* name) {
  FSCatalogInfo info;
  HFSUniStr255 units;
  if (FSResolveAlias(nullptr, alias, item, nullptr) != noErr ||
      FSGetCatalogInfo(item, catalogNodeFlags, &info, &units, nullptr, nullptr) != noErr ||
      info.parentFolder != parentOfRootFolder) {
    // An alias that cannot be resolved also ends here. That is no loss: pathOfAlias then resolves
    // it again and returns the error of that attempt.
    return false;
  }
  *name = stringOf(units);
  return true;
}

OSErr pathOfAlias(Handle alias, std::int32_t style, String* path) {
  if (style == windowsPathStyle) return paramErr;
  FSRef folder;
  String name;
  // Volumes are handled first because the general way below needs a containing folder and a name
  // in it. In the colon style a volume's path is just its name.
  if (findVolume(alias, &folder, &name)) {
    if (style != colonPathStyle) return posixPathOf(folder, path);
    *path = std::move(name);
    return noErr;
  }
  // Fills in the containing folder, not the item, together with the item's name. The folder's
  // earlier value from findVolume is overwritten.
  const OSErr error = KMFSResolveAliasMRString(nullptr, alias, &folder, name.out(), nullptr);
  if (error != noErr) return error;
  return style == colonPathStyle ? ConstructHFSPathMRStringFromFSRefAndName(folder, name, path)
                                 : posixPathOf(folder, name, path);
}

// The shortened URL goes back through the makers, so a file URL gives an 'alis' folder unless
// keepFileURL is set, even though the reference asked about was a 'url '.
OSErr folderOfURL(Handle dataRef, std::uint32_t flags, Handle* folder, OSType* type) {
  const String text = textOfURLReference(dataRef);
  if (!text) return paramErr;
  if (const URL url{MRURLCreateWithString(nullptr, text, nullptr)}) {
    const URL shorter(MRURLCreateCopyDeletingLastPathComponent(nullptr, url));
    return shorter ? KMNewDataReferenceFromMRURL_priv(shorter, flags, folder, type) : memFullErr;
  }
  MRRange slash;
  if (!findLastSlash(text, &slash)) return paramErr;
  // The range stops before the slash, so "x/y/z" with its slash at 3 gives "x/y".
  const String front(MRStringCreateWithSubstring(nullptr, text, {0, slash.location}));
  return front ? KMNewDataReferenceFromURLMRString_priv(front, flags, folder, type) : memFullErr;
}

}  // namespace

OSErr KMGetDataReferenceTargetNameMRString_priv(Handle dataRef, OSType type, MRStringRef* name) {
  if (!dataRef || !name) return paramErr;
  return copyTargetName(dataRef, type, name);
}

OSErr KMGetDataReferenceTargetName_priv(Handle dataRef, OSType type, Handle* name) {
  if (!dataRef || !name) return paramErr;
  String text;
  const OSErr error = copyTargetName(dataRef, type, text.out());
  if (error != noErr) return error;
  // The name may lose characters that the encoding lacks. The full path below uses the strict
  // conversion, since a path with changed characters would no longer lead to the item.
  return KMMRStringGetTextHandleLossy(text, FindApplicationEncoding(), name) ? noErr : memFullErr;
}

OSErr KMGetDataReferenceTargetNameUnicode_priv(Handle dataRef, OSType type, Handle* name) {
  if (!dataRef || !name) return paramErr;
  String text;
  const OSErr error = copyTargetName(dataRef, type, text.out());
  if (error != noErr) return error;
  return KMMRStringGetCharacterHandle(text, name) ? noErr : memFullErr;
}

OSErr KMGetDataReferenceTargetNameExtension(Handle dataRef, OSType type, OSType fileType, OSType* extension) {
  if (!dataRef || !extension) return paramErr;
  String text;
  const OSErr error = copyTargetName(dataRef, type, text.out());
  // The extension is worked out from the name alone; the file is not opened.
  return error != noErr ? error : KMGetFileNameExtensionMRString(text, fileType, extension);
}

OSErr KMGetDataReferenceFullPathMRString_priv(Handle dataRef, OSType type, std::int32_t style,
                                              MRStringRef* path) {
  // The style is checked for both types here, but an alias still refuses the Windows style later,
  // in pathOfAlias.
  if (!dataRef || !path || style < nativePathStyle || style > windowsPathStyle) return paramErr;
  String found;
  if (type == 'alis') {
    const OSErr error = pathOfAlias(dataRef, style, &found);
    if (error != noErr) return error;
  } else if (type == 'url ') {
    const String text = textOfURLReference(dataRef);
    const URL url(text ? MRURLCreateWithString(nullptr, text, nullptr) : nullptr);
    if (!url) return paramErr;
    // Native is raised to POSIX as the lowest style the URL call is given. If no path can be made,
    // the owner stays empty and give() reports memFullErr.
    found.reset(MRURLCopyFileSystemPath(url, std::max<std::int32_t>(style, posixPathStyle)));
  } else {
    return paramErr;
  }
  return give(found, path);
}

OSErr KMGetDataReferenceFullPath_priv(Handle dataRef, OSType type, std::int32_t style, Handle* path) {
  if (!dataRef || !path) return paramErr;
  String text;
  // The string form does the whole search and checks the style; this function only converts the
  // result into a handle.
  const OSErr error = KMGetDataReferenceFullPathMRString_priv(dataRef, type, style, text.out());
  if (error != noErr) return error;
  return KMMRStringGetTextHandle(text, FindApplicationEncoding(), path) ? noErr : memFullErr;
}

OSErr KMGetDataReferenceFullPathUnicode_priv(Handle dataRef, OSType type, std::int32_t style, Handle* path) {
  if (!dataRef || !path) return paramErr;
  String text;
  const OSErr error = KMGetDataReferenceFullPathMRString_priv(dataRef, type, style, text.out());
  if (error != noErr) return error;
  return KMMRStringGetCharacterHandle(text, path) ? noErr : memFullErr;
}

OSErr KMGetDataReferenceDirectoryDataReference_priv(Handle dataRef, OSType type, std::uint32_t flags,
                                                    Handle* folder, OSType* folderType) {
  if (!dataRef || !folder) return paramErr;
  if (type == 'url ') return folderOfURL(dataRef, flags, folder, folderType);
  if (type != 'alis') return paramErr;
  FSRef item;
  // The resolved FSRef is the containing folder, so it can be made into a reference directly; the
  // item's name is not asked for.
  const OSErr error = KMFSResolveAliasUnicode(nullptr, dataRef, &item, nullptr, nullptr);
  return error != noErr ? error : KMNewDataReferenceFromFSRef_priv(&item, flags, folder, folderType);
}
