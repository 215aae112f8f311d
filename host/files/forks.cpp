// The calls for data forks.
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <list>
#include <memory>
#include <utility>

#include "host/disk_size.h"
#include "host/file_identity.h"
#include "host/file_moves.h"
#include "host/files.h"
#include "host/files/data_fork.h"
#include "host/files/items.h"
#include "host/files/specs.h"
#include "host/files/volumes.h"
#include "host/lost_files.h"

namespace {

// A reference to an open file of another kind comes back null from the cast, so callers answer
// errForkNotOpen for it as for an unknown one. The shared pointer keeps the fork alive through a
// call, even when another thread closes the reference meanwhile.
std::shared_ptr<DataFork> findFork(std::int16_t reference) {
  return std::dynamic_pointer_cast<DataFork>(findOpenFile(reference));
}

OSErr openData(const FSRef& item, bool writable, std::int16_t* reference) {
  const std::string path = itemPath(item);
  if (path.empty()) return paramErr;
  Descriptor file;
  struct stat status;
  WritingRight right;
  // The file is opened first and the right is taken by path afterwards, so another file may have
  // come to lie at that path in between. isFor() compares the right with the file that is really
  // open; when they differ, both are taken anew.
  do {
    file = openFile(path.c_str(), writable ? O_RDWR : O_RDONLY);
    if (!file || fstat(*file, &status) != 0) return errorFromErrno(errno);
    if (!writable) break;
    right = WritingRight();
    if (const OSErr error = WritingRight::take(path, false, &right)) return error;
  } while (!right.isFor(status));
  *reference =
      addOpenFile(std::make_shared<DataFork>(path, std::move(file), status, writable, std::move(right)));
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
  // RLIM_INFINITY is the greatest rlim_t, so it fails the comparison and yields INT64_MAX, as a
  // failed getrlimit does.
  const bool isLimited = getrlimit(RLIMIT_FSIZE, &limit) == 0 && limit.rlim_cur < rlim_t{INT64_MAX};
  return isLimited ? static_cast<std::int64_t>(limit.rlim_cur) : INT64_MAX;
}

// The place in the file that a mode and an offset name.
OSErr placeIn(const DataFork& fork, std::uint16_t mode, std::int64_t offset, std::int64_t* place)
    REQUIRES(fork.mutex) {
  // Only the low two bits of the mode choose the origin. With fromEnd, a size of 100 and an offset
  // of -30 give place 70, while -130 gives paramErr. A place behind the end is allowed.
  std::int64_t origin = 0;
  switch (mode & 3) {
    case atMark:
      // The caller's offset is dropped here, so its value does not matter in this mode.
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
  // Cleared before any check, so that a refused call reports no bytes.
  if (actual) *actual = 0;
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  if (writes && !fork->writable) return permErr;
  const Lock lock(fork->mutex);
  std::int64_t place;
  // A negative count must be refused here, because the loop turns the rest into a size_t.
  OSErr error = count < 0 ? paramErr : placeIn(*fork, mode, offset, &place);
  if (error) return error;
  Size done = 0;
  // One step may move less than was asked: of 10 bytes it may do 4, and the next round asks for 6
  // at place + 4. A count of 0 never enters the loop and gives noErr, even at the end of the file.
  while (done < count && !error) {
    const ssize_t bytes = step(*fork->file, done, static_cast<std::size_t>(count - done), place + done);
    if (bytes > 0) {
      done += bytes;
    } else if (bytes == 0) {
      // A write that moves nothing ends the loop as a full disk; trying again could go on for
      // ever.
      error = writes ? dskFulErr : eofErr;
    } else if (errno != EINTR) {
      // errno is saved because takeFromDiskAgain() may change it. When that succeeds, the same
      // step is repeated, and *fork->file is read afresh for it. An interrupted call (EINTR) is
      // simply repeated too.
      const int reason = errno;
      if (!fork->takeFromDiskAgain()) error = errorFromErrno(reason);
    }
    // Names only the bytes of this round: after 4 and then 6 bytes from place 0, the ranges are 0
    // to 4 and 4 to 10.
    if (writes && bytes > 0) fork->noteChange(place + done - bytes, place + done);
  }
  // Also done after an error, so the mark stands behind what was moved before it. The early
  // returns above leave the mark alone.
  fork->mark = place + done;
  if (actual) *actual = done;
  return error;
}

// The requests that a completion procedure makes are reported when it has returned, or a file that is read
// piece by piece would need more stack with each.
thread_local std::list<ForkRequest*>* requestsToReport = nullptr;

// Only errForkNotOpen is returned to the caller, and then no completion is called. Every other
// result lies in request->result, while the call itself returns noErr.
OSErr finish(ForkRequest* request, OSErr result) {
  request->result = result;
  if (result == errForkNotOpen) return result;
  if (!request->completion) return noErr;
  // A list is set only while a completion runs on this thread. The request is then left to the
  // loop of the outer finish(); if it could not be noted, it is reported below, with a list of its
  // own.
  const bool isNoted = requestsToReport && withoutExceptions([&] {
                         requestsToReport->push_back(request);
                         return true;
                       });
  if (isNoted) return noErr;
  std::list<ForkRequest*> waiting;
  // The former list, null in the outermost call, is put back at the end, so that the next request
  // on this thread is reported directly again.
  std::list<ForkRequest*>* const around = std::exchange(requestsToReport, &waiting);
  request->completion(request);  // may free the request
  // If A's completion asks for B and B's for C, all three are called from this frame, one after
  // the other. A std::list lets a completion append while the front one is in use, and pop_front()
  // does not touch the request, which may be freed by then.
  for (; !waiting.empty(); waiting.pop_front()) waiting.front()->completion(waiting.front());
  requestsToReport = around;
  return noErr;
}

}  // namespace

OSErr FSOpenFork(const FSRef* item, std::int8_t permission, std::int16_t* reference) {
  return withoutExceptions([&]() -> OSErr {
    if (!reference) return paramErr;
    *reference = 0;
    // The range check counts on openBestAllowed being the lowest permission and
    // openForReadingAndWriting the highest.
    if (!item || permission < openBestAllowed || permission > openForReadingAndWriting) return paramErr;
    if (permission == openForReading) return openData(*item, false, reference);
    const OSErr error = openData(*item, true, reference);
    // Only a refusal with permErr falls back to reading, and only for openBestAllowed; other
    // errors are handed on.
    return error == permErr && permission == openBestAllowed ? openData(*item, false, reference) : error;
  });
}

OSErr FSpOpenDF(const FSSpec* spec, std::int8_t permission, std::int16_t* reference) {
  // Cleared here as well, since a spec that cannot be resolved returns before FSOpenFork would do
  // it.
  if (reference) *reference = 0;
  FSRef item;
  const OSErr error = FSpMakeFSRef(spec, &item);
  return error ? error : FSOpenFork(&item, permission, reference);
}

OSErr FSCloseFork(std::int16_t reference) {
  // Open files that are not data forks are refused rather than closed.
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
  // Without a place for the size, the call only tells whether the fork is open.
  return size ? sizeOf(*fork, size) : noErr;
}

OSErr FSSetForkSize(std::int16_t reference, std::uint16_t mode, std::int64_t offset) {
  const auto fork = findFork(reference);
  if (!fork) return errForkNotOpen;
  if (!fork->writable) return permErr;
  const Lock lock(fork->mutex);
  std::int64_t size;
  if (const OSErr error = placeIn(*fork, mode, offset, &size)) return error;
  // Forgotten before the file is cut, since ftruncate may give back reserved blocks. Otherwise
  // FSReserveForkRoom would pass over room that is no longer there.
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
  // Refused before any block is reserved.
  if (end > longestFile()) return dskFulErr;
  const Lock lock(fork->mutex);
  // What is there already is not asked for again: that takes longer than writing a sample.
  const bool goesOn = offset >= fork->roomStart && offset <= fork->roomEnd;
  // Some disks give back only whole pieces, as they were reserved.
  constexpr std::int64_t piece = 0x20000;
  // Goes from one multiple of the piece to the next: from 100000 to 300000 it reserves up to
  // 131072, 262144 and 300000. When the request lies within the known room, the loop does not run.
  for (std::int64_t at = goesOn ? fork->roomEnd : offset, next = 0; at < end; at = next) {
    next = std::min(end, at + piece - at % piece);
    // FALLOC_FL_KEEP_SIZE leaves the size of the file as it is. On failure roomStart and roomEnd
    // stay unchanged, so a later call asks for the same stretch again.
    if (fallocate(*fork->file, FALLOC_FL_KEEP_SIZE, at, next - at) != 0) return errorFromErrno(errno);
  }
  if (!goesOn) fork->roomStart = offset;
  // Only one stretch is remembered. A request inside it must not shorten it, hence the maximum;
  // one that begins elsewhere replaces it.
  fork->roomEnd = goesOn ? std::max(end, fork->roomEnd) : end;
  return noErr;
}

std::int64_t roomForFork(std::int16_t reference) {
  const auto fork = findFork(reference);
  struct statvfs disk;
  std::int64_t room = 0;
  // Some folders on servers know nothing of their disk.
  if (!fork || fstatvfs(*fork->file, &disk) != 0 || disk.f_blocks == 0) return INT64_MAX;
  // f_bavail counts the blocks open to ordinary users, in units of f_frsize. A product too large
  // for 64 bits counts as no limit.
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
  // The mark may be set behind the end, where a read then gives eofErr. On an error it stays where
  // it was.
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
      // Volume 0 stands for all volumes; the name is not looked at.
      if (!file->writable || (volume && volumeOfPath(file->openedAt).reference != volume)) continue;
      // One failure does not keep the other files from being flushed; the last error is the one
      // returned.
      if (const OSErr error = file->flush()) result = error;
    }
    return result;
  });
}

OSErr PBReadForkAsync(ForkRequest* request) {
  return withoutExceptions([&] {
    // The transfer is finished before this returns, and the completion runs on the same thread.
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
    // The path is looked up only when it is wanted, so the flags can still be had for a file whose
    // name is gone.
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
  return withoutExceptions(
      [&] { return item && WritingRight::isTaken(itemPath(*item).c_str(), resourceFork); });
}
