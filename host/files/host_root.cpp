/*
 * Finds the host's own folder once per process and leads paths into it. The starting folder is
 * noted during static initialization, because a relative library name counts from there.
 * hostPath() strips the boot volume first and then puts the root before the folders that the host
 * holds itself.
 */
#include "host/files/host_root.h"

#include <dlfcn.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>

namespace {

// The folder in which the program was started: the library's name may count from there, and the program may
// leave it later.
struct StartFolder {
  char path[PATH_MAX];
  StartFolder() {
    if (!getcwd(path, sizeof path)) *path = 0;
  }
};
const StartFolder startFolder;

std::filesystem::path besideLibrary() {
  Dl_info library{};
  dladdr(reinterpret_cast<const void*>(&hostRoot), &library);
  const std::filesystem::path file = library.dli_fname ? library.dli_fname : "";
  // An absolute library name replaces startFolder.path, as operator/ does with an absolute right
  // side.
  return (startFolder.path / file).parent_path() / "halden";
}

std::filesystem::path findHostRoot() {
  const char* named = secure_getenv("HALDEN_ROOT");
  return named && *named ? std::filesystem::absolute(named) : besideLibrary();
}

}  // namespace

const std::filesystem::path& hostRoot() {
  // Never freed, so the reference stays good while other statics are destroyed.
  static const auto& root = *new std::filesystem::path(findHostRoot());
  return root;
}

std::string hostPath(std::string_view path) {
  const auto beginsWith = [&](std::string_view folder) {
    // The next character must end the part: "/LibraryX" does not begin with "/Library".
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
  };
  constexpr std::string_view bootVolume = "/Volumes/Halden";
  while (path.starts_with("//")) path.remove_prefix(1);
  // "/Volumes/Halden/Library/A" becomes "/Library/A", which then goes below the host's root.
  while (beginsWith(bootVolume)) {
    path.remove_prefix(bootVolume.size());
    while (path.starts_with("//")) path.remove_prefix(1);
    if (path.empty()) return "/";
  }
  if (beginsWith("/System") || beginsWith("/Library") || beginsWith("/Volumes"))
    return hostRoot().string().append(path);
  return std::string(path);
}
