// Open data forks.
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <list>
#include <map>
#include <utility>

#include "host/disk_size.h"
#include "host/file_identity.h"
#include "host/file_moves.h"
#include "host/files.h"
#include "host/files/descriptor.h"
#include "host/files/flushing.h"
#include "host/files/items.h"
#include "host/files/open_references.h"
#include "host/files/specs.h"
#include "host/files/volumes.h"
#include "host/files/written_ranges.h"
#include "host/lasting.h"
#include "host/lost_files.h"
#include "host/mutex.h"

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

class DataFork : public OpenFile {
 public:
  DataFork(const FSRef& item, Descriptor file, const struct stat& status, bool writable, WritingRight right)
      : OpenFile(item, writable, false),
        file(std::move(file)),
        device_(status.st_dev),
        number_(status.st_ino),
        opened_(stampOf(status)),
        right_(std::move(right)) {
    written_.add(0, status.st_size);
    if (writable) lost_ = lostWrites().take({device_, number_});
    if (!lost_.isEmpty()) ++ownChanges_;
  }
  ~DataFork() override {
    withoutExceptions([this] {
      const Lock oneByOne(flushing_);
      if (!lost_.isEmpty()) lostWrites().keep({device_, number_}, lost_);
    });
  }
  DataFork(const DataFork&) = delete;
  DataFork& operator=(const DataFork&) = delete;

