// Giving files a resource fork.
#include <fcntl.h>

#include <cerrno>

#include "host/files.h"
#include "host/files/items.h"
#include "host/files/new_file.h"
#include "host/files/side_files.h"
#include "host/files/side_folder_lock.h"
#include "host/files/specs.h"
#include "host/resources.h"
#include "host/resources/thread_files.h"

namespace {

OSErr addFork(const std::string& path, OSType creator, OSType type) {
  const std::string kept = resourceFilePath(path);
  SideFolderLock lock;
  // The lock has to come before the reading: the record is read, changed and written back as a
  // whole, so a change by someone else in between would be lost.
  if (!fileOfSideFile(kept).empty()) {
    if (const OSErr error = lock.take(kept)) return error;
  }
  ResourceFile fork;
  const OSErr error = readResourceFile(kept, &fork);
  // A missing side file is no failure here; the fork then starts from an empty record.
  if (error != noErr && error != fnfErr) return error;
  if (fork.hasFork) return dupFNErr;
  fork.hasFork = true;
  // A type or creator that is already recorded wins over the one passed in.
  if (fork.type == 0) fork.type = type;
  if (fork.creator == 0) fork.creator = creator;
  return writeResourceFile(kept, fork);
}

// An existing file is as good as a new one, which has no part in what another file of that name left.
OSErr createFork(const std::string& path, OSType creator, OSType type) {
  const Descriptor made = makeNewFile(path);
  if (!made) {
    // Opening for writing shows that the file is there and may be changed. If not, errno tells of
    // this attempt, not of the failed creation.
    const Descriptor file = openFile(path.c_str(), O_WRONLY);
    return file ? addFork(path, creator, type) : errorFromErrno(errno);
  }
  // Exceptions become an error code here, so that the new file is removed after those as well.
  const OSErr error = withoutExceptions([&] {
    const OSErr failure = removeSideFile(sideFilePath(path));
    return failure ? failure : addFork(path, creator, type);
  });
  // Only a file made by this call gets here; an existing one has returned above.
  if (error) unlink(path.c_str());
  return error;
}

}  // namespace

OSErr FSpCreateResFile(const FSSpec* spec, OSType creator, OSType type, std::int16_t) {
  return runResourceCall([&](ThreadResources&) -> OSErr {
    std::string path;
    const OSErr error = pathOfSpec(*spec, &path);
    return error != noErr ? error : createFork(path, creator, type);
  });
}

OSErr FSCreateResourceFile(const FSRef* parent, std::size_t length, const UniChar* name, OSType creator,
                           OSType type) {
  return runResourceCall([&](ThreadResources&) -> OSErr {
    std::string path;
    const OSErr error = pathInFolder(*parent, length, name, &path);
    return error != noErr ? error : createFork(path, creator, type);
  });
}
