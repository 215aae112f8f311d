/*
 * Gives a thread a zeroed block for each of two slots, either its own or one shared with other
 * threads. A thread's record holds its own blocks and whether each slot is shared, which the flags
 * of a request settle. A block is made when first asked for; shared ones are made under a mutex
 * and published atomically. A thread's own blocks go through their disposer on release or at
 * thread end, and the disposer can call keepReleasedBlock to leave the memory allocated.
 */
#include "foundation/thread_storage.h"

#include <cstdlib>
#include <new>
#include <utility>

#include "host/components.h"
#include "host/mutex.h"
#include "host/thread_owned.h"
#include "kinemo/threads.h"

namespace {

constinit thread_local bool isBlockKept = false;

struct Slot {
  std::atomic<void*> storage{nullptr};
  bool isShared = false;
  KMStorageDisposer dispose = nullptr;

  bool isBound() const { return isShared || storage.load(std::memory_order_relaxed); }

  void release(bool atThreadExit) {
    void* block = storage.load(std::memory_order_relaxed);
    if (!block) return;
    // The disposer looks its own block up, so that stays in place until it has returned.
    if (dispose) dispose(block, atThreadExit);
    storage.store(nullptr, std::memory_order_relaxed);
    // The flag is read and reset in one go, so it spares one block and not the next one released.
    if (!std::exchange(isBlockKept, false)) std::free(block);
  }
};

struct ThreadRecord {
  Slot slots[2];
};

ThreadRecord sharedRecord;
RecursiveMutex sharedCreation;  // recursive: an initialiser may look its block up

constinit thread_local ThreadRecord* threadRecord = nullptr;

void endThread(void*) {
  if (!threadRecord) return;
  for (Slot& slot : threadRecord->slots) slot.release(true);
  delete threadRecord;
  threadRecord = nullptr;
}

constinit thread_local ThreadEndCall atThreadEnd{endThread};

ThreadRecord* makeThreadRecord() {
  threadRecord = new (std::nothrow) ThreadRecord;
  if (threadRecord) AtThreadEnd(atThreadEnd);
  return threadRecord;
}

void* blockOf(Slot& slot, Size size, KMStorageInitialiser initialiser, KMStorageDisposer disposer) {
  // Pairs with the release store below: a thread that sees the shared pointer also sees what the
  // initialiser wrote.
  if (void* block = slot.storage.load(std::memory_order_acquire)) return block;
  void* block = std::calloc(1, static_cast<std::size_t>(size));
  if (!block) return nullptr;
  if (initialiser) initialiser(block);
  slot.dispose = disposer;
  slot.storage.store(block, std::memory_order_release);
  return block;
}

std::atomic<std::uint32_t (*)()> threadHook{nullptr};

}  // namespace

void* KMGetPerThreadStorage(std::int32_t number, Size size, KMStorageInitialiser initialiser,
                            KMStorageDisposer disposer, std::uint32_t flags, std::uint32_t* shared) {
  if (shared) *shared = 0;
  if (number < 0 || number > 1) return nullptr;
  ThreadRecord* record = threadRecord;
  if (!record) {
    if (flags & kmStorageKnownThreadsOnly) return nullptr;
    record = makeThreadRecord();
    // Without memory for a record of its own a thread shares what all have.
    constexpr std::uint32_t own = kmStoragePrivateAtFirst | kmStorageMakePrivate;
    if (!record && flags & own) return nullptr;
  } else if (flags & kmStorageOwnOnly) {
    return record->slots[number].storage.load(std::memory_order_relaxed);
  } else {
    // A private block stays in its slot when the thread turns to sharing, and making the slot
    // private again brings it back.
    if (flags & kmStorageMakeShared) record->slots[number].isShared = true;
    if (flags & kmStorageMakePrivate) record->slots[number].isShared = false;
  }
  if (record) {
    Slot& slot = record->slots[number];
    // A slot neither shared nor filled is undecided, and this request settles it. Private-at-first
    // counts only here, so a thread that already shares goes on sharing.
    if (!slot.isBound()) slot.isShared = !(flags & (kmStoragePrivateAtFirst | kmStorageMakePrivate));
    if (!slot.isShared) return blockOf(slot, size, initialiser, disposer);
  }

  if (shared) *shared = 1;
  Slot& common = sharedRecord.slots[number];
  if (void* block = common.storage.load(std::memory_order_acquire)) return block;
  // blockOf looks again under the lock: of two threads that both found nothing above, one makes
  // the block and the other gets it.
  const Lock hold(sharedCreation);
  return blockOf(common, size, initialiser, disposer);
}

void KMReleasePerThreadStorage(std::int32_t number, std::uint32_t) {
  if (!threadRecord || number < 0 || number > 1) return;
  Slot& slot = threadRecord->slots[number];
  // A thread that only shares leaves here and goes on sharing; the shared block is not touched.
  if (!slot.storage.load(std::memory_order_relaxed)) return;
  slot.release(false);
  // Leaves the slot undecided, so the next request chooses afresh.
  slot.isShared = false;
}

void keepReleasedBlock() { isBlockKept = true; }

std::int32_t KMGetCurrentThreadInfo(std::uint32_t mask, std::uint32_t* info) {
  std::uint32_t found = 0;
  const auto hook = threadHook.load();
  if (IsMainThread()) found |= kmThreadIsMain | kmThreadIsCooperative;
  if (hook) {
    found |= kmThreadHookIsInstalled;
    if (mask & kmThreadHookAnswersYes && hook()) found |= kmThreadHookAnswersYes;
  }
  if (threadRecord && !threadRecord->slots[1].isShared) found |= kmThreadHasOwnMovies;
  if (info) *info = found & mask;
  return 0;
}

void _KMSetJavaThreadHook(std::uint32_t (*hook)()) {
  std::uint32_t (*none)() = nullptr;
  // The exchange succeeds only while no hook is set: the first one stays, and a later or null one
  // changes nothing.
  if (hook) threadHook.compare_exchange_strong(none, hook);
}

std::int32_t KMGetThreadGuardMode() { return QRGetComponentsThreadMode(); }
void KMSetComponentsThreadMode(std::int32_t mode) { QRSetComponentsThreadMode(mode); }
void KMRegisterCooperativeThread() {}
void KMRegisterThreadWithGarbageCollector() {}
