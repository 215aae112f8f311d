/*
 * Lists the items of a folder and remembers the lists, so that repeated searches need not read the
 * same folders again. A remembered list is used as long as the folder has the same device, number
 * and time of change. One lock guards the table; the lists are not altered once they are in it,
 * and callers share them by pointer.
 */
#include "host/files/aliases/known_folders.h"

#include <sys/stat.h>

#include <ctime>
#include <unordered_map>

#include "host/files/folder_names.h"
#include "host/files/items.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

constexpr std::size_t mostItems = 1'000'000;  // some 30 MB

struct KnownFolders {
  Mutex mutex;
  std::unordered_map<std::string, std::shared_ptr<const KnownFolder>> folders GUARDED_BY(mutex);
  std::size_t items GUARDED_BY(mutex) = 0;
};
KnownFolders& knownFolders() {
  static Lasting<KnownFolders> all;
  return *all;
}

std::shared_ptr<const KnownFolder> recall(const std::string& path) {
  KnownFolders& known = knownFolders();
  const Lock lock(known.mutex);
  const auto found = known.folders.find(path);
  // The copied pointer keeps the list alive for its reader even if another thread clears the
  // table.
  return found == known.folders.end() ? nullptr : found->second;
}

void remember(const std::string& path, const std::shared_ptr<const KnownFolder>& folder) {
  KnownFolders& known = knownFolders();
  const Lock lock(known.mutex);
  if (known.items + folder->items.size() > mostItems) {
    known.folders.clear();
    known.items = 0;
  }
  auto& place = known.folders[path];
  // Replacing a list of 100 items by one of 60 must lower the sum by 40. The unsigned difference
  // wraps, but adding it wraps back to the right value.
  known.items += folder->items.size() - (place ? place->items.size() : 0);
  place = folder;
}

// What changes within the same tick of the file system's clock would not be seen.
std::int64_t settledChange(const struct stat& status) {
  constexpr std::time_t longerThanATick = 2;
  // 0 marks a change that is too recent to rely on, and lookIntoFolder then reads the folder anew
  // each time.
  if (std::time(nullptr) - status.st_ctim.tv_sec <= longerThanATick) return 0;
  return std::int64_t{status.st_ctim.tv_sec} * 1'000'000'000 + status.st_ctim.tv_nsec;
}

bool isFolderEntry(const std::string& folder, const dirent& entry) {
  return entry.d_type == DT_DIR || (entry.d_type == DT_UNKNOWN && isFolder(joinPath(folder, entry.d_name)));
}

// Some file systems of programs give every item this number.
constexpr std::uint64_t unknownNumber = 0xFFFFFFFF;

}  // namespace

std::shared_ptr<const KnownFolder> lookIntoFolder(const std::string& path, bool mayRead) {
  const std::shared_ptr<const KnownFolder> known = recall(path);
  // Answers from memory only, without checking for changes, or with null when the folder is not
  // known.
  if (!mayRead) return known;
  struct stat status;
  if (stat(path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return nullptr;
  // Taken before the names are read, so a change made during the reading shows up as a newer time
  // later on.
  const std::int64_t change = settledChange(status);
  if (known && change != 0 && known->change == change && known->number == status.st_ino &&
      known->device == status.st_dev)
    return known;

  const auto folder = std::make_shared<KnownFolder>();
  folder->device = status.st_dev;
  folder->number = status.st_ino;
  folder->change = change;
  FolderNames names(path);
  while (const dirent* const entry = names.nextEntry()) {
    const std::uint64_t number = entry->d_ino == unknownNumber ? 0 : entry->d_ino;
    // Names lie in one string and items keep their offsets: "a" and "bc" start at 0 and 2, each
    // closed by a zero byte.
    folder->items.push_back(
        {number, static_cast<std::uint32_t>(folder->names.size()), isFolderEntry(path, *entry)});
    folder->names.append(entry->d_name).push_back('\0');
  }
  remember(path, folder);
  return folder;
}
