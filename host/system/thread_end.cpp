#include "host/thread_owned.h"

namespace {

constinit thread_local ThreadEndCall* calls = nullptr;
constinit thread_local bool isPast = false;

// The only per-thread object with a destructor. Calls may ask for more.
struct ThreadEnd {
  ~ThreadEnd() {
    while (const ThreadEndCall* last = calls) {
      calls = last->next;
      last->procedure(last->data);
    }
    isPast = true;
  }
};

}  // namespace

bool AtThreadEnd(ThreadEndCall& call) {
  if (isPast) return false;
  thread_local ThreadEnd end;
  (void)end;
  call.next = calls;
  calls = &call;
  return true;
}
