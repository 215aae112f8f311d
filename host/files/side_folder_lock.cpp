#include "host/files/side_folder_lock.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/file.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <thread>

#include "host/files/changes/moving.h"
#include "host/files/folder_names.h"
#include "host/files/items.h"
#include "host/files/permissions.h"
#include "host/files/side_files.h"

namespace {

bool isEmpty(int folder) {
  FolderNames names(folder);
  return names.isOpen() && !names.next();
}

// As on memory sticks and servers that root has mounted: all that is made there is somebody else's.
bool isSharedLike(const struct stat& like, const struct stat& made) {
  return made.st_uid == like.st_uid && made.st_gid == like.st_gid && made.st_mode == like.st_mode;
}

// Who could not be given a group of his own is one of all the others there.
OSErr shareLike(const struct stat& like, int made) {
  return takePermissions(made, like, (like.st_mode & S_IRWXO) << 3);
}

// Others may write where it was made, and can put a private folder there, or a link to one, to have it
// opened.
OSErr shareFolder(const std::string& path, const struct stat& like) {
  const Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat made;
  if (!folder || fstat(*folder, &made) != 0 || !isEmpty(*folder)) return permErr;
  if (isSharedLike(like, made)) return noErr;
  return made.st_uid == geteuid() ? shareLike(like, *folder) : OSErr{permErr};
}

// Folder and lock get their names when they are ready, so that nobody meets them while he may not use them
// yet.
OSErr makeSideFolder(const std::string& path) {
  struct stat there, above;
  // A link could lead us to write elsewhere.
  if (lstat(path.c_str(), &there) == 0) return S_ISDIR(there.st_mode) ? noErr : permErr;
  std::string made = path + "-XXXXXX";
  if (stat(folderOfPath(path).c_str(), &above) != 0 || !mkdtemp(made.data())) return errorFromErrno(errno);
  OSErr error = shareFolder(made, above);
  if (!error && std::rename(made.c_str(), path.c_str()) == 0) return noErr;
  if (!error) error = errorFromErrno(errno == ENOTEMPTY ? EEXIST : errno);
  rmdir(made.c_str());
  // Somebody else was faster, and his folder may be gone again.
  return error == dupFNErr || isFolder(path) ? OSErr{noErr} : error;
}

bool isForEachHisOwn(const struct stat& folder) { return folder.st_mode & S_ISVTX; }

OSErr makeLockFile(struct stat folder, const std::string& path) {
  std::string made = path + "-XXXXXX";
  const Descriptor file(mkostemp(made.data(), O_CLOEXEC));
  if (!file) return errorFromErrno(errno);
  const mode_t writers = folder.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH);
  OSErr error = noErr;
  if (!isForEachHisOwn(folder)) {
    folder.st_mode = writers | writers << 1;  // they may read it too
    error = shareLike(folder, *file);
    // Where all files have the same permissions more people may hold the lock: better than not to save at all.
    if (error == permErr) error = noErr;
  }
  if (!error) error = moveWithoutReplacing(made, path);
  if (error) unlink(made.c_str());
  return error;
}

bool isTaken(const std::string& path) {
  struct stat there;
  return lstat(path.c_str(), &there) == 0 && !S_ISREG(there.st_mode);
}

// Somebody else could have his own file there, and never let go of it.
bool lockFile(int file, const struct stat& folder) {
  struct stat status;
  const bool isOthers = fstat(file, &status) == 0 && status.st_uid != geteuid();
  const int how = LOCK_EX | (isForEachHisOwn(folder) && isOthers ? LOCK_NB : 0);
  while (flock(file, how) != 0) {
    if (errno == EWOULDBLOCK) return false;
    if (errno != EINTR) break;  // some servers have no such locks: better than not to save at all
  }
  return true;
}

// The lock's file belongs to who has it, and may be closed to the owner of a folder that is shared with a
// group of others. It goes when they are done. Where all may write it is closed to nobody, so that is not a
// lock.
bool canWaitFor(const struct stat& folder, const std::string& path, int* tries) {
  constexpr int longest = 2000;
  if (isForEachHisOwn(folder) || faccessat(AT_FDCWD, folderOfPath(path).c_str(), W_OK, AT_EACCESS) != 0)
    return false;
  if (folder.st_mode & S_IWOTH) return unlink(path.c_str()) == 0;
  if (++*tries > longest) return false;
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return true;
}

}  // namespace

OSErr SideFolderLock::take(const std::string& sidePath) {
  folder_ = folderOfPath(sidePath);
  for (int tries = 0;;) {
    if (const OSErr error = makeSideFolder(folder_)) return error;
    struct stat folder;
    if (stat(folder_.c_str(), &folder) != 0) continue;  // it may go at any moment
    // No file's side file: it would have to be called like the folder.
    path_ = joinPath(folder_, sideFolderName);
    if (isForEachHisOwn(folder)) path_ += '-' + std::to_string(geteuid());
    while (isTaken(path_)) path_ += '-';  // somebody's archive can have had a folder or a link there
    Descriptor file(open(path_.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (!file && errno == ENOENT) {
      // The folder may go at any moment, and others may make the lock too.
      const OSErr error = makeLockFile(folder, path_);
      if (error && error != fnfErr && error != dupFNErr) return error;
    } else if (!file) {
      const bool isOther = errno == ELOOP || errno == EISDIR;  // somebody has put it there
      const OSErr error = isOther ? OSErr{permErr} : errorFromErrno(errno);
      if (error != permErr || !canWaitFor(folder, path_, &tries)) return error;
    } else if (!lockFile(*file, folder)) {
      return permErr;
    } else if (isFileAt(*file, path_)) {
      file_ = std::move(file);
      return noErr;
    }
  }
}

SideFolderLock::~SideFolderLock() {
  if (!file_) return;
  unlink(path_.c_str());
  rmdir(folder_.c_str());  // fails when others are left
}
