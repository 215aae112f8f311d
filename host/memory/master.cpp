#include "host/memory/master.h"

#include <atomic>
#include <cstdlib>

#include "host/memory.h"
#include "host/mutex.h"
#include "host/testing/memory.h"
#include "host/thread_owned.h"

namespace {

constexpr std::size_t idleCount = 4096;  // so many came back later before one is taken again
constexpr std::size_t chunkCount = 256;  // made at once, and never unmapped

// All chunks. In front of its masters each has one that only leads to the chunk before it.
constinit std::atomic<Master*> lastChunk{nullptr};

Master* makeChunk() {
  auto* chunk = static_cast<Master*>(std::calloc(1 + chunkCount, sizeof(Master)));
  if (!chunk) return nullptr;
  chunk->next = lastChunk;
  while (!lastChunk.compare_exchange_weak(chunk->next, chunk)) {
  }
  return chunk + 1;
}

// First in, first out.
struct Queue {
  Master* oldest;
  Master* newest;
  std::size_t count;

  void push(Master* master) {
    master->next = nullptr;
    (oldest ? newest->next : oldest) = master;
    newest = master;
    ++count;
  }
  Master* pop() {
    Master* master = oldest;
    oldest = master->next;
    --count;
    return master;
  }
};

// Every thread has a queue of its own, so that no lock is needed for most handles. What a thread has too
// much of, and what it leaves when it ends, goes to the shared queue. Neither has a destructor: handles are
// still disposed of while the thread or the process is taken down.
Mutex sharedLock;
constinit Queue shared GUARDED_BY(sharedLock){};

struct OwnMasters {
  Queue idle;
  Master* fresh;
  std::size_t freshCount;
  std::ptrdiff_t inUse;  // taken less given back
  bool watched, ended;
};
// The TLS model saves a call for each access, which is a third of the time that a handle takes.
[[gnu::tls_model("initial-exec")]] constinit thread_local OwnMasters own{};

void moveToShared(std::size_t kept) {
  const Lock lock(sharedLock);
  while (own.idle.count > kept) shared.push(own.idle.pop());
}

void endThread(void*) {
  own.ended = true;
  for (; own.freshCount > 0; --own.freshCount) own.idle.push(own.fresh++);
  moveToShared(0);
}

constinit thread_local ThreadEndCall atThreadEnd{endThread};

void watchThreadEnd() {
  if (own.watched) return;
  own.watched = true;
  if (!AtThreadEnd(atThreadEnd)) own.ended = true;
}

}  // namespace

Master* takeMaster() {
  Master* master = nullptr;
  ++own.inUse;
  if (own.idle.count > idleCount) {
    master = own.idle.pop();
  } else if (own.freshCount > 0) {
    --own.freshCount;
    return own.fresh++;
  } else {
    const Lock lock(sharedLock);
    if (shared.count > idleCount) master = shared.pop();
  }
  if (master) {
    *master = {.uses = master->uses};
    return master;
  }
  own.fresh = makeChunk();
  if (!own.fresh) {
    --own.inUse;
    return nullptr;
  }
  watchThreadEnd();
  own.freshCount = chunkCount - 1;
  return own.fresh++;
}

void giveBackMaster(Master* master) {
  watchThreadEnd();
  --own.inUse;
  ++master->uses;
  own.idle.push(master);
  if (own.ended) {
    moveToShared(0);
  } else if (own.idle.count > 4 * idleCount) {
    moveToShared(2 * idleCount);
  }
}

bool IsHandle(Handle candidate) {
  const auto address = reinterpret_cast<std::uintptr_t>(candidate);
  for (const Master* chunk = lastChunk; chunk; chunk = chunk->next) {
    const std::uintptr_t distance = address - reinterpret_cast<std::uintptr_t>(chunk + 1);
    if (distance < chunkCount * sizeof(Master))
      return distance % sizeof(Master) == 0 && masterOf(candidate) != nullptr;
  }
  return false;
}

LentHandle::LentHandle(Handle handle) {
  if (const Master* master = masterOf(handle)) {
    handle_ = handle;
    use_ = master->uses;
  }
}

Handle LentHandle::get() const {
  const Master* master = masterOf(handle_);
  return master && master->uses == use_ ? handle_ : nullptr;
}

std::ptrdiff_t HandlesInUse() { return own.inUse; }
