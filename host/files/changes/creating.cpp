/*
 * Makes and deletes files and folders and keeps side files in step with them. The calls at the end
 * turn a spec, an item or a parent and name into a path and leave the work to the helpers above. A
 * file is made first and gets its type after, and it can be taken back if that fails. In deleting,
 * the file goes first and its side file after; a folder with nothing but side files in it is
 * emptied of those before it goes.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "host/files.h"
#include "host/files/descriptor.h"
#include "host/files/folder_names.h"
#include "host/files/items.h"
#include "host/files/new_file.h"
#include "host/files/side_files.h"
#include "host/files/side_folder_lock.h"
#include "host/files/specs.h"
#include "host/files/temporary_files.h"

namespace {

OSErr createFile(const std::string& path, OSType type, OSType creator) {
  if (isTemporary(path)) removeAbandoned(folderOfPath(path));
  // Goes round again when the new file could not be held and is no longer there, as when another
  // program has removed it in between. A file that already has the name is not overwritten but
  // ends this with an error.
  do {
    const Descriptor made = makeNewFile(path);
    if (!made) return errorFromErrno(errno);
  } while (!holdTemporary(path) && !itemExists(path));
  // Another program may have deleted a file of that name and left its side file.
  const OSErr error = withoutExceptions([&] {
    const std::string side = sideFilePath(path);
    const OSErr failure = removeSideFile(side);
    // Without type and creator there is nothing to keep; clearing away the old side file was
    // enough.
    if (failure || (!type && !creator)) return failure;
    const OSErr refused = keepTypes(path, type, creator);
    if (refused == noErr || isShutOut(refused, side))  // a film without its type is one all the same
      return OSErr{noErr};
    removeSideFile(side);  // the disk may have it all the same
    return refused;
  });
  if (error) {
    unlink(path.c_str());
    // Called again because nothing lies under that name now.
    holdTemporary(path);
  }
  return error;
}

OSErr createFolder(const std::string& path) {
  return mkdir(path.c_str(), 0777) == 0 ? noErr : errorFromErrno(errno);
}

template <typename Create>
OSErr createNamed(const FSRef* parent, std::size_t length, const UniChar* name, FSRef* item, Create create) {
  return withoutExceptions([&]() -> OSErr {
    if (!parent) return paramErr;
    std::string path;
    if (const OSErr error = pathInFolder(*parent, length, name, &path)) return error;
    // Comes before anything is made, so that a failure here leaves nothing behind.
    const FSRef made = itemAt(path);
    const OSErr error = create(path);
    if (!error && item) *item = made;
    return error;
  });
}

// Side files that other programs left when they deleted the files themselves do not count as contents.
bool holdsOnlySideFiles(const std::string& folder) {
  FolderNames names(folder);
  while (const char* const name = names.next()) {
    if (std::strcmp(name, sideFolderName) != 0 || !isFolder(joinPath(folder, name))) return false;
  }
  // A folder that cannot be opened gives no names either and must not pass for one without
  // contents.
  return names.isOpen();
}

OSErr removeSideFiles(const std::string& folder) {
  const std::string sideFolder = joinPath(folder, sideFolderName);
  SideFolderLock lock;
  if (const OSErr error = lock.take(joinPath(sideFolder, {}))) return error;
  // Somebody may have made a file meanwhile, whose type is to stay.
  if (!holdsOnlySideFiles(folder)) return noErr;
  FolderNames names(sideFolder);
  while (const char* const name = names.next()) {
    const std::string path = joinPath(sideFolder, name);
    // The lock is still held, so its own file is left alone.
    if (path != lock.path()) unlink(path.c_str());
  }
  return noErr;
}

OSErr removeFolder(const std::string& path) {
  if (rmdir(path.c_str()) == 0) return noErr;
  if (errno != ENOTEMPTY || !holdsOnlySideFiles(path)) return errorFromErrno(errno);
  if (const OSErr error = removeSideFiles(path)) return error;
  // Fails when something has come into the folder meanwhile, which is then kept.
  return rmdir(path.c_str()) == 0 ? noErr : errorFromErrno(errno);
}

OSErr removeItem(const std::string& path) {
  struct stat status;
  if (lstat(path.c_str(), &status) != 0) return errorFromErrno(errno);
  if (S_ISDIR(status.st_mode)) return removeFolder(path);
  // Worked out before the file goes, so that a failure here still leaves everything in place. Only
  // a regular file is taken to have one; an empty path stands for none.
  const std::string side = S_ISREG(status.st_mode) ? sideFilePath(path) : std::string();
  if (unlink(path.c_str()) != 0) return errorFromErrno(errno);
  holdTemporary(path);
  if (side.empty()) return noErr;
  // The file is gone by now. A side file that stays for want of memory does no harm, but nobody removes it.
  const auto removeSide = [&] { return removeSideFile(side); };
  OSErr error = withoutExceptions(removeSide);
  if (error == memFullErr) error = withoutExceptions(removeSide);
  return error == memFullErr ? noErr : error;
}

}  // namespace

// The creator comes before the type here, but after it in createFile.
OSErr FSpCreate(const FSSpec* spec, OSType creator, OSType type, std::int16_t) {
  return withoutExceptions([&]() -> OSErr {
    if (!spec) return paramErr;
    std::string path;
    const OSErr error = pathOfSpec(*spec, &path);
    return error ? error : createFile(path, type, creator);
  });
}

OSErr FSCreateFileUnicode(const FSRef* parent, std::size_t length, const UniChar* name, std::uint32_t which,
                          const FSCatalogInfo* info, FSRef* item) {
  // Unless `which` marks them as given, both are passed as 0 and createFile writes no side file.
  const bool typed = info && (which & catalogFilewellInfo);
  return createNamed(parent, length, name, item, [&](const std::string& path) {
    return createFile(path, typed ? info->filewell.type : 0, typed ? info->filewell.creator : 0);
  });
}

OSErr FSCreateDirectoryUnicode(const FSRef* parent, std::size_t length, const UniChar* name, FSRef* item) {
  return createNamed(parent, length, name, item, createFolder);
}

OSErr DirCreate(std::int16_t volume, std::int32_t folder, ConstStr255Param name, std::int32_t* made) {
  return withoutExceptions([&]() -> OSErr {
    FSSpec spec;
    std::string path;
    OSErr error = FSMakeFSSpec(volume, folder, name, &spec);
    // A free name is reported as fnfErr, which is the good case here; noErr means that something
    // already has the name.
    if (error == noErr) return dupFNErr;
    if (error == fnfErr) error = pathOfSpec(spec, &path);
    if (error) return error;
    // As in createNamed, this comes before the folder is made, so that a failure leaves none
    // behind.
    const std::int32_t number = numberOfPath(path);
    error = createFolder(path);
    if (!error && made) *made = number;
    return error;
  });
}

OSErr FSpDelete(const FSSpec* spec) {
  return withoutExceptions([&]() -> OSErr {
    if (!spec) return paramErr;
    std::string path;
    const OSErr error = pathOfSpec(*spec, &path);
    return error ? error : removeItem(path);
  });
}

OSErr FSDeleteObject(const FSRef* item) {
  return withoutExceptions([&] {
    const std::string path = item ? itemPath(*item) : std::string();
    return path.empty() ? paramErr : removeItem(path);
  });
}
