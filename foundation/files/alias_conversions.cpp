#include "foundation/alias_conversions.h"

#include <string>

#include "foundation/file_names.h"
#include "foundation/text/string_handles.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/pascal_text.h"
#include "host/text.h"

namespace {

// A name as the file calls take it.
struct FileName {
  explicit FileName(MRStringRef string) : length(MRStringGetLength(string)) {
    if (length <= 255) MRStringGetCharacters(string, {0, length}, units);
  }
  bool fits() const { return length <= 255; }
  std::size_t size() const { return static_cast<std::size_t>(length); }

  MRIndex length;
  UniChar units[255];
};

Owned<MRStringRef> stringOf(const HFSUniStr255& name) {
  return Owned<MRStringRef>(MRStringCreateWithCharacters(nullptr, name.unicode, name.length));
}

OSErr urlOfTarget(Handle alias, Owned<MRURLRef>* url) {
  FSRef item;
  OSErr error = FSResolveAlias(nullptr, alias, &item, nullptr);
  if (error == noErr) {
    url->reset(MRURLCreateFromFSRef(nullptr, &item));
    return *url ? noErr : memFullErr;
  }
  if (error != fnfErr) return error;
  HFSUniStr255 name;
  error = KMFSResolveAliasUnicode(nullptr, alias, &item, &name, nullptr);
  if (error != noErr) return error;
  const Owned<MRURLRef> folder(MRURLCreateFromFSRef(nullptr, &item));
  const Owned<MRStringRef> part = stringOf(name);
  if (folder && part) url->reset(MRURLCreateCopyAppendingPathComponent(nullptr, folder, part, false));
  return *url ? noErr : memFullErr;
}

}  // namespace

OSErr KMFSResolveAliasUnicode(const FSRef* from, Handle alias, FSRef* folder, HFSUniStr255* name,
                              bool* changed) {
  FSSpec fromSpec, target;
  if (from) {
    const OSErr error = FSGetCatalogInfo(from, 0, nullptr, nullptr, &fromSpec, nullptr);
    if (error != noErr) return error;
  }
  OSErr error = ResolveAlias(from ? &fromSpec : nullptr, alias, &target, changed);
  if (error != noErr && error != fnfErr) return error;
  error = FSMakeFolderRef(target.volume, target.folder, folder);
  if (error != noErr || !name) return error;
  return FSCopyAliasInfo(alias, name, nullptr, nullptr, nullptr);
}

OSErr KMFSResolveAliasMRString(const FSRef* from, Handle alias, FSRef* folder, MRStringRef* name,
                               bool* changed) {
  if (!name) return paramErr;
  HFSUniStr255 units;
  const OSErr error = KMFSResolveAliasUnicode(from, alias, folder, &units, changed);
  if (error != noErr) return error;
  *name = stringOf(units).give();
  return *name ? noErr : memFullErr;
}

OSErr KMFSMakeRefFromMRStringPath(MRStringRef string, MRIndex location, MRIndex length, FSRef* item,
                                  bool* isFolder) {
  OwnedHandle path;
  if (!KMMRStringGetCStringHandleWithRange(string, location, length, encodingUTF8, path.out()))
    return memFullErr;
  return FSPathMakeRef(*path, item, isFolder);
}

OSErr KMFSNewAliasMinimalMRString(const FSRef* folder, MRStringRef name, Handle* alias, bool* isFolder) {
  return KMFSNewAliasMRString(nullptr, folder, name, alias, isFolder);
}

OSErr KMFSNewAliasMRString(const FSRef* from, const FSRef* folder, MRStringRef name, Handle* alias,
                           bool* isFolder) {
  if (!name) return paramErr;
  const FileName units(name);
  if (!units.fits()) return errNameTooLong;
  return FSNewAliasUnicode(from, folder, units.size(), units.units, alias, isFolder);
}

OSErr Str255ToHFSUniStr255(ConstStr255Param text, HFSUniStr255* name) {
  const Owned<MRStringRef> string(MRStringCreateWithPString(nullptr, text, FSGetDefaultTextEncoding()));
  if (!string) return memFullErr;
  const FileName units(string);
  if (!units.fits()) return paramErr;
  name->length = static_cast<std::uint16_t>(units.length);
  std::copy(units.units, units.units + units.length, name->unicode);
  return noErr;
}

Handle PathNameFromFSSpec(const FSSpec* spec) {
  const auto text = [](const Str63 name) { return stringOf(name); };
  std::string path = text(spec->name);
  for (FSSpec folder = *spec; folder.folder != parentOfRootFolder;) {
    if (FSMakeFSSpec(folder.volume, folder.folder, nullptr, &folder) != noErr) return nullptr;
    path = text(folder.name) + ":" + path;
  }
  Handle made = nullptr;
  QRMemPtrToHand(path.data(), &made, static_cast<Size>(path.size()));
  return made;
}

TextEncoding FindApplicationEncoding() { return GetApplicationTextEncoding(); }

OSErr KMAliasToURL(Handle alias, Handle* url) {
  if (!alias || !url) return paramErr;
  Owned<MRURLRef> target;
  if (const OSErr error = urlOfTarget(alias, &target); error != noErr) return error;
  return KMMRStringGetCStringHandle(MRURLGetString(target), encodingUTF8, url) ? noErr : memFullErr;
}

OSErr KMMRURLToAlias(MRURLRef url, Handle* alias) {
  FSRef item;
  if (MRURLGetFSRef(url, &item)) return FSNewAliasMinimal(&item, alias);
  const Owned<MRURLRef> folder(MRURLCreateCopyDeletingLastPathComponent(nullptr, url));
  const Owned<MRStringRef> name(MRURLCopyLastPathComponent(url));
  if (!folder || !name) return memFullErr;
  if (!MRURLGetFSRef(folder, &item)) return paramErr;
  const OSErr error = KMFSNewAliasMRString(nullptr, &item, name, alias, nullptr);
  return error == fnfErr ? noErr : error;
}

OSErr KMURLToAliasOnAnchor(const FSRef* anchor, Handle url, Handle* alias) {
  if (!url || !alias) return paramErr;
  const Owned<MRURLRef> base(anchor ? MRURLCreateFromFSRef(nullptr, anchor) : nullptr);
  if (anchor && !base) return memFullErr;
  const Owned<MRStringRef> text(KMMRStringCreateWithCStringHandle(nullptr, url, encodingUTF8));
  const Owned<MRURLRef> target(text ? MRURLCreateWithString(nullptr, text, base) : nullptr);
  if (!target) return memFullErr;
  return KMMRURLHasFileSchemeTag(target) ? KMMRURLToAlias(target, alias) : paramErr;
}

OSErr KMURLToAlias(Handle url, Handle* alias) { return KMURLToAliasOnAnchor(nullptr, url, alias); }
