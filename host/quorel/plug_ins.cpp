// Loading the shared objects in the host's Components folder and in the user's.
#include <dlfcn.h>
#include <link.h>
#include <sys/auxv.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>

#include "host/files/folders.h"
#include "host/files/host_root.h"
#include "host/quorel/record.h"
#include "host/system.h"

namespace {

struct PlugIn {
  const ComponentRegistration* registrations = nullptr;
  std::size_t count = 0;
  std::string failure;
};

// Whether the file has all that the loader maps. Of one that was copied only in part it would touch pages
// that are not there, which ends the process.
bool isWhole(const std::filesystem::path& file) {
  std::error_code error;
  const std::uintmax_t size = std::filesystem::file_size(file, error);
  std::ifstream in(file, std::ios::binary);
  ElfW(Ehdr) head{};
  if (error || !in.read(reinterpret_cast<char*>(&head), sizeof head)) return false;
  // What else is wrong with it, the loader finds itself.
  if (std::memcmp(head.e_ident, ELFMAG, SELFMAG) != 0 || head.e_phentsize != sizeof(ElfW(Phdr))) return true;
  in.seekg(static_cast<std::streamoff>(head.e_phoff));
  for (int i = 0; i < head.e_phnum; ++i) {
    ElfW(Phdr) part{};
    if (!in.read(reinterpret_cast<char*>(&part), sizeof part)) return false;
    if (part.p_type == PT_LOAD && (part.p_offset > size || part.p_filesz > size - part.p_offset))
      return false;
  }
  return true;
}

PlugIn load(const std::filesystem::path& file) {
  PlugIn plugIn;
  if (!isWhole(file)) return {nullptr, 0, "the file is not complete"};
  void* library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* function = library ? dlsym(library, "haldenComponents") : nullptr;
  if (!function) {
    const char* reason = dlerror();
    return {nullptr, 0, reason ? reason : "it has no components"};
  }
  try {
    plugIn.registrations = reinterpret_cast<decltype(&haldenComponents)>(function)(&plugIn.count);
  } catch (...) {
    return {nullptr, 0, "it failed with an exception"};
  }
  return plugIn;
}

using FilesByName = std::map<std::filesystem::path, std::filesystem::path>;

void addFiles(const std::filesystem::path& folder, FilesByName* files) {
  std::error_code error;
  for (std::filesystem::directory_iterator each(folder, error), end; !error && each != end;
       each.increment(error)) {
    if (each->path().extension() == ".so") (*files)[each->path().filename()] = each->path();
  }
}

// A plug-in of the user's takes the place of the host's of the same name. A program with special rights runs
// nothing that its user has put there.
std::vector<std::filesystem::path> filesToLoad() {
  FilesByName byName;
  addFiles(hostRoot() / "Components", &byName);
  const std::filesystem::path own = userComponentsFolder();
  if (getauxval(AT_SECURE) == 0 && !own.empty() && isPrivateFolder(own)) addFiles(own, &byName);
  std::vector<std::filesystem::path> files;
  for (const auto& [name, file] : byName) files.push_back(file);
  return files;
}

void registerAll(const std::vector<std::filesystem::path>& files, const std::vector<PlugIn>& plugIns) {
  for (std::size_t i = 0; i < files.size(); ++i) {
    const PlugIn& plugIn = plugIns[i];
    if (!plugIn.failure.empty()) {
      SystemLog(3, ("Component not loaded: " + files[i].string() + ": " + plugIn.failure).c_str());
    }
    for (std::size_t j = 0; j < plugIn.count; ++j) RegisterComponent(plugIn.registrations[j]);
  }
}

// Plug-ins may call the registry while they are loaded.
thread_local bool isLoading = false;

}  // namespace

void loadPlugIns() {
  static std::mutex& lock = *new std::mutex;
  static std::atomic<bool> done = false;
  if (done.load(std::memory_order_acquire) || isLoading) return;
  isLoading = true;
  // The loader has a lock of its own, which another thread may hold that comes here out of a library that it
  // loads. So each thread loads them all, which costs nothing the second time, and only registering waits.
  const std::vector<std::filesystem::path> files = filesToLoad();
  std::vector<PlugIn> plugIns;
  for (const auto& file : files) plugIns.push_back(load(file));
  {
    const std::lock_guard guard(lock);
    if (!done.load(std::memory_order_relaxed)) registerAll(files, plugIns);
    done.store(true, std::memory_order_release);
  }
  isLoading = false;
}
