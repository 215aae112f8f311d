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
