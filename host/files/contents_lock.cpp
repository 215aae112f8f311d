#include "host/contents_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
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

// Calls until it answers true, for two seconds at most.
template <typename Try>
void waitFor(Try isDone) {
  constexpr int longest = 2000;
  for (int waited = 0; !isDone() && waited < longest; ++waited) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

}  // namespace

ContentsLock::~ContentsLock() {
  if (file_ < 0) return;
  take(file_, F_UNLCK);  // a child process may have the descriptor too
  close(file_);
}

void ContentsLock::takeForReading(const FSRef& file) {
  file_ = openFile(itemPath(file), O_RDONLY).release();
  waitFor([this] { return file_ < 0 || take(file_, F_RDLCK); });
}

bool ContentsLock::takeForWriting(const FSRef& file) {
  file_ = openFile(itemPath(file), O_RDWR).release();
  return file_ < 0 || take(file_, F_WRLCK);
}

void FolderLock::take(const FSRef& folder) {
  folder_ = open(itemPath(folder).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  waitFor([this] { return folder_ < 0 || flock(folder_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; });
}

void FolderLock::give() {
  if (folder_ < 0) return;
  flock(folder_, LOCK_UN);  // a child process may have the descriptor too
  close(folder_);
  folder_ = -1;
}
