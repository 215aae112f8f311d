/*
 * Finds, reads, changes and removes the file that keeps type, creator and resource fork for
 * another one. The file's own header is tried first, and only when it is no resource file does the
 * path in the side folder count; reading and changing both go by that choice. A side file is
 * changed under a SideFolderLock, since it is read, altered and written back as a whole.
 */
#include "host/files/side_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "host/files/items.h"
#include "host/files/side_folder_lock.h"
#include "host/resources/format.h"

namespace {

std::string withoutLinks(const std::string& path) {
  // Links on the way to it lead to the same folder.
  char start;
  // One byte is enough, as only success matters: readlink fails for anything that is not a link.
  if (readlink(path.c_str(), &start, 1) < 0) return path;
  std::string real;
  return realPath(path, &real) == noErr ? real : path;
}

}  // namespace

std::string sideFilePath(const std::string& path) { return sideFileBeside(withoutLinks(path)); }
std::string sideFileBeside(const std::string& path) {
  return joinPath(joinPath(folderOfPath(path), sideFolderName), lastPart(path));
}

std::string fileOfSideFile(const std::string& sidePath) {
  const std::string folder = folderOfPath(sidePath);
  if (lastPart(folder) != sideFolderName) return {};
  return joinPath(folderOfPath(folder), lastPart(sidePath));
}

bool isShutOut(OSErr error, const std::string& sidePath) {
  if (error != permErr) return false;
  const std::string folder = folderOfPath(sidePath);
  // With a real folder and the side file in it, the refusal stands, because something kept is out
  // of reach.
  return itemExists(folder) && (!isFolder(folder) || !itemExists(sidePath));
}

OSErr removeSideFile(const std::string& sidePath) {
  // Must come before the lock, which would make a missing folder only to remove nothing from it.
  if (!isFolder(folderOfPath(sidePath))) return noErr;
  SideFolderLock lock;
  const OSErr error = lock.take(sidePath);
  if (error) return isShutOut(error, sidePath) ? OSErr{noErr} : error;
  return removeLockedSideFile(sidePath);
}

OSErr removeLockedSideFile(const std::string& sidePath) {
  return unlink(sidePath.c_str()) == 0 || errno == ENOENT ? OSErr{noErr} : errorFromErrno(errno);
}

std::string resourceFilePath(const std::string& path) {
  ResourceFileHeader header;
  std::uint64_t length;
  return readResourceFileHeader(path, &header, &length) == noErr ? withoutLinks(path) : sideFilePath(path);
}

KeptInfo readKeptInfo(const std::string& path) {
  ResourceFileHeader header;
  std::uint64_t length;
  if (readResourceFileHeader(resourceFilePath(path), &header, &length) != noErr) return {};
  const bool hasFork = header.flags & resourceFileHasFork;
  return {header.type, header.creator, hasFork ? static_cast<std::int64_t>(length) : 0};
}

OSErr keepTypes(const std::string& path, OSType type, OSType creator) {
  const std::string kept = resourceFilePath(path);
  // A resource file holds type and creator itself, so it needs no lock and is written even when
  // nothing is left in it.
  const bool isSideFile = !fileOfSideFile(kept).empty();
  // Setting 0 and 0 where nothing is kept ends here, before the lock would make a folder.
  if (isSideFile && !type && !creator && !itemExists(kept)) return noErr;
  SideFolderLock lock;
  if (isSideFile) {
    if (const OSErr error = lock.take(kept)) return error;
  }
  ResourceFile file;
  const OSErr error = readResourceFile(kept, &file);
  // A missing file is simply written for the first time. Any other error must stop here, or a fork
  // that could not be read would be overwritten.
  if (error && error != fnfErr) return error;
  file.type = type;
  file.creator = creator;
  return isSideFile && file.isEmpty() ? removeLockedSideFile(kept) : writeResourceFile(kept, file);
}
