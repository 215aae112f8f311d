/*
 * Lets threads of one process sleep on a word and be woken, through Linux's futex call.
 */
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "host/system.h"

// Returns at once if the word holds another value, and may wake early, so callers must check
// again.
void WaitOnWord(const std::atomic<std::uint32_t>* word, std::uint32_t value) {
  syscall(SYS_futex, word, FUTEX_WAIT_PRIVATE, value, nullptr);
}

void WakeOneOnWord(const std::atomic<std::uint32_t>* word) {
  syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, 1);
}
