#include "tests/support/failing_disk.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>
#include <utility>

#include "host/lasting.h"

namespace {

constexpr off_t sector = 512;  // arrives whole or not at all

// A file that was changed, and what the disk has of it.
struct KnownFile {
  int file;
  std::string onDisk;
};

unsigned lacking = 0;
std::atomic<std::int64_t> room = -1;  // -1: as much as there is

struct Disk {
  bool isWatched = false;
  DiskFailure failure{};
  std::size_t wanted = 0;
  std::string operations;
  std::map<std::pair<dev_t, ino_t>, KnownFile> files;
};
Disk& disk() {
  static Lasting<Disk> disk;  // the calls below cannot tell that memory is short
  return *disk;
}

template <typename Function>
Function* real(Function*, const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

ssize_t writeAt(int file, const void* bytes, std::size_t count, off_t place) {
  static auto* const next = real(pwrite, "pwrite64");
  return next(file, bytes, count, place);
}
int cut(int file, off_t size) {
  static auto* const next = real(ftruncate, "ftruncate64");
  return next(file, size);
}

std::string contentsOf(int file) {
  struct stat status;
  fstat(file, &status);
  std::string bytes(static_cast<std::size_t>(status.st_size), '\0');
  for (std::size_t done = 0; done < bytes.size();) {
    const ssize_t count = pread(file, &bytes[done], bytes.size() - done, static_cast<off_t>(done));
    if (count <= 0) std::abort();
    done += static_cast<std::size_t>(count);
  }
  return bytes;
}

bool isFile(int file) {
  struct stat status;
  return file > STDERR_FILENO && fstat(file, &status) == 0 && S_ISREG(status.st_mode);
}

// Before its first change a file is on the disk as it is.
KnownFile& know(int file) {
  struct stat status;
  fstat(file, &status);
  const auto [found, isNew] = disk().files.try_emplace({status.st_dev, status.st_ino});
  if (isNew) {
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    found->second.file = open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (found->second.file < 0) std::abort();
    found->second.onDisk = contentsOf(found->second.file);
  }
  return found->second;
}

// Which bytes the last operation has changed, and how long it made the file at least or exactly.
struct Change {
  KnownFile* file = nullptr;
  off_t start = 0, end = 0;
  bool isCut = false;
};

[[noreturn]] void endWith(const Change& change) {
  if (change.file) {
    std::string& onDisk = change.file->onDisk;
    const std::string now = contentsOf(change.file->file);
    if (change.isCut) {
      onDisk.resize(now.size());
    } else if (change.start < change.end) {
      off_t start = change.start / sector * sector, end = (change.end + sector - 1) / sector * sector;
      if (disk().failure == DiskFailure::keepsFirstSector) end = start + sector;
      if (disk().failure == DiskFailure::keepsLastSector) start = end - sector;
      const auto from = static_cast<std::size_t>(start);
      const std::size_t to = std::min(static_cast<std::size_t>(end), now.size());
      if (onDisk.size() < to) onDisk.resize(to);
      onDisk.replace(from, to - from, now, from, to - from);
    }
  }
  for (const auto& [id, file] : disk().files) {
    cut(file.file, 0);
    writeAt(file.file, file.onDisk.data(), file.onDisk.size(), 0);
  }
  _exit(endedByDisk);
}

// Whether this operation is the one that fails.
bool isHit(char operation) {
  Disk& all = disk();
  if (!all.isWatched) return false;
  all.operations += operation;
  return all.operations.size() == all.wanted;
}
bool isRefused() { return disk().failure <= DiskFailure::cutsShort; }

int refuse(int error) {
  errno = error;
  return -1;
}

// What happens when the operation that is hit is done.
void end(const Change& change = {}) {
  if (disk().failure == DiskFailure::isLast) _exit(endedByDisk);
  endWith(change);
}

template <typename Write>
ssize_t watchWrite(int file, std::size_t count, off_t place, Write write) {
  if (!disk().isWatched || !isFile(file)) return write(count);
  KnownFile& known = know(file);
  const bool isShort = place / sector == (place + static_cast<off_t>(count) - 1) / sector;
  if (!isHit(isShort ? 'w' : 'W')) return write(count);
  if (disk().failure == DiskFailure::refuses || (isRefused() && count < 2)) return refuse(ENOSPC);
  if (disk().failure == DiskFailure::cutsShort) {
    // The next call, which brings the rest, finds no room.
    ++disk().wanted;
    disk().failure = DiskFailure::refuses;
    return write(count / 2);
  }
  const ssize_t written = write(count);
  end({&known, place, place + written});
  return written;
}

template <typename Operation>
int watch(Operation operation) {
  if (!isHit('r')) return operation();
  if (isRefused()) return refuse(EIO);
  const int result = operation();
  end();
  return result;
}

template <typename Flush>
int watchFlush(int file, Flush flush) {
  if (!disk().isWatched) return flush();
  if (isHit('f')) return isRefused() ? refuse(EIO) : (end(), 0);
  if (!isFile(file)) return flush();
  KnownFile& known = know(file);
  known.onDisk = contentsOf(known.file);
  return 0;  // nobody waits for the real disk
}

}  // namespace

void limitDisk(unsigned lacks) { lacking = lacks; }
void limitRoom(std::int64_t bytes) { room = bytes; }

void (*beforeFlush)() = nullptr;

void failDiskAt(DiskFailure failure, int n) {
  Disk& all = disk();
  all.failure = failure;
  all.wanted = static_cast<std::size_t>(n);
  all.isWatched = true;
}
const std::string& diskOperations() { return disk().operations; }
void losePower() { endWith({}); }

// --- The system calls

ssize_t pwrite(int file, const void* bytes, std::size_t count, off_t place) {
  struct stat status;
  if (lacking & cannotGrow && fstat(file, &status) == 0 &&
      place + static_cast<off_t>(count) > status.st_size + roomLeft) {
    return refuse(ENOSPC);
  }
  return watchWrite(file, count, place, [=](std::size_t size) { return writeAt(file, bytes, size, place); });
}
ssize_t write(int file, const void* bytes, std::size_t count) {
  static auto* const next = real(write, "write");
  if (!disk().isWatched) return next(file, bytes, count);
  return watchWrite(file, count, lseek(file, 0, SEEK_CUR),
                    [=](std::size_t size) { return next(file, bytes, size); });
}
int ftruncate(int file, off_t size) noexcept {
  if (!disk().isWatched) return cut(file, size);
  KnownFile& known = know(file);
  if (!isHit('c')) return cut(file, size);
  if (isRefused()) return refuse(EIO);
  const int result = cut(file, size);
  end({&known, 0, 0, true});
  return result;
}
int fstatvfs(int file, struct statvfs* volume) noexcept {
  static auto* const next = real(fstatvfs, "fstatvfs64");
  const int result = next(file, volume);
  struct stat status;
  if (room < 0 || result != 0 || fstat(file, &status) != 0) return result;
  volume->f_frsize = 1;
  volume->f_bavail = static_cast<fsblkcnt_t>(std::max<std::int64_t>(room - status.st_size, 0));
  return result;
}
int fallocate(int file, int mode, off_t start, off_t size) {
  static auto* const next = real(fallocate, "fallocate64");
  return watch([=] { return next(file, mode, start, size); });
}
int fsync(int file) {
  static auto* const next = real(fsync, "fsync");
  if (beforeFlush) beforeFlush();
  if (lacking & cannotFlush) return 0;
  return watchFlush(file, [=] { return next(file); });
}
int fdatasync(int file) {
  static auto* const next = real(fdatasync, "fdatasync");
  return watchFlush(file, [=] { return next(file); });
}
int rename(const char* from, const char* to) noexcept {
  static auto* const next = real(rename, "rename");
  return watch([=] { return next(from, to); });
}
int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags) noexcept {
  static auto* const next = real(renameat2, "renameat2");
  if (lacking & cannotExchange && flags & RENAME_EXCHANGE) return refuse(EINVAL);
  return watch([=] { return next(fromFolder, from, toFolder, to, flags); });
}
int link(const char* from, const char* to) noexcept {
  static auto* const next = real(link, "link");
  if (lacking & cannotLink) return refuse(EPERM);
  return watch([=] { return next(from, to); });
}
int fchown(int file, uid_t owner, gid_t group) noexcept {
  static auto* const next = real(fchown, "fchown");
  return lacking & cannotGiveAway ? refuse(EINVAL) : next(file, owner, group);
}
int unlink(const char* path) noexcept {
  static auto* const next = real(unlink, "unlink");
  return watch([=] { return next(path); });
}
