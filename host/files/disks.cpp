/*
 * Reads a table of mounts and keeps the folders where users' disks are. A mount counts by its
 * device name or type, and is then dropped when it is a packed program, belongs to the system or
 * is listed already.
 */
#include "host/files/disks.h"

#include <mntent.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string_view>

namespace {

// The character after the prefix decides: "/usr/local" lies in "/usr", but "/usrlocal" does not.
bool isAtOrIn(std::string_view path, std::string_view folder) {
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

// What the system itself needs has partitions of its own on some machines.
bool isOfSystem(std::string_view folder) {
  constexpr std::string_view places[] = {"/boot", "/efi",  "/etc", "/lib", "/nix", "/opt",
                                         "/proc", "/snap", "/sys", "/usr", "/var"};
  return folder == "/" ||
         std::ranges::any_of(places, [&](std::string_view place) { return isAtOrIn(folder, place); });
}

// Where people keep files in memory, as in /tmp of newer systems.
bool isDiskInMemory(const mntent& mount) {
  // Memory file systems below /dev and /run hold what running programs share, not users' files.
  return std::string_view(mount.mnt_type) == "tmpfs" && !isAtOrIn(mount.mnt_dir, "/dev") &&
         !isAtOrIn(mount.mnt_dir, "/run");
}

}  // namespace

std::vector<std::string> foldersOfDisks(const char* table) {
  std::vector<std::string> folders;
  const std::unique_ptr<FILE, int (*)(FILE*)> mounts(setmntent(table, "r"), endmntent);
  mntent mount;
  char text[4096];
  // A table that cannot be opened gives an empty list, and the pointer then has nothing to close.
  while (mounts && getmntent_r(mounts.get(), &mount, text, sizeof text)) {
    const bool isDisk = std::string_view(mount.mnt_fsname).starts_with("/dev/") ||
                        std::string_view(mount.mnt_type) == "zfs" || isDiskInMemory(mount);
    const bool isPackedProgram = std::string_view(mount.mnt_type) == "squashfs";
    if (isDisk && !isPackedProgram && !isOfSystem(mount.mnt_dir) &&
        !std::ranges::count(folders, mount.mnt_dir))
      folders.emplace_back(mount.mnt_dir);
  }
  return folders;
}
