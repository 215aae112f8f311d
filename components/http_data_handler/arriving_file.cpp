#include "arriving_file.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "host/files.h"

namespace {

constexpr std::int64_t large = 64 << 20;  // too much for a folder that lies in memory, as /tmp often does

std::string pathOf(OSType folder) {
  FSRef found;
  char path[4096];
  const bool isThere = FSFindFolder(onSystemDisk, folder, true, &found) == noErr &&
                       FSRefMakePath(&found, path, sizeof path) == noErr;
  return isThere ? path : "";
}
// The first one will do for most.
const std::vector<std::string>& folders() {
  constexpr OSType temporary = 'temp', cache = 'csch';
  static const auto& all = *new std::vector<std::string>{pathOf(temporary), "/var/tmp", pathOf(cache)};
  return all;
}

int makeFileIn(const std::string& folder) {
  std::string name = folder + "/download-XXXXXX";
  const int file = mkostemp(name.data(), O_CLOEXEC);
  if (file >= 0) unlink(name.c_str());
  return file;
}

std::int64_t freeRoom(int file) {
  struct statvfs volume;
  if (fstatvfs(file, &volume) != 0) return INT64_MAX;
  std::int64_t bytes = 0;
  const bool isTooMuch = __builtin_mul_overflow(volume.f_bavail, volume.f_frsize, &bytes);
  return isTooMuch ? INT64_MAX : bytes;
}
// Some of it is left to others.
std::int64_t usableRoom(int file) { return freeRoom(file) - freeRoom(file) / 10; }

bool isInMemory(int file) {
  struct statfs volume;
  return fstatfs(file, &volume) == 0 && (volume.f_type == TMPFS_MAGIC || volume.f_type == RAMFS_MAGIC);
}
bool suits(int file, std::int64_t size) {
  return usableRoom(file) >= size && (size < large || !isInMemory(file));
}

bool isElsewhereRoomFor(std::int64_t size) {
  return std::ranges::any_of(folders(), [=](const std::string& path) {
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool hasRoom = folder >= 0 && usableRoom(folder) >= size;
    if (folder >= 0) close(folder);
    return hasRoom;
  });
}

OSErr writeAll(int file, std::int64_t offset, const char* bytes, std::int64_t count) {
  while (count > 0) {
    const ssize_t result = pwrite(file, bytes, static_cast<std::size_t>(count), static_cast<off_t>(offset));
    if (result < 0 && errno == EINTR) continue;
    if (result <= 0) return result < 0 ? errorFromErrno(errno) : dskFulErr;
    bytes += result;
    offset += result;
    count -= result;
  }
  return noErr;
}
OSErr readAll(int file, std::int64_t offset, char* bytes, std::int64_t count) {
  while (count > 0) {
    const ssize_t result = pread(file, bytes, static_cast<std::size_t>(count), static_cast<off_t>(offset));
    if (result < 0 && errno == EINTR) continue;
    if (result <= 0) return result < 0 ? errorFromErrno(errno) : eofErr;
    bytes += result;
    offset += result;
    count -= result;
  }
  return noErr;
}

// Only what was written, since large parts can be missing.
OSErr copy(int from, int to) {
  std::array<char, 65536> bytes;
  std::int64_t end = 0;
  for (std::int64_t start = 0; (start = lseek(from, end, SEEK_DATA)) >= 0;) {
    end = lseek(from, start, SEEK_HOLE);
    while (start < end) {
      const std::int64_t count = std::min(end - start, static_cast<std::int64_t>(bytes.size()));
      OSErr error = readAll(from, start, bytes.data(), count);
      if (error == noErr) error = writeAll(to, start, bytes.data(), count);
      if (error != noErr) return error;
      start += count;
    }
  }
  return errno == ENXIO ? OSErr{noErr} : errorFromErrno(errno);  // nothing follows
}

std::int32_t nextNumber() {
  static std::atomic<std::int32_t> last = INT16_MAX;
  return ++last;
}

}  // namespace

ArrivingFile::ArrivingFile() : number_(nextNumber()) {}
ArrivingFile::~ArrivingFile() {
  if (file_ >= 0) close(file_);
  if (mapped_) munmap(mapped_, static_cast<std::size_t>(size_));
}

std::int64_t ArrivingFile::room() const { return freeRoom(file_) - reserve_; }

// Makes the file, or moves it to where there is more room. Where there is enough nowhere it begins where there
// is most.
OSErr ArrivingFile::findRoom(std::int64_t size) {
  int best = -1;
  OSErr error = dskFulErr;
  for (const std::string& folder : folders()) {
    int made = folder.empty() ? -1 : makeFileIn(folder);
    if (made < 0) continue;
    const bool isGood = suits(made, size);
    if (isGood || (file_ < 0 && (best < 0 || freeRoom(made) > freeRoom(best)))) std::swap(made, best);
    if (made >= 0) close(made);
    if (isGood) break;
  }
  if (best < 0) return file_ < 0 ? errorFromErrno(errno) : error;
  const std::int64_t reserve = freeRoom(best) / 10;
  error = file_ < 0 ? OSErr{noErr} : copy(file_, best);
  if (error == noErr) {
    const std::lock_guard hold(lock_);
    std::swap(file_, best);
    reserve_ = reserve;
  }
  if (best >= 0) close(best);
  return error;
}

OSErr ArrivingFile::write(std::int64_t offset, const char* bytes, std::int64_t count) {
  const std::int64_t size = taken_ + count;
  const bool leavesMemory = file_ >= 0 && size >= large && !staysInMemory_ && isInMemory(file_);
  if (file_ < 0 || leavesMemory || count > room()) {
    const OSErr error = findRoom(std::max(expected_, size));
    staysInMemory_ = error != noErr;
    if (error != noErr && (file_ < 0 || count > room())) return error;
  }
  const OSErr error = writeAll(file_, offset, bytes, count);
  if (error == noErr) taken_ = size;
  return error;
}

void ArrivingFile::finish(std::int64_t size) {
  if (file_ < 0 || size <= 0) return;
  void* const mapped = mmap(nullptr, static_cast<std::size_t>(size), PROT_READ, MAP_SHARED, file_, 0);
  if (mapped == MAP_FAILED) return;
  const std::lock_guard hold(lock_);
  mapped_ = static_cast<char*>(mapped);
  size_ = size;
  close(std::exchange(file_, -1));
}

OSErr ArrivingFile::read(std::int64_t offset, void* bytes, std::int64_t count) const {
  const std::shared_lock hold(lock_);
  if (!mapped_) return readAll(file_, offset, static_cast<char*>(bytes), count);
  if (offset < 0 || count < 0 || count > size_ - offset) return eofErr;
  std::memcpy(bytes, mapped_ + offset, static_cast<std::size_t>(count));
  return noErr;
}

bool ArrivingFile::hasRoomFor(std::int64_t count) const {
  std::int64_t size = 0;
  {
    const std::shared_lock hold(lock_);
    if (file_ >= 0 && count <= room()) return true;
    if (__builtin_add_overflow(taken_.load(), count, &size)) return false;
  }
  return isElsewhereRoomFor(size);
}