  // Who may write is the only one, and need not wait again for what the disk has. The first time always
  // counts: whoever wrote before may not have waited. A reader knows by the file's date whether others have written since.
  // Disks take some milliseconds to say that they have it already, and a project can have hundreds of clips.
  OSErr flush() override {
    if (!writable) {
      const std::uint64_t now = change();
      if (readersFlush_.load() == now) return noErr;
      if (isFlushed(fdatasync(*file))) {
        readersFlush_ = now;
        return noErr;
      }
      // A disk that can only be read, such as a CD, has nothing to flush and says so. Neither has one that
      // was taken out.
      const int error = errno;
      const bool hasNothing = error == EROFS || findAgain() || (path().empty() && !wasDeleted());
      return hasNothing ? OSErr{noErr} : errorFromErrno(error);
    }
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
  // The caller holds the lock.
  void noteChange(off_t start, off_t end) {
    isChanged_ = true;
    ++ownChanges_;
    written_.add(start, end);
  }
  // A disk that is pulled and put back, as a card with a loose plug, has its files again, but not for who had them open.
  // Whoever uses the fork has the file there from now on. Not where the disk lacks what was written: the writer goes by
  // that. The caller holds the lock.
  bool takeFromDiskAgain() {
    const std::string& path = itemPath(item);
    const Descriptor found = openFile(path, writable ? O_RDWR : O_RDONLY);
    struct stat status;
    if (hasOwnChanges() || !found || !isBack(*file, *found) || fstat(*found, &status) != 0) return false;
    WritingRight right;
    if (writable && (WritingRight::take(path, false, &right) != noErr || !right.isFor(status))) return false;
    const std::uint64_t changed = change();
    if (dup3(*found, *file, O_CLOEXEC) < 0) return false;
    right_ = std::move(right);
    device_ = status.st_dev;
    number_ = status.st_ino;
    opened_ = stampOf(status) - changed;
    roomStart = roomEnd = 0;
    return wasAway_ = true;
  }
  bool findAgain() {
    const Lock lock(mutex);
    return takeFromDiskAgain();
  }
  std::string path() override {
    const std::string& known = itemPath(item);
    const std::string now = pathOfOpenFile(*file, known);
    return now.empty() && findAgain() ? known : now;
  }
  bool wasDeleted() {
    struct stat own, folder;
    if (fstat(*file, &own) == 0 && own.st_nlink == 0) return true;
    return path().empty() && stat(folderOfPath(itemPath(item)).c_str(), &folder) == 0 &&
           folder.st_dev == device_;
  }
  bool is(dev_t disk, ino_t number) override {
    return (disk == device_ || findAgain()) && disk == device_ && number == number_;
  }
  std::uint64_t change() const {
    struct stat now;
    return fstat(*file, &now) == 0 ? stampOf(now) - opened_ : 0;
  }

  const Descriptor file;
  Mutex mutex;  // one reader or writer at a time, so that the mark is where the last one left it
  std::int64_t mark = 0;
  std::int64_t roomStart = 0, roomEnd = 0;  // what the disk keeps for the fork

 private:
  // Whether the disk may lack what was written here.
  bool hasOwnChanges() const { return ownChanges_ != flushedChanges_; }
  // The system tells of a disk that refused something once, and then takes the file for written.
  OSErr writeAgain(const WrittenRanges& ranges) {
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

  std::atomic<dev_t> device_;
  std::atomic<ino_t> number_;
  std::atomic<std::uint64_t> opened_;
  std::atomic<std::uint64_t> readersFlush_ = UINT64_MAX;  // the change that the disk had then
  WritingRight right_;
  Mutex flushing_;
  WrittenRanges written_;  // since the last flush; at first all, which others may have written
  bool isChanged_ = true;
  std::uint64_t ownChanges_ = 0, flushedChanges_ = 0;
  bool wasAway_ = false;                      // since the last flush
  WrittenRanges lost_ GUARDED_BY(flushing_);  // since the disk refused to flush
};

std::shared_ptr<DataFork> findFork(std::int16_t reference) {
  return std::dynamic_pointer_cast<DataFork>(findOpenFile(reference));
}

OSErr openData(const FSRef& item, bool writable, std::int16_t* reference) {
  const std::string& path = itemPath(item);
  if (path.empty()) return paramErr;
  Descriptor file;
  struct stat status;
  WritingRight right;
  do {
    file = openFile(path, writable ? O_RDWR : O_RDONLY);
    if (!file || fstat(*file, &status) != 0) return errorFromErrno(errno);
    if (!writable) break;
    right = WritingRight();
    if (const OSErr error = WritingRight::take(path, false, &right)) return error;
  } while (!right.isFor(status));
  *reference =
      addOpenFile(std::make_shared<DataFork>(item, std::move(file), status, writable, std::move(right)));
  return *reference ? noErr : memFullErr;
}

OSErr sizeOf(const DataFork& fork, std::int64_t* size) {
  struct stat status;
  if (fstat(*fork.file, &status) != 0) return errorFromErrno(errno);
  *size = status.st_size;
  return noErr;
}

// As the user has set it for his programs. One that goes on behind that is ended.
std::int64_t longestFile() {
  struct rlimit limit;
  const bool isLimited = getrlimit(RLIMIT_FSIZE, &limit) == 0 && limit.rlim_cur < rlim_t{INT64_MAX};
  return isLimited ? static_cast<std::int64_t>(limit.rlim_cur) : INT64_MAX;
}

// The place in the file that a mode and an offset name. The caller holds the fork's lock.
OSErr placeIn(const DataFork& fork, std::uint16_t mode, std::int64_t offset, std::int64_t* place) {
  std::int64_t origin = 0;
  switch (mode & 3) {
    case atMark:
      origin = fork.mark, offset = 0;
      break;
    case fromStart:
      break;
    case fromMark:
      origin = fork.mark;
      break;
    case fromEnd:
      if (const OSErr error = sizeOf(fork, &origin)) return error;
  }
  return __builtin_add_overflow(origin, offset, place) || *place < 0 ? paramErr : noErr;
}

// Reads or writes all that can be, from the place on, and moves the mark behind it.
template <typename Transfer>
OSErr transfer(std::int16_t reference, std::uint16_t mode, std::int64_t offset, Size count, bool writes,
               Size* actual, Transfer step) {
  if (actual) *actual = 0;
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  if (writes && !fork->writable) return permErr;
  const Lock lock(fork->mutex);
  std::int64_t place;
  OSErr error = count < 0 ? paramErr : placeIn(*fork, mode, offset, &place);
  if (error) return error;
  Size done = 0;
  while (done < count && !error) {
    const ssize_t bytes = step(*fork->file, done, static_cast<std::size_t>(count - done), place + done);
    if (bytes > 0) {
      done += bytes;
    } else if (bytes == 0) {
      error = writes ? dskFulErr : eofErr;
    } else if (errno != EINTR) {
      const int reason = errno;
      if (!fork->takeFromDiskAgain()) error = errorFromErrno(reason);
    }
    if (writes && bytes > 0) fork->noteChange(place + done - bytes, place + done);
  }
  fork->mark = place + done;
  if (actual) *actual = done;
  return error;
}

// The requests that a completion procedure makes are reported when it has returned, or a file that is read
// piece by piece would need more stack with each.
thread_local std::list<ForkRequest*>* requestsToReport = nullptr;

OSErr finish(ForkRequest* request, OSErr result) {
  request->result = result;
  if (result == errForkNotOpen) return result;
  if (!request->completion) return noErr;
  const bool isNoted = requestsToReport && withoutExceptions([&] {
                         requestsToReport->push_back(request);
                         return true;
                       });
  if (isNoted) return noErr;
  std::list<ForkRequest*> waiting;
  std::list<ForkRequest*>* const around = std::exchange(requestsToReport, &waiting);
  request->completion(request);  // may free the request
  for (; !waiting.empty(); waiting.pop_front()) waiting.front()->completion(waiting.front());
  requestsToReport = around;
  return noErr;
}

}  // namespace

OSErr FSOpenFork(const FSRef* item, std::int8_t permission, std::int16_t* reference) {
  return withoutExceptions([&]() -> OSErr {
    if (!reference) return paramErr;
    *reference = 0;
    if (!item || permission < openBestAllowed || permission > openForReadingAndWriting) return paramErr;
    if (permission == openForReading) return openData(*item, false, reference);
    const OSErr error = openData(*item, true, reference);
    return error == permErr && permission == openBestAllowed ? openData(*item, false, reference) : error;
  });
}

OSErr FSpOpenDF(const FSSpec* spec, std::int8_t permission, std::int16_t* reference) {
  if (reference) *reference = 0;
  FSRef item;
  const OSErr error = FSpMakeFSRef(spec, &item);
  return error ? error : FSOpenFork(&item, permission, reference);
}

OSErr FSCloseFork(std::int16_t reference) {
  if (!findFork(reference)) return errForkNotOpen;
  removeOpenFile(reference);
  return noErr;
}

OSErr FSReadFork(std::int16_t reference, std::uint16_t mode, std::int64_t offset, Size count, void* buffer,
                 Size* actual) {
  return transfer(reference, mode, offset, count, false, actual,
                  [=](int file, Size done, std::size_t rest, off_t place) {
                    return pread(file, static_cast<char*>(buffer) + done, rest, place);
                  });
}

OSErr FSWriteFork(std::int16_t reference, std::uint16_t mode, std::int64_t offset, Size count,
                  const void* buffer, Size* actual) {
  return transfer(reference, mode, offset, count, true, actual,
                  [=](int file, Size done, std::size_t rest, off_t place) {
                    return pwrite(file, static_cast<const char*>(buffer) + done, rest, place);
                  });
}

OSErr FSGetForkSize(std::int16_t reference, std::int64_t* size) {
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  return size ? sizeOf(*fork, size) : noErr;
}

OSErr FSSetForkSize(std::int16_t reference, std::uint16_t mode, std::int64_t offset) {
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  if (!fork->writable) return permErr;
  const Lock lock(fork->mutex);
  std::int64_t size;
  if (const OSErr error = placeIn(*fork, mode, offset, &size)) return error;
  fork->roomStart = fork->roomEnd = 0;
  if (ftruncate(*fork->file, size) != 0) return errorFromErrno(errno);
  fork->noteChange(size, size);
  return noErr;
}

OSErr FSReserveForkRoom(std::int16_t reference, std::int64_t offset, std::int64_t size) {
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  if (!fork->writable) return permErr;
  std::int64_t end = 0;
  if (offset < 0 || size <= 0 || __builtin_add_overflow(offset, size, &end)) return paramErr;
  if (end > longestFile()) return dskFulErr;
  const Lock lock(fork->mutex);
  // What is there already is not asked for again: that takes longer than writing a sample.
  const bool goesOn = offset >= fork->roomStart && offset <= fork->roomEnd;
  // Some disks give back only whole pieces, as they were reserved.
  constexpr std::int64_t piece = 0x20000;
  for (std::int64_t at = goesOn ? fork->roomEnd : offset, next = 0; at < end; at = next) {
    next = std::min(end, at + piece - at % piece);
    if (fallocate(*fork->file, FALLOC_FL_KEEP_SIZE, at, next - at) != 0) return errorFromErrno(errno);
  }
  if (!goesOn) fork->roomStart = offset;
  fork->roomEnd = goesOn ? std::max(end, fork->roomEnd) : end;
  return noErr;
}

std::int64_t roomForFork(std::int16_t reference) {
  const auto fork = findFork(reference);
  struct statvfs disk;
  std::int64_t room = 0;
  // Some folders on servers know nothing of their disk.
  if (!fork || fstatvfs(*fork->file, &disk) != 0 || disk.f_blocks == 0) return INT64_MAX;
  return __builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &room) ? INT64_MAX : room;
}

