#include "host/contents_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "host/files/descriptor.h"
#include "host/files/items.h"
#include "host/files/open_references.h"

namespace {

// False when somebody else has it.
bool take(int file, short type) {
  struct flock lock = contentsLock(type);
  return fcntl(file, F_OFD_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES);
}

// Calls until it answers true, for so many milliseconds at most.
template <typename Try>
void waitFor(int longest, Try isDone) {
  for (int waited = 0; !isDone() && waited < longest; ++waited) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

// Whether the host opened it: nobody else says of a plain file that he would not wait for it.
bool isHosts(const std::filesystem::path& descriptor) {
  const int flags = fcntl(std::atoi(descriptor.filename().c_str()), F_GETFL);
  return flags < 0 || flags & O_NONBLOCK;
}

// A lease would tell as well, but not as long as the host has the file open for writing.
bool writes(const std::filesystem::path& process, const std::string& path, bool isThisProgram) {
  std::error_code error;
  std::filesystem::directory_iterator file(process / "fd", error);
  for (; !error && file != std::filesystem::directory_iterator(); file.increment(error)) {
    struct stat link;
    std::error_code isGone;
    if (lstat(file->path().c_str(), &link) == 0 && link.st_mode & S_IWUSR &&
        std::filesystem::read_symlink(file->path(), isGone) == path &&
        !(isThisProgram && isHosts(file->path()))) {
      return true;
    }
  }
  return false;
}

}  // namespace

ContentsLock::~ContentsLock() {
  if (file_ < 0) return;
  take(file_, F_UNLCK);  // a child process may have the descriptor too
  close(file_);
}

void ContentsLock::takeForReading(const FSRef& file) {
  file_ = openFile(itemPath(file).c_str(), O_RDONLY).release();
  constexpr int longest = 2'000;
  waitFor(longest, [this] { return file_ < 0 || take(file_, F_RDLCK); });
}

bool ContentsLock::takeForWriting(const FSRef& file) {
  file_ = openFile(itemPath(file).c_str(), O_RDWR).release();
  return file_ < 0 || take(file_, F_WRLCK);
}

bool isWrittenByOthers(const FSRef& file) {
  std::string path;
  if (realPath(itemPath(file), &path) != noErr) return false;
  const std::string own = std::to_string(getpid());
  std::error_code error;
  std::filesystem::directory_iterator process("/proc", error);
  for (; !error && process != std::filesystem::directory_iterator(); process.increment(error)) {
    const std::string number = process->path().filename();
    if (number[0] >= '1' && number[0] <= '9' && writes(process->path(), path, number == own)) return true;
  }
  return false;
}

void FolderLock::take(const FSRef& folder, int longest) {
  folder_ = open(itemPath(folder).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  waitFor(longest,
          [this] { return folder_ < 0 || flock(folder_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; });
}

void FolderLock::give() {
  if (folder_ < 0) return;
  flock(folder_, LOCK_UN);  // a child process may have the descriptor too
  close(folder_);
  folder_ = -1;
}
