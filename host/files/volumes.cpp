/*
 * Lists the volumes and translates between them and paths. allVolumes reads the folder anew unless
 * its change time says that it is still empty, resolves each item to its real folder, and gives
 * each distinct root a number that is kept in a map for the whole process. volumeOfPath and
 * FSGetVolumeInfo both choose from that list, and keptPath turns a canonical path into one
 * relative to the chosen volume. Paths are compared as text, so they must be canonical before they
 * come here.
 */
#include "host/files/volumes.h"

#include <mntent.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <map>
#include <memory>
#include <system_error>

#include "host/disk_size.h"
#include "host/files.h"
#include "host/files/folder_names.h"
#include "host/files/host_root.h"
#include "host/files/items.h"
#include "host/files/names.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace fs = std::filesystem;

namespace {

// The first root gets -2, the next -3, as -1 is the boot volume. Entries are not removed, so the
// size of the map always yields an unused number, and a volume that comes back gets its old one.
std::int16_t referenceOfRoot(const std::string& root) {
  static Mutex mutex;
  static Lasting<std::map<std::string, std::int16_t>> references GUARDED_BY(mutex);
  const Lock lock(mutex);
  const auto next = static_cast<std::int16_t>(-2 - static_cast<int>(references->size()));
  return references->try_emplace(root, next).first->second;
}

// The character behind the folder must be a slash, otherwise "/mnt/ab" would lie below "/mnt/a".
// The root already ends with its slash and needs no such test.
bool liesBelow(const std::string& path, const std::string& folder) {
  return path.size() > folder.size() && path.starts_with(folder) &&
         (folder == "/" || path[folder.size()] == '/');
}

// Mostly there is no volume but the first one. The folder then need not be read for every path: it has
// changed when one comes.
class VolumesFolder {
 public:
  // The state is taken here, before the names are read. If something is added during the reading,
  // the time remembered is the older one and the next call reads again.
  VolumesFolder() { isThere_ = stat((hostRoot() / "Volumes").c_str(), &status_) == 0; }
  bool isKnownToBeEmpty() const { return isThere_ && change() == emptySince_; }
  void rememberAsEmpty() const {
    // What changes within the same tick of the file system's clock would not be seen.
    constexpr std::time_t longerThanATick = 2;
    if (isThere_ && std::time(nullptr) - status_.st_ctim.tv_sec > longerThanATick) emptySince_ = change();
  }

 private:
  std::int64_t change() const {
    return std::int64_t{status_.st_ctim.tv_sec} * 1'000'000'000 + status_.st_ctim.tv_nsec;
  }
  static inline std::atomic<std::int64_t> emptySince_{-1};
  struct stat status_;
  bool isThere_;
};

// The host's own folders, which stay where they are while it runs.
const std::string& canonicalInHost(const char* folder) {
  // An empty entry means that the path could not be resolved yet, and the next call tries again.
  // References into a map stay good when others are added, so one can be returned.
  static Mutex mutex;
  static Lasting<std::map<std::string, std::string>> known GUARDED_BY(mutex);
  const Lock lock(mutex);
  std::string& path = (*known)[folder];
  std::error_code error;
  if (path.empty()) path = fs::weakly_canonical(hostRoot().string() + folder, error);
  return path;
}

bool isNetwork(long fileSystem) {
  constexpr std::uint32_t network[] = {
      0x00006969,              // NFS
      0x0000517B, 0xFF534D42,  // SMB and CIFS
      0xFE534D42,              // SMB 2
      0x5346414F, 0x6B414653,  // AFS
      0x00C36400,              // Ceph
      0x73757245,              // Coda
      0x0BD00BD0,              // Lustre
  };
  // The type is a signed number in the system's structure; the cast lets values with the top bit
  // set match.
  return std::find(std::begin(network), std::end(network), static_cast<std::uint32_t>(fileSystem)) !=
         std::end(network);
}

bool isAtOrBelow(const std::string& path, const std::string& folder) {
  return path == folder || liesBelow(path, folder);
}

// Whether an item of the folder `Volumes` stands for a server on which the path does not lie. Only names are
// compared: a server that does not answer holds up whoever looks at it.
bool isOtherServer(const fs::path& item, const std::string& path) {
  constexpr std::string_view kinds[] = {"nfs", "nfs4", "cifs", "smb3", "afs", "ceph", "coda", "lustre"};
  std::error_code isNoLink;
  // Reads just the text of the link and does not go to its target. An absolute target replaces the
  // parent folder in the next line, a relative one is put behind it.
  const fs::path target = fs::read_symlink(item, isNoLink);
  const std::string place = (isNoLink ? item : item.parent_path() / target).lexically_normal();
  const std::unique_ptr<FILE, int (*)(FILE*)> table(setmntent("/proc/self/mounts", "r"), endmntent);
  mntent mount;
  char text[4096];
  while (table && getmntent_r(table.get(), &mount, text, sizeof text)) {
    // Counts only if the server's mount holds the item but not the path: for "/net/a/x" an item on
    // "/net/b" is left out, one on "/net/a" stays. If the table cannot be opened, nothing is left
    // out.
    if (std::ranges::find(kinds, mount.mnt_type) != std::end(kinds) && isAtOrBelow(place, mount.mnt_dir) &&
        !isAtOrBelow(path, mount.mnt_dir)) {
      return true;
    }
  }
  return false;
}

}  // namespace

