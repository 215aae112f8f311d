/*
 * Names, locks and clears away files whose names start with a dot and carry a random mark. A lock
 * on the open file shows that somebody still uses it. holdTemporary keeps such locks for the
 * process in one shared map, while removeAbandoned takes whatever lock it can get at once as the
 * sign that nobody is left. Both sides check after locking that the path still leads to the file
 * they opened, since it can be removed or replaced between open and lock.
 */
#include "host/files/temporary_files.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <iterator>
#include <map>

#include "host/clock.h"
#include "host/file_moves.h"
#include "host/files/folder_names.h"
#include "host/files/items.h"
#include "host/files/open_references.h"
#include "host/files/side_files.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

using Mark = std::array<char, markSize>;
constexpr char digits[] = "0123456789ABCDEF";

// Open descriptors by path. A lock lasts only while its descriptor is open, so an entry stays here
// for as long as the file is to count as in use.
struct HeldFiles {
  Mutex mutex;
  std::map<std::string, Descriptor> files GUARDED_BY(mutex);
};
HeldFiles& heldFiles() {
  static Lasting<HeldFiles> files;  // other threads may use it while the process ends
  return *files;
}

// Folders in which many files lie, and when it is worth to look at all of them again.
struct LargeFolders {
  Mutex mutex;
  std::map<std::string, std::uint64_t> next GUARDED_BY(mutex);
};
LargeFolders& largeFolders() {
  static Lasting<LargeFolders> folders;
  return *folders;
}
// A folder without an entry may be looked into at once; only those with many files get a time to
// wait for.
bool isTimeToLookInto(const std::string& folder) {
  LargeFolders& large = largeFolders();
  const Lock lock(large.mutex);
  const auto known = large.next.find(folder);
  return known == large.next.end() || HostNanoseconds() >= known->second;
}
// So that no more than a hundredth of the time is spent with it.
void noteLook(const std::string& folder, std::size_t fileCount, std::uint64_t start) {
  constexpr std::size_t few = 1000;
  LargeFolders& large = largeFolders();
  const Lock lock(large.mutex);
  const std::uint64_t now = HostNanoseconds();
  if (fileCount <= few) {
    large.next.erase(folder);
  } else {
    // A look that took 2 seconds puts off the next one until 200 seconds after its end.
    large.next[folder] = now + 100 * (now - start);
  }
}

// O_NOFOLLOW refuses a symbolic link, and O_NONBLOCK keeps a FIFO of such a name from holding up
// the caller. Open for reading and writing, the descriptor can take either kind of lock.
Descriptor openTemporary(const std::string& path) {
  return Descriptor(open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY));
}

// ".new " and the mark, as in replacement.cpp.
bool isReplacement(const std::string& name) {
  constexpr std::size_t markPlace = 5;
  return name.starts_with(".new ") && placeOfMark(name) == markPlace && name.size() == markPlace + markSize;
}

}  // namespace

std::array<char, markSize> uniqueMark() {
  std::uint8_t random[markSize];
  // A call that fails or brings fewer bytes is repeated, so the mark is never made from a partly
  // filled array.
  while (getrandom(random, sizeof random, 0) != static_cast<ssize_t>(sizeof random)) {
  }
  Mark mark;
  // The low four bits of a byte choose the digit. As 256 is a multiple of 16, all digits are
  // equally likely.
  std::transform(random, random + markSize, mark.begin(),
                 [](std::uint8_t byte) { return digits[byte & 15]; });
  return mark;
}

std::size_t placeOfMark(const std::string& name) {
  if (name[0] != '.') return name.npos;
  // The name itself may contain blanks, so each one is tried: in ".My film <mark>.mov" the first
  // is followed by "film" and fails, the second fits.
  for (std::size_t blank = name.find(' '); blank != name.npos; blank = name.find(' ', blank + 1)) {
    const std::size_t start = blank + 1, end = start + markSize;
    // The size is tested first. When only digits follow, the search gives npos, which is also not
    // less than the end.
    const bool isMark = name.size() >= end && name.find_first_not_of(digits, start) >= end;
    if (isMark && (name.size() == end || name[end] == '.')) return start;
  }
  return name.npos;
}
bool isTemporary(const std::string& path) { return placeOfMark(lastPart(path)) != path.npos; }

