/*
 * Defines system calls such as pwrite, fsync and rename anew, so that the program's calls arrive
 * here first, and passes them on to the real ones. Once failDiskAt has switched the watch on,
 * operations that change files or names add a letter to a log, and the one that brings the log to
 * the wanted length meets the failure. Beside the real files, the shared Disk keeps what would
 * have survived: flushed contents, ranges still waiting and ways to undo changes of names. When
 * the power goes, endWith puts the real files into that state and ends the process.
 */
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
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "tests/support/host_folder.h"

#include "host/lasting.h"

namespace {

namespace fs = std::filesystem;

constexpr off_t sector = 512;  // arrives whole or not at all

// A file that was changed, what the disk has of it, and what it would get with the next flush.
struct KnownFile {
  // A descriptor of its own, opened by know, which still works when the program has closed its
  // file.
  int file;
  std::string onDisk;
  // Start and end of each write since the last flush, the end not included.
  std::vector<std::pair<off_t, off_t>> waiting;
};

// A name that was changed in a folder which was not flushed since.
struct ChangedName {
  std::pair<dev_t, ino_t> folder;
  std::function<void()> undo;
};

unsigned lacking = 0;
std::uint64_t renumbered = 0;
std::atomic<std::int64_t> room = -1;  // -1: as much as there is

struct Disk {
  bool isWatched = false;
  DiskFailure failure{};
  // The length of operations at which the failure comes. 0 never matches, since isHit adds its
  // letter before it compares.
  std::size_t wanted = 0;
  std::string operations;
  std::map<std::pair<dev_t, ino_t>, KnownFile> files;
  std::vector<ChangedName> names;
};
Disk& disk() {
  static Lasting<Disk> disk;  // the calls below cannot tell that memory is short
  return *disk;
}

// Finds the next definition behind the one in this program; a plain call would come back here. The
// first parameter only lends its type.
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
    // Half a file must not pass for the state of the disk.
    if (count <= 0) std::abort();
    done += static_cast<std::size_t>(count);
  }
  return bytes;
}

bool isFile(int file) {
  struct stat status;
  // The standard streams don't count, even when they are redirected to a file.
  return file > STDERR_FILENO && fstat(file, &status) == 0 && S_ISREG(status.st_mode);
}

// Before its first change a file is on the disk as it is.
KnownFile& know(int file) {
  struct stat status;
  fstat(file, &status);
  // Device and inode are the key, so several descriptors of one file share one entry.
  const auto [found, isNew] = disk().files.try_emplace({status.st_dev, status.st_ino});
  if (isNew) {
    // Opening by this path also works for a file that has lost its name, and gives the right to
    // write that endWith needs even if the caller's descriptor can only read.
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    found->second.file = open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (found->second.file < 0) std::abort();
    found->second.onDisk = contentsOf(found->second.file);
  }
  return found->second;
}

std::pair<dev_t, ino_t> idOf(const std::string& path) {
  struct stat status {};
  stat(path.c_str(), &status);
  return {status.st_dev, status.st_ino};
}

void noteName(const char* path, std::function<void()> undo) {
  // The folder is kept by device and inode, since a flush brings a descriptor and no path.
  disk().names.push_back({idOf(fs::path(path).parent_path()), std::move(undo)});
}

// A second name for what is about to lose its own; empty when there is nothing.
std::string keep(const char* path) {
  // The real link, so that this one is neither logged nor refused. Hard links can't leave their
  // volume: the scratch folder has to be on that of the path, or nothing is kept.
  static auto* const next = real(link, "link");
  static int count = 0;
  const std::string kept =
      scratchFolder() / ("kept-" + std::to_string(getpid()) + '-' + std::to_string(++count));
  return next(path, kept.c_str()) == 0 ? kept : std::string();
}
// Unless a new file has the name, which the disk has got with its contents.
void putBack(const std::string& kept, const std::string& path) {
  static auto* const next = real(link, "link");
  if (!kept.empty()) next(kept.c_str(), path.c_str());
}

void loseNames() {
  std::vector<ChangedName>& names = disk().names;
  // Backwards, since each undo expects the names as its change left them: after a to b and b to c,
  // c must become b before b can become a.
  for (; !names.empty(); names.pop_back()) names.back().undo();
}

// Which bytes the last operation has changed, and how long it made the file at least or exactly.
struct Change {
  KnownFile* file = nullptr;
  off_t start = 0, end = 0;
  bool isCut = false, isName = false;
};

