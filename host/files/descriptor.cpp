#include "host/files/descriptor.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

Descriptor openFile(const std::string& path, int flags, unsigned permissions) {
  struct stat status;
  const bool isOther = stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode);
  // It may have been exchanged since.
  constexpr int withoutWaiting = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
  Descriptor file(isOther ? -1 : open(path.c_str(), flags | withoutWaiting, permissions));
  if (isOther || (file && (fstat(*file, &status) != 0 || !S_ISREG(status.st_mode)))) {
    errno = EINVAL;
    return Descriptor();
  }
  return file;
}
