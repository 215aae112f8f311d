#include "host/files/file_identity.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "host/files/items.h"

FileIdentity identityOf(const std::string& path) {
  struct statx status;
  constexpr unsigned fields = STATX_INO | STATX_BTIME | STATX_MTIME;
  const bool isThere = statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, fields, &status) == 0;
  return isThere ? identityFrom(status) : FileIdentity{};
}

FileIdentity identityFrom(const struct statx& status) {
  const struct statx_timestamp& made = status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime;
  return {status.stx_ino, made.tv_sec, made.tv_nsec};
}

FileIdentity identityOf(const FSRef& file) { return identityOf(itemPath(file)); }
