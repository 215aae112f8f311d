#include "host/files/permissions.h"

#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

namespace {

constexpr const char* rightsName = "system.posix_acl_access";
constexpr mode_t ofGroup = S_ISUID | S_ISGID | S_IRWXG;

// Only root can give a file away, and in a sandbox nobody.
bool takeGroup(int file, const struct stat& from) {
  constexpr auto sameOwner = static_cast<uid_t>(-1);
  if (fchown(file, from.st_uid, from.st_gid) == 0 || fchown(file, sameOwner, from.st_gid) == 0) return true;
  struct stat now;
  return fstat(file, &now) == 0 && now.st_gid == from.st_gid;
}

// In place of those that the folder gives to what is new in it.
bool takeRights(int file, const std::string& rights) {
  if (rights.empty())
    return fgetxattr(file, rightsName, nullptr, 0) < 0 || fremovexattr(file, rightsName) == 0;
  return fsetxattr(file, rightsName, rights.data(), rights.size(), 0) == 0;
}

std::string attributeOf(const std::string& path, const char* name) {
  const ssize_t size = getxattr(path.c_str(), name, nullptr, 0);
  std::string value(size > 0 ? static_cast<std::size_t>(size) : 0, 0);
  return getxattr(path.c_str(), name, value.data(), value.size()) == size ? value : std::string();
}

OSErr setMode(int file, mode_t mode) {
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

}  // namespace

OSErr takePermissions(int file, const struct stat& from, mode_t ownGroup) {
  mode_t mode = from.st_mode & 07777;
  // What the old group might do is no right of another one.
  if (!takeGroup(file, from)) mode = (mode & ~ofGroup) | ownGroup;
  return setMode(file, mode);
}

std::string singleRights(const std::string& path) { return attributeOf(path, rightsName); }

OSErr takePermissions(int file, const struct stat& from, const std::string& rights) {
  mode_t mode = from.st_mode & 07777;
  // Beside such rights the mode says of the group only what nobody of them may exceed. So they come first.
  if (!takeGroup(file, from) || !takeRights(file, rights)) mode &= ~ofGroup;
  return setMode(file, mode);
}

void takeNotes(int file, const std::string& from) {
  const ssize_t size = listxattr(from.c_str(), nullptr, 0);
  std::string names(size > 0 ? static_cast<std::size_t>(size) : 0, 0);
  if (listxattr(from.c_str(), names.data(), names.size()) != size) return;
  for (std::size_t at = 0; at < names.size(); at = names.find('\0', at) + 1) {
    const char* const name = names.data() + at;
    const std::string value = attributeOf(from, name);
    if (names.compare(at, 5, "user.") == 0) fsetxattr(file, name, value.data(), value.size(), 0);
  }
}
