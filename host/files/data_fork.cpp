#include "host/files/data_fork.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <utility>

#include "host/files/flushing.h"
#include "host/files/items.h"
#include "host/lasting.h"

namespace {

// Differs whenever the file was written. The clock of a disk may stand still for some milliseconds, so the size counts too.
std::uint64_t stampOf(const struct stat& file) {
  constexpr std::uint64_t nanoseconds = 1'000'000'000;
  const std::uint64_t written = static_cast<std::uint64_t>(file.st_mtim.tv_sec) * nanoseconds +
                                static_cast<std::uint64_t>(file.st_mtim.tv_nsec);
  return written + static_cast<std::uint64_t>(file.st_size) * nanoseconds * 1'000;
}

// What disks have refused, by file. The system tells of it once: who opens the file next finds all there, until the power
// goes.
class LostWrites {
 public:
  using Number = std::pair<dev_t, ino_t>;
  void keep(const Number& file, const WrittenRanges& ranges) {
    const Lock lock(mutex_);
    files_[file] = ranges;
  }
  WrittenRanges take(const Number& file) {
    const Lock lock(mutex_);
    const auto found = files_.find(file);
    return found == files_.end() ? WrittenRanges{} : files_.extract(found).mapped();
  }

 private:
  Mutex mutex_;
  std::map<Number, WrittenRanges> files_ GUARDED_BY(mutex_);
};
LostWrites& lostWrites() {
  static Lasting<LostWrites> writes;
  return *writes;
}

// Whether a file is the open one whose disk was pulled and put back, as far as sizes and dates tell. The disk may have an
// earlier date: it gets that last. Some disks number their files anew each time, and know when they were made. Where they
// don't know it, other disks have files of the same numbers: there the date must be the very same.
bool isBack(int open, int there) {
  struct statx was, now;
  constexpr unsigned fields = STATX_BASIC_STATS | STATX_BTIME;
  if (statx(open, "", AT_EMPTY_PATH, fields, &was) != 0 || statx(there, "", AT_EMPTY_PATH, fields, &now) != 0)
    return false;
  const auto dateOf = [](const struct statx_timestamp& date) { return std::pair(date.tv_sec, date.tv_nsec); };
  const bool isOnSameDisk = was.stx_dev_major == now.stx_dev_major && was.stx_dev_minor == now.stx_dev_minor;
  const bool isSame =
      was.stx_mask & now.stx_mask & STATX_BTIME
          ? dateOf(was.stx_btime) == dateOf(now.stx_btime) && dateOf(now.stx_mtime) <= dateOf(was.stx_mtime)
          : was.stx_ino == now.stx_ino && dateOf(now.stx_mtime) == dateOf(was.stx_mtime);
  return !isOnSameDisk && isSame && was.stx_size == now.stx_size;
}

}  // namespace

DataFork::DataFork(const std::string& path, Descriptor file, const struct stat& status, bool writable,
                   WritingRight right)
    : OpenFile(path, writable, false),
      file(std::move(file)),
      device_(status.st_dev),
      number_(status.st_ino),
      opened_(stampOf(status)),
      right_(std::move(right)) {
  written_.add(0, status.st_size);
  if (writable) lost_ = lostWrites().take({device_, number_});
  if (!lost_.isEmpty()) ++ownChanges_;
}

DataFork::~DataFork() {
  withoutExceptions([this] {
    const Lock oneByOne(flushing_);
    if (!lost_.isEmpty()) lostWrites().keep({device_, number_}, lost_);
  });
}

OSErr DataFork::flush() { return writable ? flushForWriter() : flushForReader(); }

// A reader knows by the file's date whether others have written since. Disks take some milliseconds to say that they have
// it already, and a project can have hundreds of clips.
OSErr DataFork::flushForReader() {
  const std::uint64_t now = change();
  if (readersFlush_.load() == now) return noErr;
  const bool isLast = willChangesShow();
  if (isFlushed(fdatasync(*file))) {
    if (isLast) readersFlush_ = now;
    return noErr;
  }
  // A disk that can only be read, such as a CD, has nothing to flush and says so. Neither has one that was taken out.
  const int error = errno;
  const bool hasNothing = error == EROFS || findAgain() || (path().empty() && !wasDeleted());
  return hasNothing ? OSErr{noErr} : errorFromErrno(error);
}