std::vector<Volume> allVolumes(const std::string& around) {
  // The boot volume stays at the front: sorting starts behind it, and volumeOfPath relies on it.
  std::vector<Volume> volumes{{-1, bootVolumeName, "/"}};
  const VolumesFolder folder;
  if (folder.isKnownToBeEmpty()) return volumes;
  const fs::path all = hostRoot() / "Volumes";
  FolderNames names(all);
  const char* each = names.next();
  // Only a folder that could be opened and gave no name is empty; one that cannot be read must not
  // be remembered as such.
  if (names.isOpen() && !each) folder.rememberAsEmpty();
  for (; each; each = names.next()) {
    const std::string name = each;
    // Has to come before canonical and is_directory, which would touch the server.
    if (!around.empty() && isOtherServer(all / name, around)) continue;
    std::error_code unreachable;
    const std::string root = fs::canonical(all / name, unreachable);
    if (unreachable || !fs::is_directory(root, unreachable) || name == bootVolumeName || name[0] == '.')
      continue;
    volumes.push_back({0, name, root});
  }
  std::sort(volumes.begin() + 1, volumes.end(),
            [](const Volume& a, const Volume& b) { return a.name < b.name; });
  // Two links to one folder are one volume, under the first name.
  for (auto volume = volumes.begin() + 1; volume != volumes.end();) {
    // Compares with all that were kept so far, the boot volume too, so a link to "/" disappears
    // here. Sorting first decides which name wins, and numbers are given only to those that stay.
    const bool known =
        std::any_of(volumes.begin(), volume, [&](const Volume& v) { return v.root == volume->root; });
    if (known) {
      volume = volumes.erase(volume);
    } else {
      volume->reference = referenceOfRoot(volume->root);
      ++volume;
    }
  }
  return volumes;
}

Volume volumeOfPath(const std::string& canonical) {
  const std::vector<Volume> volumes = allVolumes(canonical);
  const Volume* innermost = &volumes.front();
  for (const Volume& volume : volumes) {
    // The longest root that holds the path wins: with "/", "/mnt/a" and "/mnt/a/b", the path
    // "/mnt/a/b/c" belongs to the last. The first volume is the fallback, as every absolute path
    // lies on it.
    if (isAtOrBelow(canonical, volume.root) && volume.root.size() > innermost->root.size())
      innermost = &volume;
  }
  return *innermost;
}

bool isLocalPath(const std::string& path) {
  struct statfs place;
  if (statfs(path.c_str(), &place) == 0) return !isNetwork(place.f_type);
  // A path that does not exist yet is judged by the nearest folder above it that answers. If not
  // even the root does, it counts as local.
  return path == "/" || isLocalPath(folderOfPath(path));
}

// The path must lie on the given volume, since the length of the root is cut from its front. With
// the root "/mnt/usb" and the name "Stick", "/mnt/usb/a" becomes "/Volumes/Stick/a".
std::string keptPath(const std::string& canonical, const Volume& volume) {
  if (volume.root != "/") return "/Volumes/" + volume.name + canonical.substr(volume.root.size());
  for (const char* folder : {"/System", "/Library"}) {
    const std::string& inHost = canonicalInHost(folder);
    if (!inHost.empty() && (canonical == inHost || liesBelow(canonical, inHost)))
      return folder + canonical.substr(inHost.size());
  }
  return canonical;
}

std::int64_t sizeOfDisk(const FSRef& file) {
  struct statfs disk;
  std::int64_t size = 0;
  if (statfs(itemPath(file).c_str(), &disk) != 0) return 0;
  // A product that does not fit becomes the largest number instead of wrapping round; 0 stands for
  // a disk that could not be asked.
  const bool isTooMuch = __builtin_mul_overflow(disk.f_blocks, disk.f_bsize, &size);
  return isTooMuch ? INT64_MAX : size;
}

OSErr FSGetVolumeInfo(std::int16_t volume, std::int32_t index, VolumeInfo* info, HFSUniStr255* name) {
  return withoutExceptions([&]() -> OSErr {
    std::int32_t position = 0;
    for (const Volume& known : allVolumes()) {
      ++position;
      // A positive index counts from 1, the boot volume, and the reference is then ignored.
      // Otherwise the reference decides, with 0 for the boot volume. A caller can raise the index
      // until fnfErr ends the list.
      if (index > 0 ? position != index : known.reference != (volume ? volume : bootVolume)) continue;
      if (info) {
        struct statfs room;
        if (statfs(known.root.c_str(), &room) != 0) return errorFromErrno(errno);
        const auto freeBytes =
            static_cast<std::uint64_t>(room.f_bavail) * static_cast<std::uint64_t>(room.f_bsize);
        *info = {known.reference, 0, freeBytes, !isNetwork(room.f_type)};
      }
      if (name) unicodeName(known.name, known.root, name);
      return noErr;
    }
    return fnfErr;
  });
}
