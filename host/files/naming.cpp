// The ways to name an item, by path, FSRef or FSSpec, and from one to the other.
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "host/files.h"
#include "host/files/host_root.h"
#include "host/files/items.h"
#include "host/files/specs.h"
#include "host/files/volumes.h"
#include "host/pascal_text.h"
#include "host/text/units.h"

namespace {

OSErr copyPath(const std::string& path, char* out, std::size_t size) {
  if (!out) return paramErr;
  // The zero at the end needs room too: a path of 10 bytes needs a buffer of 11. Nothing is
  // written when it does not fit.
  if (path.size() >= size) return errNameTooLong;
  std::memcpy(out, path.c_str(), path.size() + 1);
  return noErr;
}

// noErr for an item that is there, a link that leads nowhere included.
OSErr findItem(const std::string& path, struct stat* status) {
  return lstat(path.c_str(), status) == 0 ? noErr : errorFromErrno(errno);
}

OSErr refOfExisting(const std::string& path, FSRef* item) {
  struct stat status;
  if (const OSErr error = findItem(path, &status)) return error;
  // Without a place for the reference, the call only checks that the item is there.
  if (item) *item = itemAt(path);
  return noErr;
}

OSErr describe(const std::string& path, FSSpec* spec) {
  struct stat status;
  // Filled in before the item is looked for, so that with fnfErr the spec still names where it
  // would lie.
  if (spec) describePath(path, spec);
  return findItem(path, &status);
}

// Follows a path of names with colons between them; an empty name goes up one folder.
OSErr followNames(std::string_view names, std::string* path) {
  // From "/a", "x::y" goes to "/a/x", back to "/a" and on to "/a/y". A single colon at the end
  // adds no step, so "x:" ends at "/a/x".
  while (!names.empty()) {
    const std::size_t colon = names.find(':');
    const std::string_view name = names.substr(0, colon);
    names.remove_prefix(colon == std::string_view::npos ? names.size() : colon + 1);
    if (!name.empty()) {
      std::string next;
      if (const OSErr error = pathInFolder(*path, name, &next)) return error;
      *path = next;
    } else if (*path == volumeOfPath(*path).root) {
      // The way up ends at the root of the volume, even if that lies deep in the Linux tree.
      return dirNFErr;
    } else {
      *path = folderOfPath(*path);
    }
  }
  return noErr;
}

}  // namespace

OSErr FSPathMakeRef(const char* path, FSRef* item, bool* isFolder) {
  return withoutExceptions([&]() -> OSErr {
    if (!path) return paramErr;
    std::string found;
    struct stat status;
    // hostPath() comes first, so that "/Library" is looked for in the host's own folder and not in
    // that of Linux.
    OSErr error = canonicalPath(hostPath(path), &found);
    if (error == noErr) error = findItem(found, &status);
    // Here a missing folder on the way counts the same as a missing item.
    if (error) return error == dirNFErr ? fnfErr : error;
    // The status is that of the item itself, so a link that canonicalPath() has kept is no folder,
    // even if it leads to one.
    if (isFolder) *isFolder = S_ISDIR(status.st_mode);
    if (item) *item = itemAt(found);
    return noErr;
  });
}

OSErr FSRefMakePath(const FSRef* item, char* path, std::size_t size) {
  return withoutExceptions([&] {
    // A null reference and one that names nothing both end up as an empty path, and so as
    // paramErr.
    const std::string found = item ? itemPath(*item) : std::string();
    return found.empty() ? paramErr : copyPath(found, path, size);
  });
}

OSErr NativePathNameToFSSpec(const char* path, FSSpec* spec) {
  return withoutExceptions([&]() -> OSErr {
    if (!path) return paramErr;
    std::string found;
    const OSErr error = canonicalPath(hostPath(path), &found);
    // The item itself may be missing: the spec is then filled and fnfErr returned. Its folder must
    // exist, or canonicalPath() fails before that.
    return error ? error : describe(found, spec);
  });
}

