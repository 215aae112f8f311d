#include "host/files/host_root.h"

#include <dlfcn.h>

#include <cstdlib>

namespace {

std::filesystem::path findHostRoot() {
  if (const char* named = secure_getenv("HALDEN_ROOT"); named && *named)
    return std::filesystem::absolute(named);
  Dl_info library{};
  dladdr(reinterpret_cast<const void*>(&hostRoot), &library);
  const std::filesystem::path file = library.dli_fname ? library.dli_fname : "";
  return std::filesystem::absolute(file).parent_path() / "halden";
}

}  // namespace

const std::filesystem::path& hostRoot() {
  static const std::filesystem::path root = findHostRoot();
  return root;
}

std::string hostPath(std::string_view path) {
  const auto beginsWith = [&](std::string_view folder) {
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
  };
  constexpr std::string_view bootVolume = "/Volumes/Halden";
  while (path.starts_with("//")) path.remove_prefix(1);
  while (beginsWith(bootVolume)) {
    path.remove_prefix(bootVolume.size());
    while (path.starts_with("//")) path.remove_prefix(1);
    if (path.empty()) return "/";
  }
  if (beginsWith("/System") || beginsWith("/Library") || beginsWith("/Volumes"))
    return hostRoot().string().append(path);
  return std::string(path);
}
