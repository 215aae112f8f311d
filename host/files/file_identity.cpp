/*
 * Tells files apart by their number on the disk together with a date, since a number can be used
 * again after a file is deleted. The functions differ in whether they follow a link and in what
 * they do where the disk does not know when a file was made.
 */
#include "host/files/file_identity.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "host/files/items.h"
#include "host/files/open_references.h"

static bool readIdentity(const char* path, int flags, struct statx* status) {
  constexpr unsigned fields = STATX_INO | STATX_BTIME | STATX_MTIME;
  return statx(AT_FDCWD, path, flags, fields, status) == 0;
}

FileIdentity identityOf(const std::string& path) {
  struct statx status;
  return readIdentity(path.c_str(), AT_SYMLINK_NOFOLLOW, &status) ? identityFrom(status) : FileIdentity{};
}
FileIdentity identityBehind(const std::string& path) {
  struct statx status;
  return readIdentity(path.c_str(), 0, &status) ? identityFrom(status) : FileIdentity{};
}

FileIdentity identityFrom(const struct statx& status) {
  // Without a date of making, the date of the last writing stands in, so this identity changes
  // when the file is written.
  const struct statx_timestamp& made = status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime;
  return {status.stx_ino, made.tv_sec, made.tv_nsec};
}

bool leadsTo(const std::string& path, const FileIdentity& file) {
  struct statx status;
  if (!readIdentity(path.c_str(), 0, &status)) return false;
  return status.stx_mask & STATX_BTIME ? identityFrom(status) == file : status.stx_ino == file.number;
}

FileIdentity identityOf(const FSRef& file) {
  struct statx status;
  if (!readIdentity(itemPath(file).c_str(), AT_SYMLINK_NOFOLLOW, &status)) return {};
  // Here the date is left out instead, so that writing does not change the identity.
  return status.stx_mask & STATX_BTIME ? identityFrom(status) : FileIdentity{status.stx_ino};
}

FileThere::FileThere(const FSRef& item) {
  struct stat there;
  if (stat(itemPath(item).c_str(), &there) != 0) return;
  disk_ = there.st_dev;
  number_ = there.st_ino;
}
bool FileThere::isOpenAs(std::int16_t reference) const {
  // A number of 0 matches no open file.
  const auto file = number_ ? findOpenFile(reference) : nullptr;
  return file && file->is(disk_, number_);
}