OSErr FSSpecToNativePathName(const FSSpec* spec, char* path, std::size_t size) {
  return withoutExceptions([&]() -> OSErr {
    if (!spec) return paramErr;
    std::string found;
    const OSErr error = pathOfSpec(*spec, &found);
    return error ? error : copyPath(found, path, size);
  });
}

OSErr FSMakeFSSpec(std::int16_t volume, std::int32_t folder, ConstStr255Param name, FSSpec* spec) {
  return withoutExceptions([&]() -> OSErr {
    std::string_view names;
    // Without a name, the spec describes the starting folder itself.
    if (name) names = charactersOf(name);
    const std::size_t colon = names.find(':');
    std::string path;
    OSErr error;
    // "Disk:a:b" is a full path: its first name is the volume, and the volume and folder passed in
    // are not used.
    if (colon != std::string_view::npos && colon > 0) {
      error = pathOfVolume(names.substr(0, colon), &path);
      names.remove_prefix(colon + 1);
    } else if (folder == parentOfRootFolder) {
      // Above the roots there are only volumes, so the whole name is that of one.
      error = pathOfVolume(names, &path);
      names = {};
    } else {
      error = pathOfFolder(volume, folder, &path);
      // A colon in front only marks the path as counted from the folder: ":a:b" leads to "b" in
      // "a" there. It must go, or followNames() would take it for a step up.
      if (colon == 0) names.remove_prefix(1);
    }
    // The start of the path is missing here, not the item, hence dirNFErr.
    if (error) return error == fnfErr ? dirNFErr : error;
    error = followNames(names, &path);
    return error ? error : describe(path, spec);
  });
}

OSErr FSpMakeFSRef(const FSSpec* spec, FSRef* item) {
  return withoutExceptions([&]() -> OSErr {
    if (!spec) return paramErr;
    std::string path;
    const OSErr error = pathOfSpec(*spec, &path);
    return error ? error : refOfExisting(path, item);
  });
}

OSErr FSMakeFSSpecWithMRString(const FSRef* folder, MRStringRef name, FSSpec* spec) {
  return withoutExceptions([&]() -> OSErr {
    if (!folder || !name || !spec) return paramErr;
    const std::u16string units = unitsOf(name);
    std::string path;
    if (const OSErr error = pathInFolder(*folder, units.size(), units.data(), &path)) return error;
    // Filled in before the check, so a caller who wants to create the item gets its spec along
    // with fnfErr.
    describePath(path, spec);
    return itemExists(path) ? OSErr{noErr} : fnfErr;
  });
}

OSErr FSMakeFSRefUnicode(const FSRef* parent, std::size_t length, const UniChar* name, TextEncoding,
                         FSRef* item) {
  return withoutExceptions([&]() -> OSErr {
    if (!parent) return paramErr;
    std::string path;
    const OSErr error = pathInFolder(*parent, length, name, &path);
    // The item must exist, though a link that leads nowhere will do. The encoding passed in has no
    // effect.
    return error ? error : refOfExisting(path, item);
  });
}

OSErr FSMakeFolderRef(std::int16_t volume, std::int32_t folder, FSRef* item) {
  return withoutExceptions([&] {
    std::string path;
    const OSErr error = pathOfFolder(volume, folder, &path);
    return error ? error : refOfExisting(path, item);
  });
}

OSErr FSCompareFSRefs(const FSRef* a, const FSRef* b) {
  return withoutExceptions([&]() -> OSErr {
    if (!a || !b) return paramErr;
    const ItemPath pathA(*a), pathB(*b);
    if (pathA.empty() || pathB.empty()) return paramErr;
    // Equal paths are the same item without asking the disk, so this holds even for one that is
    // gone.
    if (std::strcmp(pathA.c_str(), pathB.c_str()) == 0) return noErr;
    struct stat statusA, statusB;
    // stat follows links, so a link and its target count as the same item, as do two hard links to
    // one file. If the paths differ and either leads nowhere, the answer is an error instead of 1.
    if (stat(pathA.c_str(), &statusA) != 0 || stat(pathB.c_str(), &statusB) != 0)
      return errorFromErrno(errno);
    return statusA.st_dev == statusB.st_dev && statusA.st_ino == statusB.st_ino ? 0 : 1;
  });
}
