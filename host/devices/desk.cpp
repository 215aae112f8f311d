/*
 * Loads desk.so from the host root when desk() is first called, and keeps the Desk that its
 * haldenDesk function returns. Null means that there is none: HALDEN_DESK is "off", the library is
 * missing or does not load, or the program has special rights. That answer is kept too, so a later
 * change of the environment has no effect.
 */
#include "host/desk/desk.h"

#include <dlfcn.h>
#include <sys/auxv.h>

#include <cstdlib>
#include <string_view>

#include "host/errors.h"
#include "host/files/host_root.h"
#include "host/system.h"

namespace {

const Desk* load() {
  const char* wanted = std::getenv("HALDEN_DESK");
  if (wanted && std::string_view(wanted) == "off") return nullptr;
  const auto file = hostRoot() / "desk.so";
  // With an error code, a failed lookup counts as missing and does not throw.
  std::error_code error;
  if (!std::filesystem::exists(file, error)) return nullptr;
  // What shows windows and plays sounds loads whatever the environment names, and that is the user's.
  if (getauxval(AT_SECURE) != 0) {
    SystemLog(5, "No display and no sound: this program runs with special rights");
    return nullptr;
  }
  void* library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* function = library ? dlsym(library, "haldenDesk") : nullptr;
  if (function) return reinterpret_cast<decltype(&haldenDesk)>(function)();
  const char* reason = dlerror();
  SystemLog(4, reason ? reason : "desk.so has no haldenDesk");
  return nullptr;
}

}  // namespace

const Desk* desk() {
  return withoutExceptions([] {
    static const Desk* const loaded = load();
    return loaded;
  });
}