[[noreturn]] void endWith(const Change& change) {
  if (change.file) {
    std::string& onDisk = change.file->onDisk;
    // The real file already has the operation that was hit; its part is copied from here before
    // the file is set back.
    const std::string now = contentsOf(change.file->file);
    if (change.isCut) {
      onDisk.resize(now.size());
    } else if (change.start < change.end) {
      // Widens the range to whole sectors. A write from 700 to 1300 becomes 512 to 1536; the first
      // sector alone is 512 to 1024, the last one 1024 to 1536.
      off_t start = change.start / sector * sector, end = (change.end + sector - 1) / sector * sector;
      if (disk().failure == DiskFailure::keepsFirstSector) end = start + sector;
      if (disk().failure == DiskFailure::keepsLastSector) start = end - sector;
      const auto from = static_cast<std::size_t>(start);
      // The last sector may reach beyond the end of the file, which has no bytes there to copy.
      const std::size_t to = std::min(static_cast<std::size_t>(end), now.size());
      if (onDisk.size() < to) onDisk.resize(to);
      onDisk.replace(from, to - from, now, from, to - from);
    }
  }
  if (!change.isName) loseNames();
  for (const auto& [id, file] : disk().files) {
    // Cut to nothing first, or a longer file would keep its unflushed tail. Both calls go to the
    // real functions and so are not logged.
    cut(file.file, 0);
    writeAt(file.file, file.onDisk.data(), file.onDisk.size(), 0);
  }
  // Runs no destructors and writes out no buffers, which could change the files again.
  _exit(endedByDisk);
}

// Whether this operation is the one that fails.
bool isHit(char operation) {
  Disk& all = disk();
  if (!all.isWatched) return false;
  all.operations += operation;
  return all.operations.size() == all.wanted;
}
// Relies on the order of DiskFailure: up to cutsShort the program lives on, behind it the process
// ends.
bool isRefused() { return disk().failure <= DiskFailure::cutsShort; }

int refuse(int error) {
  errno = error;
  return -1;
}

// What happens when the operation that is hit is done.
void end(const Change& change = {}) {
  // Here the files stay as they are, with all that was never flushed. Neither way returns to the
  // caller.
  if (disk().failure == DiskFailure::isLast) _exit(endedByDisk);
  endWith(change);
}

template <typename Write>
ssize_t watchWrite(int file, std::size_t count, off_t place, Write write) {
  if (!disk().isWatched || !isFile(file)) return write(count);
  KnownFile& known = know(file);
  const auto note = [&](ssize_t written) {
    // Only the bytes that were really written wait for a flush, which may be fewer than asked for.
    if (written > 0) known.waiting.emplace_back(place, place + written);
    return written;
  };
  // Compares the sectors of the first and the last byte: 12 bytes at 500 end with byte 511 and are
  // short, 13 are not.
  const bool isShort = place / sector == (place + static_cast<off_t>(count) - 1) / sector;
  if (!isHit(isShort ? 'w' : 'W')) return note(write(count));
  // A single byte has no half to write, so cutsShort refuses it whole.
  if (disk().failure == DiskFailure::refuses || (isRefused() && count < 2)) return refuse(ENOSPC);
  if (disk().failure == DiskFailure::cutsShort) {
    // The next call, which brings the rest, finds no room.
    ++disk().wanted;
    disk().failure = DiskFailure::refuses;
    return note(write(count / 2));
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
  // Marks a change of names, so that endWith keeps it and those before it. Unflushed contents are
  // lost all the same.
  end({.isName = true});
  return result;
}

template <typename Flush>
int watchFlush(int file, Flush flush) {
  Disk& all = disk();
  if (!all.isWatched) {
    // What a test writes need not outlive the machine, and real flushes would take most of the time.
    struct stat status {};
    const bool isStored = fstat(file, &status) == 0 && (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode));
    return isStored ? 0 : flush();
  }
  const bool isHitNow = isHit('f');
  // The change is empty: a flush during which the power goes has brought nothing to the disk.
  if (isHitNow && !isRefused()) end();
  // Moves the failure on to the operation that comes next, which is then refused for the last
  // time.
  if (isHitNow && all.failure == DiskFailure::refusesTwice) {
    ++all.wanted;
    all.failure = DiskFailure::refuses;
  }
  if (!isFile(file)) {
    if (isHitNow) return refuse(EIO);
    struct stat status {};
    fstat(file, &status);
    // With the folder flushed, its names are lasting, so there is nothing left to undo. Those of
    // other folders stay in the list.
    std::erase_if(all.names, [&](const ChangedName& name) {
      return name.folder == std::pair(status.st_dev, status.st_ino);
    });
    return 0;
  }
  KnownFile& known = know(file);
  // Emptied even when the flush is refused. So the next flush answers 0, while these bytes never
  // reach onDisk unless they are written again.
  const auto waiting = std::exchange(known.waiting, {});
  if (isHitNow) return refuse(EIO);
  const std::string now = contentsOf(known.file);
  known.onDisk.resize(now.size());
  for (const auto& [start, end] : waiting) {
    // The file may have been cut since the write: of a range from 0 to 1000 in a file that now has
    // 600 bytes, 600 are copied. A range wholly behind the end copies nothing.
    const auto from = std::min(static_cast<std::size_t>(start), now.size());
    const std::size_t to = std::min(static_cast<std::size_t>(end), now.size());
    known.onDisk.replace(from, to - from, now, from, to - from);
  }
  return 0;  // nobody waits for the real disk
}

}  // namespace

