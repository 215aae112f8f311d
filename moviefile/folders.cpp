/*
 * Finds the folder of a given kind, and makes it if asked. The system's FindFolder goes first;
 * when it answers fnfErr, the library's own places are searched, depending on the kind. These
 * searches share findInside, which looks up a name in a parent folder and can create it there when
 * it is missing.
 */
#include "moviefile/folders.h"

#include <cstring>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "foundation/resource_file.h"
#include "host/aliases.h"
#include "host/files.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/types.h"

namespace {

struct FolderPlace {
  std::int16_t volume;
  std::int32_t folder;
};

// Pascal strings: the length byte comes first, in octal, 015 for 13 characters and 012 for 10.
const unsigned char hrjLibraries[] = "\015HRJ Libraries", hrjClasses[] = "\012HRJClasses";
constexpr OSType browserClasses = "hrj\304"_code, libraryFolder = "km\304 "_code;

// A folder by its name in another one.
OSErr findInside(FolderPlace outer, ConstStr255Param name, bool create, FolderPlace* found) {
  FSSpec spec;
  FSRef item;
  FSCatalogInfo info;
  OSErr error = FSMakeFSSpec(outer.volume, outer.folder, name, &spec);
  if (error == noErr) error = FSpMakeFSRef(&spec, &item);
  if (error == noErr) error = FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  if (error == noErr) {
    *found = {outer.volume, info.node};
    // A plain file of that name counts as not found, and no folder is made in its place.
    return info.nodeFlags & itemIsFolder ? noErr : fnfErr;
  }
  if (error != fnfErr || !create) return error;
  found->volume = outer.volume;
  return DirCreate(outer.volume, outer.folder, name, &found->folder);
}

// One of the library's own, which a new machine does not have yet.
OSErr findOwnFolder(const char* path, bool create, FolderPlace* found) {
  FSSpec spec;
  const OSErr error = NativePathNameToFSSpec(path, &spec);
  // A missing parent folder is reported as plain not found and is not created, even when create is
  // set. With fnfErr just the last part of the path is missing, which findInside can make.
  if (error == dirNFErr) return fnfErr;
  if (error != noErr && error != fnfErr) return error;
  return findInside({spec.volume, spec.folder}, spec.name, create, found);
}

OSErr findBrowserClasses(std::int16_t where, bool create, FolderPlace* found) {
  FolderPlace extensions, libraries;
  OSErr error = FindFolder(where, 'extn', create, &extensions.volume, &extensions.folder);
  // The outer of these two folders is never created; the inner one follows create.
  if (error == noErr) error = findInside(extensions, hrjLibraries, false, &libraries);
  return error == noErr ? findInside(libraries, hrjClasses, create, found) : error;
}

// Where the user has put it.
OSErr findPreferredFolder(FolderPlace* found) {
  OwnedContainer preference;
  OSErr error = GetKinemoPreference_priv('kmup', preference.out());
  if (error != noErr) return error;
  const KMAtom atom = KMFindChildByID_priv(preference, rootAtom, 'kmup', 1, nullptr);
  const KMAtom place = atom ? KMFindChildByID_priv(preference, atom, 'alis', 1, nullptr) : 0;
  if (!place) return fnfErr;
  const OwnedHandle alias(QRMemNewHandle(0));
  error = alias ? KMCopyAtomDataToHandle_priv(preference, place, alias) : OSErr{memFullErr};
  FSSpec spec;
  if (error == noErr) error = ResolveAlias(nullptr, alias, &spec, nullptr);
  if (error == noErr) *found = {spec.volume, spec.folder};
  return error;
}

OSErr findLibraryFolder(std::int16_t where, bool create, FolderPlace* found) {
  Str255 name = {6, 'K', 'i', 'n', 'e', 'm', 'o'};
  if (const OwnedHandle own(KMGetDorvikResource_priv('STR ', -19091, 0, nullptr)); own) {
    // The first byte is the length, so at most 255 + 1 bytes are copied, which just fills the
    // Str255.
    std::memcpy(name, *own, static_cast<std::size_t>(**own & 0xFF) + 1);
  }
  // The user's choice wins whatever where and create say. If it fails for any reason, the search
  // goes on.
  if (findPreferredFolder(found) == noErr) return noErr;
  FolderPlace applications;
  if (FindFolder(where, 'apps', create, &applications.volume, &applications.folder) == noErr &&
      findInside(applications, name, create, found) == noErr) {
    return noErr;
  }
  // These two are not volume numbers, which the search from the root folder needs.
  if (where == onSystemDisk || where == onAppropriateDisk) where = bootVolume;
  return findInside({where, rootFolder}, name, create, found);
}

}  // namespace

OSErr KMFindFolder_priv(std::int16_t where, OSType kind, bool create, std::int16_t* volume,
                        std::int32_t* folder) {
  OSErr error = FindFolder(where, kind, create, volume, folder);
  if (error != fnfErr) return error;
  FolderPlace found{};
  if (kind == 'km3c' || (kind == 'kmex' && where == localDomain)) {
    error = findOwnFolder("/Library/Kinemo", create, &found);
  } else if (kind == 'kmex') {
    error = findOwnFolder("/System/Library/Kinemo", create, &found);
  } else if (kind == browserClasses) {
    error = findBrowserClasses(where, create, &found);
  } else if (kind == libraryFolder) {
    error = findLibraryFolder(where, create, &found);
  }
  // A kind without a branch above still has its fnfErr here.
  if (error != noErr) return error;
  *volume = found.volume;
  *folder = found.folder;
  return noErr;
}
