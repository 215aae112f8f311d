#include "arriving_file.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <string>

#include "host/files.h"

OSErr ArrivingFile::make(std::shared_ptr<ArrivingFile>* made) {
  FSRef folder;
  char path[4096];
  OSErr error = FSFindFolder(onSystemDisk, 'temp', true, &folder);
  if (error == noErr) error = FSRefMakePath(&folder, path, sizeof path);
  if (error != noErr) return error;
  std::string name = std::string(path) + "/download-XXXXXX";
  const int file = mkostemp(name.data(), O_CLOEXEC);
  if (file < 0) return errorFromErrno(errno);
  unlink(name.c_str());
  made->reset(new ArrivingFile(file));
  return noErr;
}

namespace {
std::int32_t nextNumber() {
  static std::atomic<std::int32_t> last = INT16_MAX;
  return ++last;
}
}  // namespace

ArrivingFile::ArrivingFile(int file) : file_(file), number_(nextNumber()), reserve_(freeRoom() / 10) {}
ArrivingFile::~ArrivingFile() { close(file_); }

std::int64_t ArrivingFile::freeRoom() const {
  struct statvfs volume;
  if (fstatvfs(file_, &volume) != 0) return INT64_MAX;
  std::int64_t bytes = 0;
  const bool isTooMuch = __builtin_mul_overflow(volume.f_bavail, volume.f_frsize, &bytes);
  return isTooMuch ? INT64_MAX : bytes;
}
std::int64_t ArrivingFile::room() const { return std::max<std::int64_t>(freeRoom() - reserve_, 0); }

OSErr ArrivingFile::write(std::int64_t offset, const char* bytes, std::int64_t count) {
  if (count > room()) return dskFulErr;
  while (count > 0) {
    const ssize_t result = pwrite(file_, bytes, static_cast<std::size_t>(count), static_cast<off_t>(offset));
    if (result < 0 && errno == EINTR) continue;
    if (result <= 0) return result < 0 ? errorFromErrno(errno) : dskFulErr;
    bytes += result;
    offset += result;
    count -= result;
  }
  return noErr;
}

OSErr ArrivingFile::read(std::int64_t offset, void* bytes, std::int64_t count) const {
  auto* next = static_cast<char*>(bytes);
  while (count > 0) {
    const ssize_t result = pread(file_, next, static_cast<std::size_t>(count), static_cast<off_t>(offset));
    if (result < 0 && errno == EINTR) continue;
    if (result <= 0) return result < 0 ? errorFromErrno(errno) : eofErr;
    next += result;
    offset += result;
    count -= result;
  }
  return noErr;
}
