/*
 * Finds the folders for settings, caches, temporary files, components and the host's own parts.
 * FSFindFolder chooses a path by kind, makes it if asked, checks the owner where others could
 * interfere, and only then makes the reference. FindFolder gives the same answer as a volume and a
 * folder number.
 */
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "host/files.h"
#include "host/files/folders.h"
#include "host/files/host_root.h"
#include "host/files/items.h"

namespace fs = std::filesystem;

namespace {

// An environment variable that names a folder; empty when it does not, or in a program with special rights.
fs::path folderFrom(const char* variable) {
  const char* value = secure_getenv(variable);
  return value && *value == '/' ? value : "";
}

OSErr makeFolders(const fs::path& folder, mode_t mode) {
  // Parents come first: for /a/b/c where only /a exists, the inner call makes /a/b. The root has
  // no relative part, which ends the recursion.
  if (folder.has_relative_path()) {
    std::error_code error;
    if (!fs::exists(folder.parent_path(), error)) {
      if (const OSErr failed = makeFolders(folder.parent_path(), mode)) return failed;
    }
  }
  // Another program may make the folder between the check and this call, so one that exists is no
  // error. A plain file of that name passes here as well, and FSFindFolder finds out at its end.
  return mkdir(folder.c_str(), mode) == 0 || errno == EEXIST ? noErr : errorFromErrno(errno);
}

// The folder for temporary files is shared by all users, so somebody else may have taken the name.
OSErr checkOwner(const fs::path& folder) {
  struct stat status;
  // Does not follow links, so a link to a folder is refused even when the user owns what it leads
  // to.
  if (lstat(folder.c_str(), &status) != 0) return errorFromErrno(errno);
  // No right may be left for group or others: 0755 & 077 is 055 and fails, while 0700 gives 0.
  return S_ISDIR(status.st_mode) && status.st_uid == geteuid() && (status.st_mode & 077) == 0 ? noErr
                                                                                              : permErr;
}

}  // namespace

fs::path homeFolder() {
  fs::path home = folderFrom("HOME");
  if (home.empty()) {
    std::vector<char> texts(16384);
    passwd entry, *found = nullptr;
    // The system's list of users helps out where HOME is missing or not absolute. If that fails
    // too, the path stays empty.
    if (getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &found) == 0 && found) home = found->pw_dir;
  }
  return home;
}

fs::path userComponentsFolder() {
  const fs::path home = homeFolder();
  // An empty home stays empty, since appending to it would give a path relative to the current
  // folder.
  return home.empty() ? home : home / ".local" / "lib" / "halden" / "Components";
}

bool isPrivateFolder(const fs::path& folder) { return checkOwner(folder) == noErr; }

OSErr FSFindFolder(std::int16_t, OSType kind, bool create, FSRef* folder) {
  return withoutExceptions([&]() -> OSErr {
    fs::path path;
    mode_t mode = 0777;
    switch (kind) {
      case 'pref':
        path = folderFrom("XDG_CONFIG_HOME");
        if (path.empty()) path = homeFolder() / ".config";
        mode = 0700;
        break;
      case 'csch':
        path = folderFrom("XDG_CACHE_HOME");
        if (path.empty()) path = homeFolder() / ".cache";
        mode = 0700;
        break;
      case 'temp':
        path = folderFrom("TMPDIR");
        // The user's number in the name gives each user a folder of their own in the shared place.
        path = (path.empty() ? "/tmp" : path) / ("halden-" + std::to_string(geteuid()));
        mode = 0700;
        break;
      case 'plug':
        path = geteuid() == 0 ? hostRoot() / "Components" : userComponentsFolder();
        mode = 0700;
        create = true;  // a new machine has it too, and nothing in it
        break;
      case 'apps':
        path = hostRoot() / "Applications";
        break;
      case 'extn':
        path = hostRoot() / "System" / "Extensions";
        break;
      case 'sprf':
        path = hostRoot() / "System" / "Panes";
        break;
      default:
        return fnfErr;
    }
    // With an empty home, the path for 'pref' is just ".config", which would otherwise be made in
    // the current folder.
    if (path.is_relative()) return fnfErr;  // a user without a home
    if (create) {
      if (const OSErr error = makeFolders(path, mode)) return error;
    }
    // Comes after the making, because mkdir leaves a folder that exists as it is, with its owner
    // and rights.
    if (kind == 'temp' || (kind == 'plug' && geteuid() != 0)) {
      if (const OSErr error = checkOwner(path)) return error;
    }
    bool isFolder;
    const OSErr error = FSPathMakeRef((path.string() + "/").c_str(), folder, &isFolder);
    return error ? error : isFolder ? noErr : dirNFErr;
  });
}

OSErr FindFolder(std::int16_t where, OSType kind, bool create, std::int16_t* volume, std::int32_t* folder) {
  FSRef item;
  FSCatalogInfo info;
  OSErr error = FSFindFolder(where, kind, create, &item);
  if (!error) error = FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  if (error) return error;
  // Either result may be NULL when the caller does not want it.
  if (volume) *volume = info.volume;
  if (folder) *folder = info.node;
  return noErr;
}