// Who may write is the only one, and need not wait again for what the disk has. The first time always counts: whoever
// wrote before may not have waited.
OSErr DataFork::flushForWriter() {
  const Lock oneByOne(flushing_);
  WrittenRanges ranges;
  std::uint64_t ownChanges;
  bool lacksOwn;
  {
    const Lock lock(mutex);
    if (std::exchange(wasAway_, false)) lost_ = {};
    if (!std::exchange(isChanged_, false)) return noErr;
    ranges = std::exchange(written_, {});
    ownChanges = ownChanges_;
    lacksOwn = hasOwnChanges();
  }
  OSErr error = writeAgain(lost_);
  if (!error && !isFlushed(fdatasync(*file))) {
    if (!lacksOwn && findAgain()) return noErr;
    lost_.add(ranges);
    error = writeAgain(lost_);
    if (!error && !isFlushed(fdatasync(*file))) error = errorFromErrno(errno);
  }
  const Lock lock(mutex);
  if (!error) {
    lost_ = {};
    flushedChanges_ = ownChanges;
    return noErr;
  }
  isChanged_ = true;
  written_.add(ranges);
  return error;
}

void DataFork::noteChange(off_t start, off_t end) {
  isChanged_ = true;
  ++ownChanges_;
  written_.add(start, end);
}

bool DataFork::takeFromDiskAgain() {
  const Descriptor found = openFile(openedAt.c_str(), writable ? O_RDWR : O_RDONLY);
  struct stat status;
  if (hasOwnChanges() || !found || !isBack(*file, *found) || fstat(*found, &status) != 0) return false;
  WritingRight right;
  if (writable && (WritingRight::take(openedAt, false, &right) != noErr || !right.isFor(status)))
    return false;
  const std::uint64_t changed = change();
  if (dup3(*found, *file, O_CLOEXEC) < 0) return false;
  right_ = std::move(right);
  device_ = status.st_dev;
  number_ = status.st_ino;
  opened_ = stampOf(status) - changed;
  roomStart = roomEnd = 0;
  return wasAway_ = true;
}
bool DataFork::findAgain() {
  const Lock lock(mutex);
  return takeFromDiskAgain();
}

std::string DataFork::path() {
  const std::string now = pathOfOpenFile(*file, openedAt);
  return now.empty() && findAgain() ? openedAt : now;
}
bool DataFork::wasDeleted() {
  struct stat own, folder;
  if (fstat(*file, &own) == 0 && own.st_nlink == 0) return true;
  return path().empty() && stat(folderOfPath(openedAt).c_str(), &folder) == 0 && folder.st_dev == device_;
}
bool DataFork::is(dev_t disk, ino_t number) {
  return (disk == device_ || findAgain()) && disk == device_ && number == number_;
}

std::uint64_t DataFork::change() const {
  struct stat now;
  return fstat(*file, &now) == 0 ? stampOf(now) - opened_ : 0;
}
// Cards date files to two seconds: what is written that soon may leave the date as it is.
bool DataFork::willChangesShow() const {
  struct stat status;
  struct timespec now;
  return fstat(*file, &status) == 0 && clock_gettime(CLOCK_REALTIME_COARSE, &now) == 0 &&
         now.tv_sec > status.st_mtim.tv_sec + 2;
}

// The system tells of a disk that refused something once, and then takes the file for written.
OSErr DataFork::writeAgain(const WrittenRanges& ranges) {
  OSErr error = noErr;
  ranges.forEach([&](off_t start, off_t end) {
    char part[0x4000];
    while (!error && start < end) {
      const Lock lock(mutex);
      const auto room = static_cast<std::size_t>(std::min<off_t>(end - start, sizeof part));
      const ssize_t count = pread(*file, part, room, start);
      if (count == 0) return;  // it was cut meanwhile
      const bool isWritten =
          count > 0 && pwrite(*file, part, static_cast<std::size_t>(count), start) == count;
      if (isWritten) {
        start += count;
      } else if (errno != EINTR) {
        error = count > 0 ? OSErr{dskFulErr} : errorFromErrno(errno);
      }
    }
  });
  return error;
}
