#include "host/files/descriptor.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/select.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

namespace {

// Linux lets a program open this many files until it asks for more, since `select` knows no higher numbers. A film can
// have more clips than that. So where many are open, files lie above, and the program has the lower numbers for itself.
constexpr int selectable = FD_SETSIZE, fewEnough = selectable / 2;

// False at the highest limit, and where the program has chosen a lower one than the usual.
bool allowMoreFiles() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur < rlim_t{selectable} ||
      limit.rlim_cur >= limit.rlim_max)
    return false;
  limit.rlim_cur = std::min(2 * limit.rlim_cur, limit.rlim_max);
  return setrlimit(RLIMIT_NOFILE, &limit) == 0;
}

}  // namespace

int Descriptor::outOfTheWay(int number) {
  // A program without standard error still writes there, and a film with that number would have it in its place.
  const bool isStandard = number <= STDERR_FILENO;
  if (number < 0 || (!isStandard && number < fewEnough) || number >= selectable) return number;
  int other = -1;
  do {
    other = fcntl(number, F_DUPFD_CLOEXEC, isStandard ? STDERR_FILENO + 1 : selectable);
  } while (other < 0 && allowMoreFiles());
  if (other < 0) return number;
  close(number);
  return other;
}

Descriptor openFile(const char* path, int flags, unsigned permissions) {
  struct stat status;
  const bool isOther = stat(path, &status) == 0 && !S_ISREG(status.st_mode);
  // It may have been exchanged since.
  constexpr int withoutWaiting = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
  Descriptor file(isOther ? -1 : open(path, flags | withoutWaiting, permissions));
  if (isOther || (file && (fstat(*file, &status) != 0 || !S_ISREG(status.st_mode)))) {
    errno = EINVAL;
    return Descriptor();
  }
  return file;
}
