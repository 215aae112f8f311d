#include <new>

#include "host/thread_owned.h"

namespace {

struct Request {
  void (*procedure)(void*);
  void* data;
  Request* next;
};
constinit thread_local Request* requests = nullptr;
constinit thread_local bool isPast = false;

// The only per-thread object with a destructor. Procedures may ask for more.
struct ThreadEnd {
  ~ThreadEnd() {
    while (const Request* last = requests) {
      const Request request = *last;
      requests = request.next;
      delete last;
      request.procedure(request.data);
    }
    isPast = true;
  }
};

}  // namespace

bool AtThreadEnd(void (*procedure)(void*), void* data) {
  if (isPast) return false;
  thread_local ThreadEnd end;
  (void)end;
  auto* request = new (std::nothrow) Request{procedure, data, requests};
  if (request) requests = request;
  return request;
}
