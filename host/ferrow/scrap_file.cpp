#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "host/clock.h"
#include "host/ferrow/scrap_contents.h"
#include "host/files/replacement.h"
#include "host/resources/format.h"

namespace {

// The flavours are numbered from 1, in their order.
constexpr OSType textType = 'mach';
constexpr std::int16_t textID = 0;

// Empty when there is no such folder, or one in which others can leave files.
std::string filePath() {
  const char* const folder = std::getenv("XDG_RUNTIME_DIR");
  struct stat info;
  if (!folder || *folder != '/' || stat(folder, &info) != 0) return {};
  const bool isOwn = S_ISDIR(info.st_mode) && info.st_uid == geteuid() && (info.st_mode & 022) == 0;
  return isOwn ? std::string(folder) + "/halden-clipboard" : std::string();
}

// No two programs that run have the same process number.
std::uint64_t newStamp() {
  static std::uint32_t count = static_cast<std::uint32_t>(HostNanoseconds());
  return std::uint64_t{static_cast<std::uint32_t>(getpid())} << 32 | ++count;
}

OSErr write(const std::string& path, const ScrapContents& contents) {
  ResourceFile file{static_cast<OSType>(contents.stamp >> 32), static_cast<OSType>(contents.stamp), true, {}};
  file.resources.push_back({textType, textID, 0, {}, contents.text});
  std::int16_t id = textID;
  for (const ScrapFlavor& each : contents.flavors) {
    if (!each.isForThisProgram) file.resources.push_back({each.type, ++id, 0, {}, each.bytes});
  }
  std::string bytes;
  Replacement replacement(true);
  OSErr error = resourceFileBytes(file, &bytes);
  if (error == noErr) error = replacement.begin(path);
  if (error == noErr) error = replacement.write(bytes);
  return error != noErr ? error : replacement.takePlace();
}

std::uint64_t stampFrom(OSType type, OSType creator) { return std::uint64_t{type} << 32 | creator; }

}  // namespace

std::uint64_t stampOfScrapFile() {
  const std::string path = filePath();
  ResourceFileHeader header;
  std::uint64_t length = 0;
  if (path.empty() || readResourceFileHeader(path, &header, &length) != noErr) return 0;
  return stampFrom(header.type, header.creator);
}

bool readScrapFile(ScrapContents* contents) {
  const std::string path = filePath();
  ResourceFile file;
  if (path.empty() || readResourceFile(path, &file) != noErr) return false;
  ScrapContents read;
  read.stamp = stampFrom(file.type, file.creator);
  for (Resource& each : file.resources) {
    if (each.id == textID) {
      read.text = std::move(each.bytes);
    } else {
      read.flavors.push_back({each.type, std::move(each.bytes)});
    }
  }
  *contents = std::move(read);
  return true;
}

void writeScrapFile(ScrapContents* contents) {
  const std::string path = filePath();
  if (path.empty()) return;
  contents->stamp = newStamp();
  const bool isWritten = withoutExceptions([&] { return write(path, *contents) == noErr; });
  if (!isWritten) unlink(path.c_str());
}
