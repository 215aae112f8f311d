/*
 * Waits until files and the folders that name them are on the disk, and turns failures into OSErr.
 */
#include "host/files/flushing.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "host/files/descriptor.h"
#include "host/files/items.h"

// Reads errno, so it must be called straight after the flush that gave the result.
bool isFlushed(int result) { return result == 0 || errno == EINVAL || errno == EOPNOTSUPP; }

OSErr flushFile(const std::string& path) {
  const Descriptor file = openFile(path.c_str(), O_RDONLY);
  return file && isFlushed(fsync(*file)) ? noErr : errorFromErrno(errno);
}

std::set<std::string> foldersOf(std::initializer_list<std::string> items) {
  std::set<std::string> folders;
  // Two items in one folder give one entry, which is flushed once.
  for (const std::string& item : items) folders.insert(folderOfPath(item));
  return folders;
}

OSErr flushFolders(const std::set<std::string>& folders) {
  for (const std::string& path : folders) {
    const Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder && !isFlushed(fsync(*folder))) return errorFromErrno(errno);
  }
  return noErr;
}
