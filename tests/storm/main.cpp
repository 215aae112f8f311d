// Runs programs that do at random what the library allows: storm FIRST COUNT [AT_ONCE [SECONDS]]
//
// Each is a process of its own, and has a seed, from FIRST on. The seeds of those that crashed, hung or were called for
// a film that was gone are printed. With a COUNT of 0 the program runs in this process, for a debugger.
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <thread>

#include "tests/storm/program.h"

#if defined(__GLIBC__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// What is gone is not taken for what was there. Filling large blocks, such as sounds, would take most of the time.
extern "C" void __libc_free(void* block);
extern "C" void free(void* block) {
  if (block) std::memset(block, 90, std::min<std::size_t>(malloc_usable_size(block), 4096));
  __libc_free(block);
}
#endif

namespace {

using Clock = std::chrono::steady_clock;

struct Run {
  unsigned seed;
  Clock::time_point end;
  bool isLate = false;
};

[[noreturn]] void runAlone(unsigned seed) {
  runProgram(seed);
  std::exit(0);
}

}  // namespace

int main(int count, char** arguments) {
  const auto number = [&](int i, unsigned usual) {
    return i < count ? static_cast<unsigned>(std::strtoul(arguments[i], nullptr, 10)) : usual;
  };
  const unsigned first = number(1, 1), programs = number(2, 1), atOnce = number(3, 8),
                 patience = number(4, 25);
  setenv("HALDEN_DESK", "off", 0);
  setenv("HALDEN_FONTS", "built-in", 0);
  if (programs == 0) runAlone(first);

  std::map<pid_t, Run> runs;
  unsigned next = first, failed = 0;
  while (next != first + programs || !runs.empty()) {
    while (runs.size() < atOnce && next != first + programs) {
      const pid_t child = fork();
      if (child == 0) runAlone(next);
      runs[child] = {next++, Clock::now() + std::chrono::seconds(patience)};
    }
    int status = 0;
    const pid_t ended = waitpid(-1, &status, WNOHANG);
    if (ended > 0) {
      const Run run = runs[ended];
      runs.erase(ended);
      if (status == 0) continue;
      ++failed;
      std::printf("seed %u, process %d: %s, status %x\n", run.seed, ended, run.isLate ? "hung" : "failed",
                  static_cast<unsigned>(status));
      std::fflush(stdout);
      continue;
    }
    for (auto& [process, run] : runs) {
      if (run.isLate || Clock::now() < run.end) continue;
      run.isLate = true;
      kill(process, SIGABRT);  // which leaves its stacks
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  std::printf("%u programs, %u failed\n", programs, failed);
  return failed != 0;
}

// The films' samples, and what procedures use, stay to the end.
#ifdef __SANITIZE_ADDRESS__
extern "C" const char* __asan_default_options() { return "detect_leaks=0:intercept_tls_get_addr=0"; }
#endif
// The C library reads the time zone, and initialises what it loads, under locks that the sanitizer does not see.
#ifdef __SANITIZE_THREAD__
extern "C" const char* __tsan_default_suppressions() { return "race:tzset_internal\nrace:_GLOBAL__sub_I_\n"; }
#endif