OSErr FSGetForkPosition(std::int16_t reference, std::int64_t* position) {
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  const Lock lock(fork->mutex);
  if (position) *position = fork->mark;
  return noErr;
}

OSErr FSSetForkPosition(std::int16_t reference, std::uint16_t mode, std::int64_t offset) {
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  const Lock lock(fork->mutex);
  std::int64_t place;
  const OSErr error = placeIn(*fork, mode, offset, &place);
  if (!error) fork->mark = place;
  return error;
}

OSErr FSFlushFork(std::int16_t reference) {
  const auto fork = findFork(reference);
  return fork ? fork->flush() : errForkNotOpen;
}

OSErr FlushVol(ConstStr255Param, std::int16_t volume) {
  return withoutExceptions([&] {
    OSErr result = noErr;
    for (const auto& file : allOpenFiles()) {
      if (!file->writable || (volume && volumeOfPath(itemPath(file->item)).reference != volume)) continue;
      if (const OSErr error = file->flush()) result = error;
    }
    return result;
  });
}

OSErr PBReadForkAsync(ForkRequest* request) {
  return withoutExceptions([&] {
    return finish(request, FSReadFork(request->reference, request->mode, request->offset, request->count,
                                      request->buffer, &request->actual));
  });
}

OSErr PBWriteForkAsync(ForkRequest* request) {
  return withoutExceptions([&] {
    return finish(request, FSWriteFork(request->reference, request->mode, request->offset, request->count,
                                       request->buffer, &request->actual));
  });
}

