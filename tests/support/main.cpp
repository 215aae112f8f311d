// Runs the tests of one folder. Every process gets a host folder, a home, a working folder and one for temporary
// files of its own, so that tests neither see each other nor touch the user's files.
#include <gtest/gtest.h>
#include <mntent.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <string_view>
#include <system_error>
#include <vector>

#include "host/memory/block.h"
#include "tests/support/each_alone.h"
#include "tests/support/host_folder.h"

namespace fs = std::filesystem;

namespace {

fs::path scratchPath;

fs::path makeScratch() {
  const char* base = std::getenv("TMPDIR");
  std::string name = std::string(base ? base : "/tmp") + "/kinemo-test-XXXXXX";
  if (!mkdtemp(name.data())) std::abort();
  return fs::canonical(name);
}

// Components and System are links into the build tree; what tests write lands in the scratch folder.
void layOutHost(const fs::path& root) {
  const fs::path built = BUILT_HOST_FOLDER;
  for (const char* name : {"Components", "Library", "Volumes"}) fs::create_directories(root / name);
  for (const auto& entry : fs::directory_iterator(built / "Components")) {
    fs::create_symlink(entry.path(), root / "Components" / entry.path().filename());
  }
  fs::copy(built / "System", root / "System", fs::copy_options::recursive);
}

}  // namespace

// Containers find no memory either when a test wants it so, see MemoryFailure.
void* operator new(std::size_t size) {
  void* const block = shallFail() ? nullptr : std::malloc(size ? size : 1);
  if (!block) throw std::bad_alloc();
  return block;
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return shallFail() ? nullptr : std::malloc(size ? size : 1);
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }
void operator delete(void* block, const std::nothrow_t&) noexcept { std::free(block); }

// Lost clips are looked for on all disks of the machine, where people and other tests have clips of the same names.
FILE* setmntent(const char* table, const char* mode) noexcept {
  return std::fopen(std::string_view(table) == "/proc/self/mounts" ? "/dev/null" : table, mode);
}

const fs::path& scratchFolder() { return scratchPath; }

int main(int argc, char** argv) {
  const int count = argc;
  std::vector<char*> arguments(argv, argv + argc);  // the next line takes out what it knows
  testing::InitGoogleTest(&argc, argv);
  if (GTEST_FLAG_GET(list_tests)) return RUN_ALL_TESTS();
  if (!choosesOneTest(count, arguments.data())) return runEachAlone(count, arguments.data());
  scratchPath = makeScratch();
  layOutHost(scratchPath / "halden");
  for (const char* name : {"home", "tmp", "config", "here"}) fs::create_directories(scratchPath / name);
  fs::current_path(scratchPath / "here");
  setenv("HALDEN_ROOT", (scratchPath / "halden").c_str(), 1);
  setenv("HALDEN_DESK", "off", 1);
  setenv("HALDEN_FONTS", "built-in", 1);  // pictures are the same everywhere
  setenv("HOME", (scratchPath / "home").c_str(), 1);
  setenv("XDG_CONFIG_HOME", (scratchPath / "config").c_str(), 1);
  setenv("TMPDIR", (scratchPath / "tmp").c_str(), 1);
  for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES"}) unsetenv(name);
  setenv("LANG", "en_US.UTF-8", 1);  // the tests expect the library's English texts
  const pid_t owner = getpid();
  const int result = RUN_ALL_TESTS();
  if (getpid() == owner) {
    std::error_code ignored;
    fs::remove_all(scratchPath, ignored);
  }
  return result;
}

#ifdef __SANITIZE_ADDRESS__
// With so many plug-ins the sanitizer loses its way in their thread-local memory when it looks for leaks.
extern "C" const char* __asan_default_options() { return "intercept_tls_get_addr=0"; }
// What fontconfig has read of its settings lies where the sanitizer does not look for addresses.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig\n"; }
#endif

#ifdef __SANITIZE_THREAD__
// The C library reads the time zone, and initialises what it loads, under locks of its own, which the
// sanitizer does not see.
extern "C" const char* __tsan_default_suppressions() { return "race:tzset_internal\nrace:_GLOBAL__sub_I_\n"; }
// A child made by fork has the library's threads too.
extern "C" const char* __tsan_default_options() { return "die_after_fork=0"; }
#endif
