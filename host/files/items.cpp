/*
 * Turns paths into FSRefs and back by means of one table of numbered paths, shared by the whole
 * process. itemAt() numbers an item's folder and keeps the name beside the number; ItemPath looks
 * the number up and joins the two again. Two spellings of one path would get two numbers, so paths
 * go through canonicalPath() or realPath() first. The table only grows, under its own mutex. The
 * other functions ask the system what lies at a path or where an open file is now.
 */
#include "host/files/items.h"

#include <sys/stat.h>
#include <unistd.h>

#include <bit>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <unordered_map>
#include <vector>

#include "host/files/host_root.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

// Lower numbers are never given, so an FSRef filled with zeros names nothing.
constexpr std::int32_t firstNumber = 16;

// What an FSRef holds. A number is kept for good, and programs that run for years make ever new files: so only a folder
// has one, or an item whose name is too long.
struct Place {
  std::int32_t number;
  // Fills the rest of an FSRef, so that both have the same size, as bit_cast demands. A name of
  // full length has no zero behind it.
  char name[sizeof(FSRef) - sizeof(std::int32_t)];
};

struct ItemTable {
  Mutex mutex;
  std::unordered_map<std::string, std::int32_t> numbers GUARDED_BY(mutex);
  // Entry i belongs to number i + firstNumber and points to a key in `numbers`; unordered_map does
  // not move its keys when it grows.
  std::vector<const std::string*> paths GUARDED_BY(mutex);  // those of the numbers, which stay where they are
};

ItemTable& itemTable() {
  static Lasting<ItemTable> table;  // other threads may use it while the process ends
  return *table;
}

const std::string& noPath() {
  static Lasting<std::string> none;
  return *none;
}

}  // namespace

std::string joinPath(const std::string& folder, const std::string& name) {
  return folder == "/" ? "/" + name : folder + "/" + name;
}
std::string folderOfPath(const std::string& path) {
  const std::size_t slash = path.rfind('/');
  return slash == 0 ? "/" : path.substr(0, slash);
}
std::string lastPart(const std::string& path) { return path.substr(path.rfind('/') + 1); }

std::int32_t numberOfPath(const std::string& canonical) {
  ItemTable& table = itemTable();
  const Lock lock(table.mutex);
  if (const auto known = table.numbers.find(canonical); known != table.numbers.end()) return known->second;
  const auto number = static_cast<std::int32_t>(firstNumber + table.paths.size());
  table.paths.push_back(&noPath());  // and stays so when there is no memory for the name
  // If emplace throws, the entry is used up all the same, so the next path gets the next number
  // and entries and numbers stay in step.
  table.paths.back() = &table.numbers.emplace(canonical, number).first->first;
  return number;
}

const std::string& pathOfNumber(std::int32_t number) {
  ItemTable& table = itemTable();
  const Lock lock(table.mutex);
  // Reckoned in 64 bits, so that a very low number from a caller cannot overflow.
  const std::int64_t index = std::int64_t{number} - firstNumber;
  if (index < 0 || index >= static_cast<std::int64_t>(table.paths.size())) return noPath();
  // The reference may outlive the lock, since no path is ever taken out or changed.
  return *table.paths[static_cast<std::size_t>(index)];
}

OSErr realPath(const std::string& path, std::string* real) {
  const std::unique_ptr<char, decltype(&std::free)> found(realpath(path.c_str(), nullptr), std::free);
  if (!found) return errorFromErrno(errno);
  *real = found.get();
  return noErr;
}

bool itemExists(const std::string& path) {
  struct stat status;
  return !path.empty() && lstat(path.c_str(), &status) == 0;
}
bool isFolder(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}
bool isNoFile(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode) && !S_ISLNK(status.st_mode);
}

bool isFileAt(int file, const std::string& path) {
  struct stat open, there;
  return fstat(file, &open) == 0 && stat(path.c_str(), &there) == 0 && open.st_dev == there.st_dev &&
         open.st_ino == there.st_ino;
}

std::string pathOfOpenFile(int file, const std::string& known) {
  if (isFileAt(file, known)) return known;
  char path[PATH_MAX];
  const ssize_t size = readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path);
  // readlink puts no zero at the end, so its count bounds the text; a failure gives an empty one.
  std::string now(path, size > 0 ? static_cast<std::size_t>(size) : 0);
  // The system marks names that are gone, in a way that other files may be called.
  return !now.empty() && isFileAt(file, now) ? now : std::string();
}

ItemPath::ItemPath(const FSRef& item) {
  const Place place = std::bit_cast<Place>(item);
  const std::string& path = pathOfNumber(place.number);
  // A number that was never given makes the whole text empty, whatever the name holds.
  const auto length = path.empty() ? 0 : static_cast<int>(strnlen(place.name, sizeof place.name));
  // Number of "/a" with name "b" gives "/a/b". No slash is added behind the root, nor when the
  // name is empty because the number stands for the whole path.
  std::snprintf(text_, sizeof text_, "%s%s%.*s", path.c_str(), length == 0 || path == "/" ? "" : "/", length,
                place.name);
}

FSRef itemAt(const std::string& canonical) {
  Place place{};
  const std::string name = lastPart(canonical);
  const bool fits = name.size() <= sizeof place.name;
  if (fits) name.copy(place.name, sizeof place.name);
  // For "/" the name is empty and the folder is "/" again, so ItemPath gives back "/".
  place.number = numberOfPath(fits ? folderOfPath(canonical) : canonical);
  return std::bit_cast<FSRef>(place);
}

OSErr canonicalPath(const std::string& path, std::string* canonical) {
  if (path.empty()) return fnfErr;
  if (path.size() >= PATH_MAX) return errNameTooLong;
  std::string bare = path;
  while (bare.size() > 1 && bare.back() == '/') bare.pop_back();
  const std::string name = lastPart(bare);
  // These have no name of their own that could be kept, so the whole path is resolved. "/" comes
  // here with an empty name.
  if (name.empty() || name == "." || name == "..") return realPath(bare, canonical);

  const std::size_t slash = bare.rfind('/');
  const std::string folder = slash == std::string::npos ? "." : bare.substr(0, slash + 1);
  std::string realFolder;
  // Lets callers tell a missing folder from a missing item.
  if (const OSErr error = realPath(folder, &realFolder)) return error == fnfErr ? dirNFErr : error;

  struct stat status;
  // The second stat overwrites the status of the link with that of its target.
  if (lstat(bare.c_str(), &status) == 0 && S_ISLNK(status.st_mode) && stat(bare.c_str(), &status) == 0 &&
      S_ISDIR(status.st_mode)) {
    std::string volumes;
    const bool isVolume = realPath(hostRoot() / "Volumes", &volumes) == noErr && realFolder == volumes;
    // With a link to a folder at "/x/l", "/x/l" stays the link and "/x/l/" becomes the folder. A
    // link directly in the host's Volumes is followed either way.
    if (isVolume || path.back() == '/') return realPath(bare, canonical);
  }
  *canonical = joinPath(realFolder, name);
  return noErr;
}
