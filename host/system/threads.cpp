/*
 * Knows the main thread by its kernel id, the process id.
 */
#include <sys/syscall.h>
#include <unistd.h>

#include "host/system.h"

bool IsMainThread() {
  thread_local const bool isMain = syscall(SYS_gettid) == getpid();
  return isMain;
}
