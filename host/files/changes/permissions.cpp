#include "host/files/permissions.h"

#include <unistd.h>

#include <cerrno>

OSErr takePermissions(int file, const struct stat& from, mode_t ownGroup) {
  // Only root can give a file away, and in a sandbox nobody. What the old group might do is no right of
  // another one.
  constexpr auto sameOwner = static_cast<uid_t>(-1);
  mode_t mode = from.st_mode & 07777;
  if (fchown(file, from.st_uid, from.st_gid) != 0 && fchown(file, sameOwner, from.st_gid) != 0) {
    mode = (mode & ~mode_t{S_ISUID | S_ISGID | S_IRWXG}) | ownGroup;
  }
  // Phones and some servers have no permissions.
  if (fchmod(file, mode) == 0 || errno == EOPNOTSUPP || errno == ENOSYS) return noErr;
  const OSErr error = errorFromErrno(errno);
  // On some disks, such as memory sticks that root has mounted, each file belongs to somebody else, and has
  // the same permissions.
  constexpr mode_t reading = S_IRUSR | S_IRGRP | S_IROTH, writing = S_IWUSR | S_IWGRP | S_IWOTH;
  struct stat now;
  const bool allowsMore = fstat(file, &now) != 0 || now.st_mode & ~mode & (reading | writing);
  return error == permErr && !allowsMore ? noErr : error;
}