OSErr GetOpenFileInfo(std::int16_t reference, FSSpec* spec, FSRef* item, std::uint32_t* flags) {
  return withoutExceptions([&]() -> OSErr {
    const auto file = findOpenFile(reference);
    if (!file) return errForkNotOpen;
    if (spec || item) {
      const std::string path = file->path();
      if (path.empty()) return fnfErr;
      if (spec) describePath(path, spec);
      if (item) *item = itemAt(path);
    }
    if (flags)
      *flags = (file->writable ? openFileIsWritable : 0) | (file->resourceFork ? openFileIsResourceFork : 0);
    return noErr;
  });
}

bool WasOpenFileDeleted(std::int16_t reference) {
  return withoutExceptions([&] {
    const auto fork = findFork(reference);
    return fork && fork->wasDeleted();
  });
}

bool IsOpenFileAt(std::int16_t reference, const FSRef* item) {
  return withoutExceptions([&] { return item && FileThere(*item).isOpenAs(reference); });
}

std::uint64_t ChangeOfOpenFile(std::int16_t reference) {
  const std::shared_ptr<DataFork> fork = findFork(reference);
  return fork ? fork->change() : 0;
}

bool IsForkOpenForWriting(const FSRef* item, bool resourceFork) {
  return withoutExceptions([&] { return item && WritingRight::isTaken(itemPath(*item), resourceFork); });
}
