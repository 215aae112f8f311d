/*
 * Writes a new version of a file beside the old one and then renames it over the target, so that
 * the name leads to the old file until the new one is whole. begin makes the temporary file, write
 * appends to it, and takePlace flushes and renames it. While path_ is set the temporary file is
 * still there, and the destructor removes it.
 */
#include "host/files/replacement.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "host/files/flushing.h"
#include "host/files/items.h"
#include "host/files/temporary_files.h"

#include "host/files/permissions.h"

namespace {

// Created exclusively, so that nobody can have put something else there.
Descriptor createBeside(const std::string& target, mode_t mode, std::string* path) {
  const std::string folder = folderOfPath(target);
  removeAbandoned(folder);
  for (;;) {
    const auto mark = uniqueMark();
    *path = joinPath(folder, ".new " + std::string(mark.begin(), mark.end()));
    Descriptor file(open(path->c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    // A failed open ends the loop too, with its reason in errno for begin. Only a file that was
    // made but could not be locked leads to another round and a new mark.
    if (!file || lockTemporary(file, *path)) return file;
  }
}

}  // namespace

OSErr Replacement::begin(const std::string& path, bool followLink, const std::string& like) {
  target_ = path;
  std::error_code missing;
  if (const auto real = std::filesystem::canonical(path, missing); followLink && !missing) target_ = real;
  struct stat old;
  const auto isFile = [&](const std::string& one) {
    return lstat(one.c_str(), &old) == 0 && S_ISREG(old.st_mode);
  };
  // A link can lead to a pipe or a device, which has no place that a file could take.
  const bool isOther = followLink && stat(target_.c_str(), &old) == 0 && !S_ISREG(old.st_mode);
  if (isOther || isNoFile(target_)) return paramErr;
  const std::string& model = isFile(like) ? like : target_;
  // Asked again for what it leaves in old: the permissions below must come from the status of
  // whichever file became the model.
  const bool hasModel = isFile(model);
  // Whoever opens it before it has its permissions could read all that is written later.
  file_ = createBeside(target_, hasModel || isSecret_ ? 0600 : 0666, &path_);
  if (!file_) {
    const OSErr error = errorFromErrno(errno);
    path_.clear();
    return error;
  }
  takeNotes(*file_, target_);
  if (isSecret_) old.st_mode = S_IRUSR | S_IWUSR;
  return hasModel ? takePermissions(*file_, old, singleRights(model)) : OSErr{noErr};
}

OSErr Replacement::write(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(*file_, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return errorFromErrno(errno);
    // The system may take less than it was given: of 10 bytes with 4 written, the next round
    // offers the last 6.
    bytes.remove_prefix(static_cast<std::size_t>(written));
  }
  return noErr;
}

OSErr Replacement::takePlace() {
  const std::set<std::string> folder = foldersOf({target_});
  // The data must be on the disk before the name changes, or a power failure could leave the name
  // with an incomplete file.
  if (!isFlushed(fsync(*file_)) || std::rename(path_.c_str(), target_.c_str()) != 0)
    return errorFromErrno(errno);
  path_.clear();
  return flushFolders(folder);
}

Replacement::~Replacement() {
  if (!path_.empty()) std::remove(path_.c_str());
}
