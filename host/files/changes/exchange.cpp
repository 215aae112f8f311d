// Two files exchange their contents and keep their names.
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "host/files.h"
#include "host/files/flushing.h"
#include "host/files/items.h"
#include "host/files/side_files.h"
#include "host/files/side_folder_lock.h"
#include "host/files/temporary_files.h"

namespace {

// For volumes that cannot exchange names in one step, such as servers and memory sticks. `oldA` and `oldB`
// are free names beside the files. What cannot be put back stays there.
int exchangeLinks(const char* a, const char* b, const char* oldA, const char* oldB) {
  if (link(a, oldA) != 0) return errno;
  int error = link(b, oldB) == 0 ? 0 : errno;
  if (!error && std::rename(oldB, a) != 0) {
    error = errno;
    unlink(oldB);
  }
  if (error) {
    unlink(oldA);
  } else if (std::rename(oldA, b) != 0) {
    error = errno;
    std::rename(oldA, a);
  }
  return error;
}
int exchangeByMoving(const char* a, const char* b, const char* oldA) {
  if (std::rename(a, oldA) != 0) return errno;
  int error = 0;
  if (std::rename(b, a) != 0) {
    error = errno;
  } else if (std::rename(oldA, b) != 0) {
    error = errno;
    std::rename(a, b);
  }
  if (error) std::rename(oldA, a);
  return error;
}
OSErr exchangeInSteps(const std::string& a, const std::string& b) {
  std::string folder = joinPath(folderOfPath(a), ".exchange-XXXXXX");
  if (!mkdtemp(folder.data())) return errorFromErrno(errno);
  const std::string oldA = folder + "/a", oldB = folder + "/b";
  int error = exchangeLinks(a.c_str(), b.c_str(), oldA.c_str(), oldB.c_str());
  if (error == EPERM || error == EOPNOTSUPP || error == ENOSYS || error == EMLINK) {
    error = exchangeByMoving(a.c_str(), b.c_str(), oldA.c_str());
  }
  rmdir(folder.c_str());
  return error ? errorFromErrno(error) : OSErr{noErr};
}

// One step, so that there is a file under either name at every moment.
OSErr exchangeNames(const std::string& a, const std::string& b) {
  if (renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) == 0) return noErr;
  return errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP ? exchangeInSteps(a, b)
                                                                   : errorFromErrno(errno);
}

// Types and resources go with the data. A file need not have any.
OSErr exchangeSideFiles(const std::string& a, const std::string& b) {
  if (!itemExists(a) && !itemExists(b)) return noErr;
  // Always in the same order, so that two who exchange do not wait for each other.
  const std::string folderA = folderOfPath(a), folderB = folderOfPath(b);
  SideFolderLock first, second;
  OSErr error = first.take(std::min(a, b));
  if (!error && folderA != folderB) error = second.take(std::max(a, b));
  if (error) return error;
  const bool hasA = itemExists(a), hasB = itemExists(b);
  if (hasA && hasB) {
    error = exchangeNames(a, b);
  } else if (hasA != hasB && std::rename((hasA ? a : b).c_str(), (hasA ? b : a).c_str()) != 0) {
    error = errorFromErrno(errno);
  }
  return error;
}

}  // namespace

OSErr FSExchangeObjects(const FSRef* a, const FSRef* b) {
  return withoutExceptions([&]() -> OSErr {
    std::string pathA, pathB;
    if (!a || !b) return paramErr;
    OSErr error = realPath(itemPath(*a), &pathA);
    if (!error) error = realPath(itemPath(*b), &pathB);
    if (error) return error;
    if (pathA == pathB || isNoFile(pathA) || isNoFile(pathB)) return paramErr;
    error = flushFile(pathA);
    if (!error) error = flushFile(pathB);
    const std::string sideA = sideFilePath(pathA), sideB = sideFilePath(pathB);
    const std::set<std::string> folders = foldersOf({pathA, pathB, sideA, sideB});
    if (!error) error = exchangeNames(pathA, pathB);
    if (error) return error;
    // At once: what has a temporary name now would be taken for abandoned by others.
    const auto hold = [&] {
      for (const std::string* path : {&pathA, &pathB}) holdTemporary(*path);
    };
    hold();
    error = withoutExceptions([&] { return exchangeSideFiles(sideA, sideB); });
    if (!error) {
      error = withoutExceptions([&] { return flushFolders(folders); });
      if (error) withoutExceptions([&] { return exchangeSideFiles(sideA, sideB); });
    }
    if (error) {
      exchangeNames(pathA, pathB);  // what belongs together stays together
      hold();
    }
    return error;
  });
}
