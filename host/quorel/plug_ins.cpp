// Loading the shared objects in the host's Components folder.
#include <dlfcn.h>

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <utility>

#include "host/files/host_root.h"
#include "host/quorel/record.h"
#include "host/system.h"

namespace {

void loadPlugIn(const std::filesystem::path& file) {
  void* library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* function = library ? dlsym(library, "haldenComponents") : nullptr;
  if (!function) {
    const char* reason = dlerror();
    SystemLog(3, ("Component not loaded: " + file.string() + ": " + (reason ? reason : "")).c_str());
    return;
  }
  std::size_t count = 0;
  const ComponentRegistration* registrations =
      reinterpret_cast<decltype(&haldenComponents)>(function)(&count);
  for (std::size_t i = 0; i < count; ++i) RegisterComponent(registrations[i]);
}

void loadAll() {
  std::vector<std::filesystem::path> files;
  std::error_code error;
  for (std::filesystem::directory_iterator each(hostRoot() / "Components", error), end; !error && each != end;
       each.increment(error)) {
    if (each->path().extension() == ".so") files.push_back(each->path());
  }
  std::sort(files.begin(), files.end());
  for (const auto& file : files) loadPlugIn(file);
}

}  // namespace

void loadPlugIns() {
  // Plug-ins may call the registry while they are loaded, hence the recursive lock and two flags.
  static std::recursive_mutex lock;
  static bool begun = false;
  static std::atomic<bool> done = false;
  if (done.load(std::memory_order_acquire)) return;
  const std::lock_guard guard(lock);
  if (std::exchange(begun, true)) return;
  loadAll();
  done.store(true, std::memory_order_release);
}
