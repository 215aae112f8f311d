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
  std::string name() const { return name_ + extension_; }
  bool isCut() const { return name_.size() >= shortestName || extension_.size() >= shortestExtension; }
  bool isCalled(const std::string& name) const {
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    return isOrBegins(name_, name.substr(0, dot), shortestName) &&
           isOrBegins(extension_, name.substr(dot), shortestExtension);
  }

 private:
  static constexpr std::size_t shortestName = 39, shortestExtension = 15;  // of those that were cut

  static bool isOrBegins(const std::string& part, const std::string& whole, std::size_t shortestCut) {
    return part == whole || (part.size() >= shortestCut && whole.starts_with(part));
  }

  std::string name_, extension_;
};

// `only` is where it lies, unless several may be meant.
bool findFormer(const std::string& path, struct stat* found, std::string* rights, std::string* only) {
  const Former former(lastPart(path));
  const std::string folder = folderOfPath(path);
  bool isFound = false;
  const auto take = [&](const std::string& name) {
    struct stat status;
    const std::string one = joinPath(folder, name);
    if (stat(one.c_str(), &status) != 0) return;
    const std::string its = singleRights(one);
    if (isFound) status.st_mode &= found->st_mode;  // it may be either
    if (isFound && its != *rights) status.st_mode &= ~mode_t{S_IRWXG};
    *found = status;
    *rights = its;
    *only = isFound ? std::string() : one;
    isFound = true;
  };
  if (!former) return false;
  if (!former.isCut()) {
    take(former.name());
    return isFound;
  }
  FolderNames names(folder);
  while (const char* const name = names.next()) {
    if (former.isCalled(name)) take(name);
  }
  return isFound;
}

}  // namespace

Descriptor makeNewFile(const std::string& path) {
  struct stat former;
  std::string rights, only;
  const bool hasFormer = findFormer(path, &former, &rights, &only);
  Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, hasFormer ? 0600 : 0666));
  if (file && hasFormer) {
    if (!only.empty()) takeNotes(*file, only);
    former.st_mode |= S_IRUSR | S_IWUSR;     // it is yet to be written
    takePermissions(*file, former, rights);  // what cannot be given stays with the owner
  }
  return file;
}
