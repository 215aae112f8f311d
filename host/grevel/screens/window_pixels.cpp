#include "host/grevel/window_pixels.h"

#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <bitset>

#include "host/errors.h"
#include "host/grevel/mapping.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/screens/largest_screen.h"
#include "host/mutex.h"

namespace {

// One stretch of addresses, so that any thread can tell at once what belongs to a window. Whoever still draws
// into a window that has gone, from another thread, finds memory there.
constexpr std::size_t mostWindows = sizeof(void*) > 4 ? 1024 : 4;
constexpr std::size_t allSize = mostWindows * largestScreen;

Rect desktop{};
std::atomic<std::uintptr_t> first = 0;
Mutex mutex;
std::bitset<mostWindows> used GUARDED_BY(mutex);
std::size_t next GUARDED_BY(mutex) = 0;  // free ones come back late

std::int32_t rowBytes() { return static_cast<std::int32_t>(sizeof(Pixel)) * desktop.right; }

bool reserve() {
  if (first) return true;
  void* const all = mmap(nullptr, allSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (all == MAP_FAILED) return false;
  first = reinterpret_cast<std::uintptr_t>(all);
  return true;
}

}  // namespace

void setDesktopArea(const Rect& area) {
  desktop = area;
  const int columns = (std::max<int>(area.right, 1) + 3) / 4 * 4;  // rows of a screen are that long
  const std::size_t rows = largestScreen / (sizeof(Pixel) * static_cast<std::size_t>(columns));
  desktop.bottom =
      static_cast<std::int16_t>(std::min<std::size_t>(rows, static_cast<std::size_t>(area.bottom)));
}
const Rect& desktopArea() { return desktop; }

OSErr useWindowPixels(PixMap& map, Ptr pixels) {
  if (const OSErr error = setRowLength(map, rowBytes()); error != noErr) return error;
  map.baseAddr = pixels;
  map.bounds.right = cut(map.bounds.left + desktop.right);
  map.bounds.bottom = cut(map.bounds.top + desktop.bottom);
  return noErr;
}

Surface windowSurface(const char* pixels) {
  Surface surface;
  surface.base = reinterpret_cast<std::uint8_t*>(const_cast<char*>(pixels));
  surface.rowBytes = rowBytes();
  surface.bounds = desktop;
  surface.depth = 32;
  return surface;
}

Ptr newWindowPixels() {
  const Lock lock(mutex);
  if (used.all() || !reserve()) return nullptr;
  while (used[next]) next = (next + 1) % mostWindows;
  const auto pixels = reinterpret_cast<Ptr>(first + next * largestScreen);
  if (mprotect(pixels, largestScreen, PROT_READ | PROT_WRITE) != 0) return nullptr;
  used[next] = true;
  next = (next + 1) % mostWindows;
  return pixels;
}

void freeWindowPixels(Ptr pixels) {
  if (!areWindowPixels(pixels)) return;
  const Lock lock(mutex);
  madvise(pixels, largestScreen, MADV_DONTNEED);
  used[(reinterpret_cast<std::uintptr_t>(pixels) - first) / largestScreen] = false;
}

bool areWindowPixels(const void* address) {
  const std::uintptr_t begin = first.load(std::memory_order_relaxed);
  return begin && reinterpret_cast<std::uintptr_t>(address) - begin < allSize;
}
