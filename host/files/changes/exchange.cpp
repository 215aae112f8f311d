// Two files exchange their contents and keep their names.
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "host/file_moves.h"
#include "host/files/flushing.h"
#include "host/files/items.h"
#include "host/files/replaced_path.h"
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
// Where there are no links either, the names can only be moved. Then there is nothing under `b` for a moment.
constexpr OSErr canOnlyMove = 1;
OSErr exchangeInSteps(const std::string& a, const std::string& b, bool mayMove) {
  std::string folder = joinPath(folderOfPath(a), ".exchange-XXXXXX");
  if (!mkdtemp(folder.data())) return errorFromErrno(errno);
  const std::string oldA = folder + "/a", oldB = folder + "/b";
  int error = exchangeLinks(a.c_str(), b.c_str(), oldA.c_str(), oldB.c_str());
  const bool hasNoLinks = error == EPERM || error == EOPNOTSUPP || error == ENOSYS || error == EMLINK;
  // What programs replace is `b`. When one is killed here, that must not lie under the other's temporary name.
  if (hasNoLinks && mayMove) error = exchangeByMoving(b.c_str(), a.c_str(), oldB.c_str());
  rmdir(folder.c_str());
  if (hasNoLinks && !mayMove) return canOnlyMove;
  return error ? errorFromErrno(error) : OSErr{noErr};
}

// One step, so that there is a file under either name at every moment.
OSErr exchangeNames(const std::string& a, const std::string& b, bool mayMove = true) {
  if (renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) == 0) return noErr;
  return errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP ? exchangeInSteps(a, b, mayMove)
                                                                   : errorFromErrno(errno);
}

// Types and resources go with the data. A file need not have any. Whoever replaces a file drops those of the old one.
OSErr exchangeSideFiles(const std::string& a, const std::string& b, bool replaces = false) {
  if (!itemExists(a) && !itemExists(b)) return noErr;
  // Always in the same order, so that two who exchange do not wait for each other.
  const std::string folderA = folderOfPath(a), folderB = folderOfPath(b);
  SideFolderLock first, second;
  OSErr error = first.take(std::min(a, b));
  if (!error && folderA != folderB) error = second.take(std::max(a, b));
  if (error) return error;
  const bool hasA = itemExists(a), hasB = itemExists(b);
  if (hasA && hasB && !replaces) return exchangeNames(a, b);
  const bool isDropped = replaces && !hasA && hasB;
  const int result = isDropped ? unlink(b.c_str())
                     : hasA    ? std::rename(a.c_str(), b.c_str())
                     : hasB    ? std::rename(b.c_str(), a.c_str())
                               : 0;
  return result == 0 ? OSErr{noErr} : errorFromErrno(errno);
}

// What a link leads to has not changed.
OSErr flushUnlessLink(const std::string& path) {
  return std::filesystem::is_symlink(path) ? OSErr{noErr} : flushFile(path);
}

OSErr exchangeObjects(const FSRef* a, const FSRef* b, bool mayMove) {
  return withoutExceptions([&]() -> OSErr {
    std::string pathA, pathB;
    if (!a || !b) return paramErr;
    OSErr error = replacedPath(itemPath(*a), &pathA);
    if (!error) error = replacedPath(itemPath(*b), &pathB);
    if (error) return error;
    if (pathA == pathB || isNoFile(pathA) || isNoFile(pathB)) return paramErr;
    error = flushUnlessLink(pathA);
    if (!error) error = flushUnlessLink(pathB);
    const std::string sideA = sideFileBeside(pathA), sideB = sideFileBeside(pathB);
    const std::set<std::string> folders = foldersOf({pathA, pathB, sideA, sideB});
    if (!error) error = exchangeNames(pathA, pathB, mayMove);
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

// The new file, which is on the disk, goes over the old one.
OSErr moveOver(const FSRef& made, const FSRef& old) {
  std::string from, to;
  OSErr error = realPath(itemPath(made), &from);
  if (!error) error = replacedPath(itemPath(old), &to);
  if (error) return error;
  const std::string sideFrom = sideFileBeside(from), sideTo = sideFileBeside(to);
  const std::set<std::string> folders = foldersOf({from, to, sideFrom, sideTo});
  if (std::rename(from.c_str(), to.c_str()) != 0) return errorFromErrno(errno);
  holdTemporary(from);  // nothing is there any more
  error = exchangeSideFiles(sideFrom, sideTo, true);
  return error ? error : flushFolders(folders);
}

}  // namespace

OSErr FSExchangeObjects(const FSRef* a, const FSRef* b) { return exchangeObjects(a, b, true); }

OSErr FSReplaceObject(const FSRef* made, const FSRef* old) {
  const OSErr error = exchangeObjects(made, old, false);
  return error == canOnlyMove ? withoutExceptions([&] { return moveOver(*made, *old); }) : error;
}