void limitDisk(unsigned lacks) {
  // Replaces what was lacking before and does not add to it.
  lacking = lacks;
  if (lacks & knowsNoBirth) renumbered += 1'000'000;
}
void limitRoom(std::int64_t bytes) { room = bytes; }

void (*beforeFlush)() = nullptr;
void (*beforeWrite)() = nullptr;
void (*afterRead)(ssize_t count) = nullptr;
void (*beforeOwnerChanges)(int file) = nullptr;

void failDiskAt(DiskFailure failure, int n) {
  Disk& all = disk();
  all.failure = failure;
  all.wanted = static_cast<std::size_t>(n);
  all.isWatched = true;
}
const std::string& diskOperations() { return disk().operations; }
void losePower() { endWith({}); }

// --- The system calls

ssize_t pread(int file, void* bytes, std::size_t count, off_t place) {
  static auto* const next = real(pread, "pread64");
  struct stat status;
  // A link count of 0 means that the open file has no name any more.
  if (lacking & wasPulledOut && fstat(file, &status) == 0 && status.st_nlink == 0) return refuse(EIO);
  const ssize_t result = next(file, bytes, count, place);
  if (afterRead) afterRead(result);
  return result;
}
ssize_t pwrite(int file, const void* bytes, std::size_t count, off_t place) {
  if (beforeWrite) beforeWrite();
  struct stat status;
  // A file of 5000 bytes takes writes that end at 6000 or before.
  if (lacking & cannotGrow && fstat(file, &status) == 0 &&
      place + static_cast<off_t>(count) > status.st_size + roomLeft) {
    return refuse(ENOSPC);
  }
  // Read once, so that the checks and the shortened count agree even if another thread changes the
  // limit.
  const std::int64_t most = room;
  if (most >= 0 && place + static_cast<off_t>(count) > most) {
    if (place >= most) return refuse(ENOSPC);
    // With room for 1000 bytes, 300 bytes at 900 become 100, and the next write, at 1000, is
    // refused.
    count = static_cast<std::size_t>(most - place);
  }
  return watchWrite(file, count, place, [=](std::size_t size) { return writeAt(file, bytes, size, place); });
}
ssize_t write(int file, const void* bytes, std::size_t count) {
  static auto* const next = real(write, "write");
  if (!disk().isWatched) return next(file, bytes, count);
  // A pipe has no position and gives -1 here, but watchWrite passes such a file on before it uses
  // the place.
  return watchWrite(file, count, lseek(file, 0, SEEK_CUR),
                    [=](std::size_t size) { return next(file, bytes, size); });
}
int ftruncate(int file, off_t size) noexcept {
  if (!disk().isWatched) return cut(file, size);
  // Has to come before the cut, since it reads what the file holds as the disk's contents.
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
  // In units of one byte, f_bavail is a number of bytes: room for 1000 less a file of 300 leaves
  // 700.
  volume->f_frsize = 1;
  volume->f_bavail = static_cast<fsblkcnt_t>(std::max<std::int64_t>(room - status.st_size, 0));
  return result;
}
int fallocate(int file, int mode, off_t start, off_t size) {
  static auto* const next = real(fallocate, "fallocate64");
  if (lacking & cannotReserve) return refuse(EOPNOTSUPP);
  const std::int64_t most = room;
  if (most >= 0 && start + size > most) return refuse(ENOSPC);
  return watch([=] { return next(file, mode, start, size); });
}
int fsync(int file) {
  static auto* const next = real(fsync, "fsync");
  if (beforeFlush) beforeFlush();
  // Answers success without a letter in the log, and what was written goes on waiting.
  if (lacking & cannotFlush) return 0;
  if (lacking & cannotWait) return refuse(EINVAL);
  return watchFlush(file, [=] { return next(file); });
}
int fdatasync(int file) {
  static auto* const next = real(fdatasync, "fdatasync");
  if (beforeWrite) beforeWrite();
  if (lacking & cannotWait) return refuse(EINVAL);
  return watchFlush(file, [=] { return next(file); });
}
int rename(const char* from, const char* to) noexcept {
  static auto* const next = real(rename, "rename");
  if (!disk().isWatched) return next(from, to);
  return watch([=] {
    // Before the rename, which takes the name from the file that is replaced and could delete it
    // for good.
    const std::string replaced = keep(to);
    const int result = next(from, to);
    if (result != 0) return result;
    // The strings are copied, since the undo may run long after the caller's are gone. Moving back
    // comes first: putBack can link the replaced file only when its name is free.
    noteName(to, [=, from = std::string(from), to = std::string(to)] {
      next(to.c_str(), from.c_str());
      putBack(replaced, to);
    });
    return result;
  });
}
int renameat2(int fromFolder, const char* from, int toFolder, const char* to, unsigned flags) noexcept {
  static auto* const next = real(renameat2, "renameat2");
  if (lacking & cannotExchange && flags & RENAME_EXCHANGE) return refuse(EINVAL);
  if (!disk().isWatched) return next(fromFolder, from, toFolder, to, flags);
  return watch([=] {
    const int result = next(fromFolder, from, toFolder, to, flags);
    if (result != 0) return result;
    // The same flags serve for the way back: an exchange done twice restores both names.
    noteName(to, [=, from = std::string(from), to = std::string(to)] {
      next(toFolder, to.c_str(), fromFolder, from.c_str(), flags);
    });
    return result;
  });
}
int link(const char* from, const char* to) noexcept {
  static auto* const next = real(link, "link");
  if (lacking & cannotLink) return refuse(EPERM);
  if (!disk().isWatched) return next(from, to);
  return watch([=] {
    const int result = next(from, to);
    if (result == 0) noteName(to, [to = std::string(to)] { real(unlink, "unlink")(to.c_str()); });
    return result;
  });
}
int fchown(int file, uid_t owner, gid_t group) noexcept {
  static auto* const next = real(fchown, "fchown");
  if (beforeOwnerChanges) beforeOwnerChanges(file);
  // Changes of owner and mode are not logged, and endWith does not take them back.
  if (lacking & ownsNothing) return refuse(EPERM);
  return lacking & cannotGiveAway ? refuse(EINVAL) : next(file, owner, group);
}
int fchmod(int file, mode_t mode) noexcept {
  static auto* const next = real(fchmod, "fchmod");
  if (lacking & ownsNothing) return refuse(EPERM);
  return lacking & cannotChangeMode ? refuse(EOPNOTSUPP) : next(file, mode);
}
int statx(int folder, const char* path, int flags, unsigned fields, struct statx* status) noexcept {
  static auto* const next = real(::statx, "statx");
  const int result = next(folder, path, flags, fields, status);
  if (result == 0 && lacking & knowsNoBirth) {
    // Without this bit in the mask the caller has to take the time of birth as unknown.
    status->stx_mask &= ~STATX_BTIME;
    // Only statx shows the shifted numbers. fstat, by which know tells files apart, keeps the real
    // ones.
    status->stx_ino += renumbered;
  }
  return result;
}
int unlink(const char* path) noexcept {
  static auto* const next = real(unlink, "unlink");
  if (!disk().isWatched) return next(path);
  return watch([=] {
    // The second name keeps the contents alive after the unlink, so that the undo can link them
    // again under the old one.
    const std::string deleted = keep(path);
    const int result = next(path);
    if (result == 0) noteName(path, [=, path = std::string(path)] { putBack(deleted, path); });
    return result;
  });
}
