// Loading the shared objects in the host's Components folder and in the user's.
#include <dlfcn.h>
#include <link.h>
#include <sys/auxv.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>

#include "host/files/folder_names.h"
#include "host/files/folders.h"
#include "host/files/host_root.h"
#include "host/mutex.h"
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
  const std::filesystem::path folder = file.parent_path();
  if (folder == userComponentsFolder() && !isPrivateFolder(folder)) {
    return {nullptr, 0, "others may enter its folder: chmod 700 " + folder.string()};
  }
  if (!isWhole(file)) return {nullptr, 0, "the file is not complete"};
  void* library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* function = library ? dlsym(library, "haldenComponents") : nullptr;
  if (!function) {
    const char* reason = dlerror();
    return {nullptr, 0, reason ? reason : "it has no components"};
  }
  try {
    plugIn.registrations = reinterpret_cast<decltype(&haldenComponents)>(function)(&plugIn.count);
  } catch (const std::bad_alloc&) {
    throw;  // it is tried again
  } catch (...) {
    return {nullptr, 0, "it failed with an exception"};
  }
  if (!plugIn.registrations && plugIn.count > 0) return {nullptr, 0, "it has no components"};
  return plugIn;
}

using FilesByName = std::map<std::filesystem::path, std::filesystem::path>;

void addFiles(const std::filesystem::path& folder, FilesByName* files) {
  FolderNames names(folder);
  while (const char* const each = names.next()) {
    const std::filesystem::path name = each;
    if (name.extension() == ".so") (*files)[name] = folder / name;
  }
}

// A plug-in of the user's takes the place of the host's of the same name, unless others may have put it
// there; then it is only named as one that does not load. A program with special rights runs nothing that its
// user has put there.
std::vector<std::filesystem::path> filesToLoad() {
  FilesByName byName;
  addFiles(hostRoot() / "Components", &byName);
  const std::filesystem::path own = userComponentsFolder();
  if (getauxval(AT_SECURE) == 0 && !own.empty()) {
    FilesByName users;
    addFiles(own, &users);
    if (isPrivateFolder(own)) users.swap(byName);
    byName.merge(users);
  }
  std::vector<std::filesystem::path> files;
  for (const auto& [name, file] : byName) files.push_back(file);
  return files;
}

// When memory runs short on the way, the next call goes on from there.
void registerAll(const std::vector<std::filesystem::path>& files, const std::vector<PlugIn>& plugIns) {
  static std::size_t file = 0, component = 0;
  for (; file < files.size(); ++file, component = 0) {
    const PlugIn& plugIn = plugIns[file];
    if (!plugIn.failure.empty()) {
      const std::string text =
          WithoutControlCharacters("Component not loaded: " + files[file].string() + ": " + plugIn.failure);
      SystemLog(3, text.c_str());
      std::fprintf(stderr, "%s\n", text.c_str());  // nobody who writes a plug-in looks into the log first
    }
    for (; component < plugIn.count; ++component) addComponent(plugIn.registrations[component]);
  }
}

// Plug-ins may call the registry while they are loaded.
thread_local bool isLoading = false;
struct Loading {
  Loading() { isLoading = true; }
  ~Loading() { isLoading = false; }
};

}  // namespace

void loadPlugIns() {
  static Mutex lock;
  static std::atomic<bool> done = false;
  if (done.load(std::memory_order_acquire) || isLoading) return;
  const Loading loading;
  // The loader has a lock of its own, which another thread may hold that comes here out of a library that it
  // loads. So each thread loads them all, which costs nothing the second time, and only registering waits.
  const std::vector<std::filesystem::path> files = filesToLoad();
  std::vector<PlugIn> plugIns;
  for (const auto& file : files) plugIns.push_back(load(file));
  const Lock guard(lock);
  if (!done.load(std::memory_order_relaxed)) registerAll(files, plugIns);
  done.store(true, std::memory_order_release);
}