bool lockTemporary(const Descriptor& file, const std::string& path) {
  struct flock lock = temporaryLock();
  while (fcntl(*file, F_OFD_SETLKW, &lock) != 0 && errno == EINTR) {
  }  // some volumes have no locks
  // While this waited, the one who had the lock may have removed the file. The lock is then on a
  // file without a name and of no use.
  return isFileAt(*file, path);
}

bool holdTemporary(const std::string& path) {
  bool isHeld = true;
  withoutExceptions([&] {
    if (!isTemporary(path)) return;
    Descriptor file = openTemporary(path);
    HeldFiles& held = heldFiles();
    const Lock lock(held.mutex);
    // Must come before locking: these locks belong to the open file, not to the process, so an
    // older descriptor for the same file would make the wait below endless.
    held.files.erase(path);
    isHeld = file && lockTemporary(file, path);
    if (isHeld) held.files.emplace(path, std::move(file));
  });
  return isHeld;
}

void removeAbandoned(const std::string& folder) {
  if (!isTimeToLookInto(folder)) return;
  const std::uint64_t start = HostNanoseconds();
  std::size_t count = 0;
  FolderNames names(folder);
  while (const char* const name = names.next()) {
    ++count;
    if (!isTemporary(name)) continue;
    const std::string path = joinPath(folder, name);
    // The side file of a temporary file is called like that one, and goes with it, also when that one gets
    // its name at this moment. What else lies there was to replace a side file.
    const std::string owner = fileOfSideFile(path);
    if (!owner.empty() && (!isReplacement(name) || itemExists(owner))) continue;
    // Opened anew for each name; leaving the round closes it and gives the lock back.
    const Descriptor file = openTemporary(path);
    struct stat status;
    struct flock lock = temporaryLock();
    // Nothing here waits. A file that is locked, cannot be opened or is not a regular one is
    // passed over, and the last test makes sure that the name still belongs to the file now
    // locked.
    if (!file || fstat(*file, &status) != 0 || !S_ISREG(status.st_mode) ||
        fcntl(*file, F_OFD_SETLK, &lock) != 0 || !isFileAt(*file, path)) {
      continue;
    }
    // Done while the lock is held, so that whoever waits in lockTemporary gets it only afterwards
    // and finds the file gone.
    unlink(path.c_str());
    removeSideFile(sideFilePath(path));
  }
  noteLook(folder, count, start);
}

// Makes ".Film <mark>.mov" out of "Film.mov". With at most 40 units of the name and 16 of the
// extension the result has no more than 90, well within the 255 there are.
void FSMakeTemporaryName(HFSUniStr255* name) {
  UniChar* const begin = name->unicode;
  UniChar* const end = begin + name->length;
  UniChar* dot = std::find(std::make_reverse_iterator(end), std::make_reverse_iterator(begin), u'.').base();
  // The reverse search ends one behind the dot, or at the beginning when there is none; then the
  // extension is empty.
  dot = dot == begin ? end : dot - 1;
  constexpr std::ptrdiff_t longestName = 40, longestExtension = 16;
  const auto isHalfCharacter = [](UniChar unit) { return unit >> 10 == 0xD800 >> 10; };
  HFSUniStr255 made{};
  UniChar* next = made.unicode;
  *next++ = '.';
  next = std::copy(begin, std::min(dot, begin + longestName), next);
  // The cut may have split a surrogate pair; its first half alone would be no valid text. With an
  // empty name this looks at the leading dot, which is harmless.
  if (isHalfCharacter(next[-1])) --next;
  *next++ = ' ';
  const Mark mark = uniqueMark();
  next = std::copy(mark.begin(), mark.end(), next);
  next = std::copy(dot, std::min(end, dot + longestExtension), next);
  if (isHalfCharacter(next[-1])) --next;
  made.length = static_cast<std::uint16_t>(next - made.unicode);
  *name = made;
}
