#include "host/files/new_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "host/files/folder_names.h"
#include "host/files/items.h"
#include "host/files/permissions.h"
#include "host/files/temporary_files.h"

namespace {

// The file whose place a temporary one is to take. Of long names and extensions that has only the beginning.
class Former {
 public:
  explicit Former(const std::string& hidden) {
    const std::size_t mark = placeOfMark(hidden);
    if (mark == hidden.npos) return;
    name_ = hidden.substr(1, mark - 2);
    extension_ = hidden.substr(mark + markSize);
  }

  explicit operator bool() const { return !name_.empty() || !extension_.empty(); }
  bool isCalled(const std::string& name) const {
    constexpr std::size_t shortestName = 39, shortestExtension = 15;  // of those that were cut
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    return isOrBegins(name_, name.substr(0, dot), shortestName) &&
           isOrBegins(extension_, name.substr(dot), shortestExtension);
  }

 private:
  static bool isOrBegins(const std::string& part, const std::string& whole, std::size_t shortestCut) {
    return part == whole || (part.size() >= shortestCut && whole.starts_with(part));
  }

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
