/*
 * Stores the bytes of one download in a nameless temporary file, and moves them when the folder
 * runs short of room or a large file lies in memory. write chooses the place through findRoom, and
 * finish replaces the open file by a read-only mapping. Each user takes a shared pointer to the
 * current Place under lock_ and then works without the lock. So an old file or mapping is released
 * only when its last user lets go.
 */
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
  // An empty path stands for a folder that was not found; findRoom passes over it.
  return isThere ? path : "";
}
// The first one will do for most.
const std::vector<std::string>& folders() {
  constexpr OSType temporary = 'temp', cache = 'csch';
  // In order of preference. The list is never destroyed, so threads that still run while the
  // program exits can use it.
  static const auto& all = *new std::vector<std::string>{pathOf(temporary), "/var/tmp", pathOf(cache)};
  return all;
}

int makeFileIn(const std::string& folder) {
  std::string name = folder + "/download-XXXXXX";
  const int file = mkostemp(name.data(), O_CLOEXEC);
  // The name goes at once, but the bytes stay until the last descriptor and mapping are gone, even
  // if the program crashes.
  if (file >= 0) unlink(name.c_str());
  return file;
}

std::int64_t freeRoom(int file) {
  struct statvfs volume;
  // When the room cannot be told, or does not fit the type, it counts as unlimited, and the write
  // itself has to find out.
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
  // 10 MiB may lie in a tmpfs folder with enough room; 100 MiB may not, however much is free
  // there.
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
    // A signal may interrupt the call before anything is written, and a call may write less than
    // asked. Both lead to another round for the rest.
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
    // Zero means that the file ends before `count` bytes were read.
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
  // SEEK_DATA finds the next written stretch and SEEK_HOLE its end; the end of the file counts as
  // a hole. Each stretch goes to the same offset in the new file, so gaps stay gaps there and take
  // no room.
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
  // errno is still that of the lseek that ended the loop. ENXIO also comes at once for an empty
  // file, which is then copied successfully.
  return errno == ENXIO ? OSErr{noErr} : errorFromErrno(errno);  // nothing follows
}

std::int32_t nextNumber() {
  // The first number given is 32768, so the numbers begin above what 16 signed bits can hold.
  static std::atomic<std::int32_t> last = INT16_MAX;
  return ++last;
}

}  // namespace

// Whoever reads holds it, also when the bytes go elsewhere meanwhile.
struct ArrivingFile::Place {
  int file = -1;
  std::int64_t reserve = 0;  // room that is left to others
  char* mapped = nullptr;    // when all is there
  std::int64_t size = 0;

  Place() = default;
  ~Place() {
    if (file >= 0) close(file);
    if (mapped) munmap(mapped, static_cast<std::size_t>(size));
  }
  Place(const Place&) = delete;
  Place& operator=(const Place&) = delete;

  // The reserve is fixed when the place is made. With 1000 bytes free then it is 100, and when 150
  // are left, 50 may still be used. The result can be negative.
  std::int64_t room() const { return freeRoom(file) - reserve; }
};

ArrivingFile::ArrivingFile() : number_(nextNumber()) {}

std::shared_ptr<const ArrivingFile::Place> ArrivingFile::place() const {
  const Lock lock(lock_);
  return place_;
}
void ArrivingFile::setPlace(std::shared_ptr<const Place> place) {
  const Lock lock(lock_);
  // The old place moves into the parameter, which is destroyed after the local lock. So closing a
  // file or unmapping it does not happen while lock_ is held.
  place_.swap(place);
}

// Makes the file, or moves it to where there is more room. Where there is enough nowhere it begins where there
// is most.
OSErr ArrivingFile::findRoom(std::int64_t size) {
  const std::shared_ptr<const Place> now = place();
  std::shared_ptr<Place> best;
  for (const std::string& folder : folders()) {
    auto made = std::make_shared<Place>();
    if (!folder.empty()) made->file = makeFileIn(folder);
    if (made->file < 0) continue;
    const bool isGood = suits(made->file, size);
    // A first file may lie where there is too little room, if no folder suits. A move is made only
    // to a folder that suits.
    if (isGood || (!now && (!best || freeRoom(made->file) > freeRoom(best->file)))) best = std::move(made);
    if (isGood) break;
  }
  if (!best) return now ? OSErr{dskFulErr} : errorFromErrno(errno);
  best->reserve = freeRoom(best->file) / 10;
  const OSErr error = now ? copy(now->file, best->file) : OSErr{noErr};
  // Only after the whole copy has succeeded. Until then, and after a failure, readers and the
  // writer keep the old place.
  if (error == noErr) setPlace(std::move(best));
  return error;
}

OSErr ArrivingFile::write(std::int64_t offset, const char* bytes, std::int64_t count) {
  const std::int64_t size = taken_ + count;
  std::shared_ptr<const Place> now = place();
  // With 60 MiB taken and 5 more to come, the size passes the limit of 64 and a file in memory has
  // to move.
  const bool leavesMemory = now && size >= large && !staysInMemory_ && isInMemory(now->file);
  if (!now || leavesMemory || count > now->room()) {
    const OSErr error = findRoom(std::max(expected_, size));
    // If the move failed, the following writes do not try again merely because the file lies in
    // memory. They still do when the room runs out.
    staysInMemory_ = error != noErr;
    now = place();
    // A failed move is no error as long as these bytes still fit where the file is.
    if (error != noErr && (!now || count > now->room())) return error;
  }
  const OSErr error = writeAll(now->file, offset, bytes, count);
  // Counts bytes written, not the highest offset, so gaps are not included.
  if (error == noErr) taken_ = size;
  return error;
}

void ArrivingFile::finish(std::int64_t size) {
  const std::shared_ptr<const Place> now = place();
  if (!now || now->mapped || size <= 0) return;
  withoutExceptions([&] {  // else it keeps its file
    auto whole = std::make_shared<Place>();
    // The mapping keeps the file's bytes alive after its descriptor is closed. `size` must not
    // exceed what the file holds: touching mapped pages behind its end raises SIGBUS.
    void* const mapped = mmap(nullptr, static_cast<std::size_t>(size), PROT_READ, MAP_SHARED, now->file, 0);
    if (mapped == MAP_FAILED) return;
    whole->mapped = static_cast<char*>(mapped);
    whole->size = size;
    setPlace(std::move(whole));
  });
}

OSErr ArrivingFile::read(std::int64_t offset, void* bytes, std::int64_t count) const {
  const std::shared_ptr<const Place> now = place();
  if (!now) return eofErr;
  if (!now->mapped) return readAll(now->file, offset, static_cast<char*>(bytes), count);
  // Subtracting avoids an overflow of offset + count. With size 100 and offset 90, a count of 20
  // is more than the 10 left: eofErr.
  if (offset < 0 || count < 0 || count > now->size - offset) return eofErr;
  std::memcpy(bytes, now->mapped + offset, static_cast<std::size_t>(count));
  return noErr;
}

bool ArrivingFile::hasRoomFor(std::int64_t count) const {
  const std::shared_ptr<const Place> now = place();
  std::int64_t size = 0;
  // A mapped place has no descriptor whose room could be asked.
  if (now && !now->mapped && count <= now->room()) return true;
  // A move needs room for everything taken so far as well as for the new bytes.
  return !__builtin_add_overflow(taken_.load(), count, &size) && isElsewhereRoomFor(size);
}
