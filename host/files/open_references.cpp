/*
 * Gives open files 16-bit numbers in one table under a mutex, and keeps other writers away with
 * locks on single bytes from offset 2^62 on. Whoever looks up a file gets a shared pointer, so it
 * stays alive after the mutex is released, even when another thread takes its number out. The byte
 * says which lock is meant: 0 and 1 for the right to write each fork, 2 for the contents, 3 for
 * temporary files.
 */
#include "host/files/open_references.h"

#include <sys/stat.h>

#include <cerrno>
#include <map>

#include "host/lasting.h"
#include "host/mutex.h"

namespace {

struct OpenFiles {
  Mutex mutex;
  std::map<std::int16_t, std::shared_ptr<OpenFile>> files GUARDED_BY(mutex);
  std::int16_t last GUARDED_BY(mutex) = 0;
};

OpenFiles& openFiles() {
  static Lasting<OpenFiles> table;  // other threads may use it while the process ends
  return *table;
}

// Each is a lock on one byte, far behind the end of any file. It belongs to the descriptor, so that it keeps
// out others of this process too.
struct flock lockOnByte(off_t byte, short type) {
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = (off_t{1} << 62) + byte;
  lock.l_len = 1;
  return lock;
}
struct flock rightOf(bool resourceFork) {
  return lockOnByte(resourceFork, F_WRLCK);
}

}  // namespace

struct flock contentsLock(short type) {
  return lockOnByte(2, type);
}

struct flock temporaryLock() {
  return lockOnByte(3, F_WRLCK);
}

std::int16_t addOpenFile(std::shared_ptr<OpenFile> file) {
  OpenFiles& table = openFiles();
  const Lock lock(table.mutex);
  constexpr std::int16_t highest = 0x7FFF;
  if (table.files.size() == highest) return 0;
  // Goes on from the last number given, so that a closed one rests: after 5, with 6 still open,
  // comes 7, and after 32767 comes 1. The check above leaves at least one number free, so the loop
  // ends.
  do {
    table.last = table.last == highest ? 1 : static_cast<std::int16_t>(table.last + 1);
  } while (table.files.count(table.last));
  table.files.emplace(table.last, std::move(file));
  return table.last;
}

std::shared_ptr<OpenFile> findOpenFile(std::int16_t reference) {
  OpenFiles& table = openFiles();
  const Lock lock(table.mutex);
  const auto found = table.files.find(reference);
  return found == table.files.end() ? nullptr : found->second;
}

std::shared_ptr<OpenFile> removeOpenFile(std::int16_t reference) {
  OpenFiles& table = openFiles();
  const Lock lock(table.mutex);
  // The node is empty for an unknown number. Otherwise the answer shares the file before the node
  // goes, so that its destructor cannot run here under the mutex.
  const auto node = table.files.extract(reference);
  return node ? node.mapped() : nullptr;
}

std::vector<std::shared_ptr<OpenFile>> allOpenFiles() {
  OpenFiles& table = openFiles();
  const Lock lock(table.mutex);
  std::vector<std::shared_ptr<OpenFile>> files;
  for (const auto& [reference, file] : table.files) files.push_back(file);
  return files;
}

WritingRight::~WritingRight() {
  if (!file_) return;
  // Start 0 and length 0 mean all bytes up to the largest offset, so the one far behind the end is
  // among them.
  struct flock all {};
  all.l_type = F_UNLCK;
  all.l_whence = SEEK_SET;
  fcntl(*file_, F_OFD_SETLK, &all);
}

OSErr WritingRight::take(const std::string& path, bool resourceFork, WritingRight* right) {
  // A write lock needs a descriptor that is open for writing, so a file that is read-only for the
  // caller fails here.
  Descriptor file = openFile(path.c_str(), O_RDWR);
  if (!file) return errorFromErrno(errno);
  struct flock lock = rightOf(resourceFork);
  // A file system without locks leaves the user as the only guard.
  if (fcntl(*file, F_OFD_SETLK, &lock) != 0 && (errno == EAGAIN || errno == EACCES)) return permErr;
  right->file_ = std::move(file);
  return noErr;
}

bool WritingRight::isFor(const struct stat& file) const {
  struct stat own;
  return fstat(*file_, &own) == 0 && own.st_dev == file.st_dev && own.st_ino == file.st_ino;
}

bool WritingRight::isTaken(const char* path, bool resourceFork) {
  const Descriptor file = openFile(path, O_RDONLY);
  // The kernel overwrites this with a lock that is in the way, or sets F_UNLCK when there is none;
  // nothing is taken by asking.
  struct flock lock = rightOf(resourceFork);
  return file && fcntl(*file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}
