#include "host/files/new_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "host/files/folder_names.h"
#include "host/files/items.h"
#include "host/files/permissions.h"

namespace {

// ".clip 0123ABCD.mov" is written for "clip.mov". Of a long name it has only the beginning.
class Former {
 public:
  explicit Former(const std::string& hidden) {
    const std::size_t last = hidden.rfind('.'), dot = last == 0 ? hidden.size() : last,
                      blank = hidden.rfind(' ', dot);
    constexpr std::size_t shortestMark = 8;
    if (hidden[0] != '.' || blank == hidden.npos || dot - blank <= shortestMark ||
        hidden.find_first_not_of("0123456789ABCDEF", blank + 1) < dot) {
      return;
    }
    name_ = hidden.substr(1, blank - 1);
    extension_ = hidden.substr(dot);
  }

  explicit operator bool() const { return !name_.empty(); }
  bool isCalled(const std::string& name) const {
    constexpr std::size_t shortestCut = 40;
    return name == name_ + extension_ ||
           (name_.size() >= shortestCut && name.starts_with(name_) && name.ends_with(extension_));
  }

 private:
  std::string name_, extension_;
};

bool findFormer(const std::string& path, struct stat* found) {
  const Former former(lastPart(path));
  const std::string folder = folderOfPath(path);
  bool isFound = false;
  if (!former) return false;
  FolderNames names(folder);
  while (const char* const name = names.next()) {
    struct stat status;
    if (!former.isCalled(name) || stat(joinPath(folder, name).c_str(), &status) != 0) continue;
    if (isFound) status.st_mode &= found->st_mode;  // it may be either
    *found = status;
    isFound = true;
  }
  return isFound;
}

}  // namespace

Descriptor makeNewFile(const std::string& path) {
  struct stat former;
  const bool hasFormer = findFormer(path, &former);
  Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, hasFormer ? 0600 : 0666));
  if (file && hasFormer) {
    former.st_mode |= S_IRUSR | S_IWUSR;  // it is yet to be written
    takePermissions(*file, former);       // what cannot be given stays with the owner
  }
  return file;
}
