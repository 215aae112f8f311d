// Loads the library while memory is short: each request that this makes is refused once.
#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <new>

// A child process for each round opens the library named by the first argument with its nth
// request for memory refused, and its exit code tells the parent whether to go on, succeed or give
// up.
static int requestsToFailure = 0;

void* operator new(std::size_t size) {
  void* const block = requestsToFailure > 0 && --requestsToFailure == 0 ? nullptr : std::malloc(size);
  if (!block) throw std::bad_alloc();
  return block;
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }

int main(int, char** arguments) {
  enum { finished, refused, notLoaded };
  for (int n = 1;; ++n) {
    const pid_t child = fork();
    if (child == 0) {
      requestsToFailure = n;
      const void* const library = dlopen(arguments[1], RTLD_NOW);
      // A counter that is still above zero means that loading made fewer than n requests, so no
      // further round is needed.
      _exit(!library ? notLoaded : requestsToFailure == 0 ? refused : finished);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == finished) return n > 1 ? EXIT_SUCCESS : EXIT_FAILURE;
    if (!WIFEXITED(status) || WEXITSTATUS(status) != refused) {
      std::printf("request %d: %d\n", n, status);
      return EXIT_FAILURE;
    }
  }
}
