#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "host/files.h"
#include "host/files/descriptor.h"
#include "host/files/items.h"
#include "host/files/side_files.h"

namespace {

// One step, so that there is a file under either name at every moment.
OSErr exchangeNames(const std::string& a, const std::string& b) {
  return renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) == 0 ? noErr
                                                                                   : errorFromErrno(errno);
}

// Types and resources go with the data. A file need not have any.
OSErr exchangeSideFiles(const std::string& a, const std::string& b) {
  const bool hasA = itemExists(a), hasB = itemExists(b);
  if (hasA && hasB) return exchangeNames(a, b);
  if (!hasA && !hasB) return noErr;
  const std::string& from = hasA ? a : b;
  const std::string& to = hasA ? b : a;
  if (const OSErr error = makeSideFolder(to)) return error;
  if (std::rename(from.c_str(), to.c_str()) != 0) return errorFromErrno(errno);
  rmdir(folderOfPath(from).c_str());  // fails when others are left
  return noErr;
}

OSErr putOnDisk(const std::string& path) {
  const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  return file && fsync(*file) == 0 ? noErr : errorFromErrno(errno);
}

}  // namespace

OSErr FSExchangeObjects(const FSRef* a, const FSRef* b) {
  std::string pathA, pathB;
  if (!a || !b) return paramErr;
  OSErr error = realPath(itemPath(*a), &pathA);
  if (!error) error = realPath(itemPath(*b), &pathB);
  if (error) return error;
  if (pathA == pathB || isFolder(pathA) || isFolder(pathB)) return paramErr;
  error = putOnDisk(pathA);
  if (!error) error = putOnDisk(pathB);
  if (!error) error = exchangeNames(pathA, pathB);
  return error ? error : exchangeSideFiles(sideFilePath(pathA), sideFilePath(pathB));
}
