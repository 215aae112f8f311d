/*
 * Keeps the fine pixels of offscreen worlds in one table, found by the address of a world's own
 * pixels. GiveFinePixels() adds an entry, fineMemoryOf() looks it up and forgetFineWorld() drops
 * it.
 */
#include "host/grevel/fine_worlds.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>
#include <vector>

#include "host/grevel/port.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/window_pixels.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

// `own` is only a key and is neither owned nor read through. `memory` is one block: at scale 2
// with 40000 bytes of own pixels, the fine ones take 160000 and the copy of the own ones follows
// at that offset.
struct FineWorld {
  const std::uint8_t* own;
  std::ptrdiff_t rowBytes;
  std::unique_ptr<std::uint8_t, decltype(&std::free)> memory;
  std::size_t size;  // of the fine pixels, behind which lies what the world had when they were drawn
};

struct FineWorlds {
  Mutex mutex;
  std::vector<FineWorld> all GUARDED_BY(mutex);
  std::atomic<std::size_t> count = 0;  // mostly there are none, and everything that draws asks
};
FineWorlds& worlds() {
  static Lasting<FineWorlds> only;
  return *only;
}

}  // namespace

// The pointers are used after the lock is gone. They stay good while the table grows, since only
// the entries move and not their blocks, but end with forgetFineWorld().
FineWorldMemory fineMemoryOf(const Surface& world) {
  if (worlds().count == 0 || !world) return {};
  const Lock lock(worlds().mutex);
  const auto found = std::ranges::find(worlds().all, world.base, &FineWorld::own);
  if (found == worlds().all.end() || found->rowBytes != world.rowBytes) return {};
  return {found->memory.get(), found->memory.get() + found->size};
}

// Has to be called while the map still has its pixels' address, which is the key. An entry left
// behind would be found by a later world at the same address.
void forgetFineWorld(PixMapHandle pixels) {
  if (worlds().count == 0) return;
  const Surface world(pixels);
  const Lock lock(worlds().mutex);
  std::erase_if(worlds().all, [&](const FineWorld& each) { return each.own == world.base; });
  worlds().count = worlds().all.size();
}

OSErr GiveFinePixels(GWorldPtr world) {
  const int scale = pixelsPerPoint();
  if (scale == 1) return noErr;
  if (!IsValidPort(world)) return setDrawingError(paramErr);
  const Surface own(world->ownPixMap);
  // Worlds of other depths, or with fine pixels already, are left as they are, and that is no
  // error.
  if (!own || own.depth != 32 || fineMemoryOf(own).pixels) return noErr;
  return setDrawingError(withoutExceptions([&]() -> OSErr {
    const auto side = static_cast<std::size_t>(scale);
    const std::size_t size =
        static_cast<std::size_t>(own.rowBytes) * static_cast<std::size_t>(own.bounds.bottom - own.bounds.top);
    // Whatever differs from 0 counts as drawn by others.
    FineWorld fine{own.base,
                   own.rowBytes,
                   {static_cast<std::uint8_t*>(std::calloc(side * side + 1, size)), &std::free},
                   side * side * size};
    if (!fine.memory) return memFullErr;
    const Lock lock(worlds().mutex);
    worlds().all.push_back(std::move(fine));
    worlds().count = worlds().all.size();
    return noErr;
  }));
}
