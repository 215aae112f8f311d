/*
 * Recycles memory blocks for streaming components instead of going to the system each time. Every
 * block has a Head in front that leads to its size class; release puts it on that class's free
 * list, and allocate takes it from there or makes a new one. trim, called when idle, returns
 * blocks that recent use did not need. One mutex guards all of this, while the Handle and Ptr
 * calls go straight to the system's memory.
 */
#include "streaming/memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <vector>

#include "host/clock.h"
#include "host/errors.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "kinemo/error_numbers.h"

namespace {

// In front of every block. Its size is a multiple of the strictest alignment.
struct alignas(std::max_align_t) Head {
  // Stays valid as long as the block exists: a map doesn't move its elements, and trim erases a
  // class only when it has no blocks left.
  struct SizeClass* owner;
  std::uint32_t size;  // what was asked for
  std::uint16_t tag, isMarked;
};
// release does nothing unless the tag is inUse, so releasing a block again while it lies in the
// free list has no effect.
constexpr std::uint16_t inUse = 0x5678, isFree = 0x1234;

struct SizeClass {
  std::uint32_t size = 0;
  std::vector<Head*> free;  // the one that was used last is at the end
  // blocks counts those in use and the free ones. recentPeak is the highest use since this class
  // was last trimmed, and nextTrim is in ticks.
  std::uint32_t blocks = 0, used = 0, recentPeak = 0, nextTrim = 0;
};

// Small blocks have one of four sizes; with their head they make whole powers of two on the 32-bit machine.
std::uint32_t classFor(std::uint32_t size) {
  for (std::uint32_t small : {44u, 236u, 492u, 1004u}) {
    if (size <= small) return small;
  }
  // Rounds size + 20 up to a multiple of 512 and takes the 20 off again: 1005 to 1516 give 1516,
  // and 1517 gives 2028.
  return ((size + 531) & ~511u) - 20;
}

class Memory {
 public:
  void* allocate(std::uint32_t size, std::uint32_t flags) {
    constexpr std::uint32_t tooLarge = 0x7FFFFFFF;
    // Keeps the rounding in classFor and the added head from overflowing.
    if (size >= tooLarge) return nullptr;
    const Lock hold(mutex_);
    const std::uint32_t wanted = classFor(size);
    void* block = nullptr;
    // With either flag no class is added and no memory is requested; only free blocks of this size
    // or larger ones will do.
    if (!(flags & (kmsAllocOnlyReused | 0x01000000))) {
      SizeClass& own = classes_[wanted];
      own.size = wanted;
      block = take(own, size, flags, true);
    }
    // Rather one that is too large than none.
    for (auto larger = classes_.lower_bound(wanted); !block && larger != classes_.end(); ++larger) {
      // The block still belongs to the larger class and goes back there when it is released.
      block = take(larger->second, size, flags, false);
    }
    return block;
  }

  void release(void* block) {
    const Lock hold(mutex_);
    Head* const head = static_cast<Head*>(block) - 1;
    if (head->tag != inUse || !head->owner) return;
    head->tag = isFree;
    head->owner->free.push_back(head);
    --head->owner->used;
  }

  // Keeps half as much again as the use has fallen lately.
  void trim(bool all) {
    const Lock hold(mutex_);
    const std::uint32_t now = TickCount();
    for (auto next = classes_.begin(); next != classes_.end();) {
      SizeClass& one = next->second;
      // The signed difference also works when the ticks wrap around: now 5 and nextTrim 0xFFFFFFF0
      // give 21, which is past.
      if (all || static_cast<std::int32_t>(now - one.nextTrim) > 0) {
        constexpr std::uint32_t interval = 20;
        // With a peak of 10 and 4 in use, 6 have fallen and up to 9 free blocks stay. If use
        // doesn't change, the next round finds a fallen of 0 and returns them all.
        const std::uint32_t fallen = one.recentPeak - one.used;
        while (one.free.size() > fallen + fallen / 2) giveBack(one);
        one.recentPeak = one.used;
        one.nextTrim = now + interval;
      }
      // A class can go only without blocks, as the heads of its blocks point to it.
      next = one.blocks == 0 ? classes_.erase(next) : std::next(next);
    }
  }

  StreamingMemoryUse use() {
    const Lock hold(mutex_);
    StreamingMemoryUse result{};
    for (const auto& [size, one] : classes_) {
      result.allocated += std::uint64_t{size} * one.blocks;
      result.unused += std::uint64_t{size} * (one.blocks - one.used);
      result.blocks += one.blocks;
    }
    return result;
  }

 private:
  void* take(SizeClass& from, std::uint32_t size, std::uint32_t flags, bool makesNew) {
    Head* head = nullptr;
    if (!from.free.empty()) {
      head = from.free.back();
      from.free.pop_back();
      // Only as many bytes as were asked for; the rest of the block may hold old contents.
      if (flags & kmsAllocCleared) std::memset(static_cast<void*>(head + 1), 0, size);
    } else if (makesNew) {
      // So that giving back needs no memory.
      if (from.free.capacity() <= from.blocks) from.free.reserve(2 * std::size_t{from.blocks} + 1);
      // A new block is zeroed whatever the flags say, so kmsAllocCleared matters only for reused
      // ones.
      head = static_cast<Head*>(std::calloc(1, sizeof(Head) + from.size));
      if (!head) return nullptr;
      ++from.blocks;
    } else {
      return nullptr;
    }
    *head = {&from, size, inUse, static_cast<std::uint16_t>((flags & kmsAllocMarked) != 0)};
    // Raised with every block taken, so recentPeak is never below used and the subtraction in trim
    // can't wrap.
    from.recentPeak = std::max(from.recentPeak, ++from.used);
    return head + 1;
  }
  static void giveBack(SizeClass& one) {
    std::free(one.free.back());
    one.free.pop_back();
    --one.blocks;
  }

  Mutex mutex_;
  std::map<std::uint32_t, SizeClass> classes_ GUARDED_BY(mutex_);
};

// Lives to the end of the process: components may release memory while it ends.
Memory& memory() {
  static Lasting<Memory> one;
  return *one;
}

}  // namespace

void* KMSAllocMemPtr(std::uint32_t size, std::uint32_t flags) {
  return withoutExceptions([&] { return memory().allocate(size, flags); });
}
void KMSReleaseMemPtr(void* block) {
  if (block) memory().release(block);
}
void KMSMemAllocIdle() { memory().trim(false); }
void KMSMemAllocDisposeFreePtrs() { memory().trim(true); }
StreamingMemoryUse streamingMemoryUse() { return memory().use(); }

OSErr KMSMemAllocGetInfo(OSType selector, std::uint32_t* info) {
  if (selector != 'mafm') return unknownStreamSelector;
  // Written to the second element, so the caller must pass room for at least two.
  info[1] = static_cast<std::uint32_t>(FreeMem());
  return noErr;
}
OSErr KMSMemAllocSetInfo(OSType, std::uint32_t*) { return unknownStreamSelector; }
OSErr KMSMemAllocSetHints(std::uint32_t) { return noErr; }

Handle KMSNewHandle(Size size, std::uint32_t flags, OSErr* error) {
  if (error) *error = noErr;
  return flags & kmsAllocCleared ? NewHandleClear(size) : NewHandle(size);
}
Ptr KMSNewPtr(Size size, std::uint32_t flags, OSErr* error) {
  if (error) *error = noErr;
  return flags & kmsAllocCleared ? NewPtrClear(size) : NewPtr(size);
}
