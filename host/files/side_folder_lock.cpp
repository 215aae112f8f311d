#include "host/files/side_folder_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

#include "host/files/items.h"
#include "host/files/side_files.h"

OSErr SideFolderLock::take(const std::string& sidePath) {
  const std::string path = folderOfPath(sidePath);
  for (;;) {
    if (const OSErr error = makeSideFolder(sidePath)) return error;
    Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!folder && errno != ENOENT) return errorFromErrno(errno);
    while (folder && flock(*folder, LOCK_EX) != 0 && errno == EINTR) {
    }  // some servers have no such locks: better than not to save at all
    // Whoever had it may have taken the folder away.
    if (folder && isFileAt(*folder, path)) {
      folder_ = std::move(folder);
      return noErr;
    }
  }
}
