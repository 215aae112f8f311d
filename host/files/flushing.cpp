#include "host/files/flushing.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "host/files/descriptor.h"
#include "host/files/items.h"

OSErr flushFile(const std::string& path) {
  const Descriptor file = openFile(path, O_RDONLY);
  return file && fsync(*file) == 0 ? noErr : errorFromErrno(errno);
}

std::set<std::string> foldersOf(std::initializer_list<std::string> items) {
  std::set<std::string> folders;
  for (const std::string& item : items) folders.insert(folderOfPath(item));
  return folders;
}

OSErr flushFolders(const std::set<std::string>& folders) {
  for (const std::string& path : folders) {
    const Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const bool isDone = !folder || fsync(*folder) == 0 || errno == EINVAL || errno == EOPNOTSUPP;
    if (!isDone) return errorFromErrno(errno);
  }
  return noErr;
}
