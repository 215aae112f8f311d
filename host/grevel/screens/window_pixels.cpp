/*
 * Hands out equal slots of memory for the pixels of windows from one reserved stretch of
 * addresses, with a second stretch for finer pixels when a point has several. Reserving takes
 * addresses alone; a slot becomes readable and writable when it is given out and stays so after it
 * is freed. Slots are given out and taken back under the mutex, while the address tests read
 * atomics and take no lock. setDesktopArea sets the size and scale from which row lengths and
 * bounds follow.
 */
#include "host/grevel/window_pixels.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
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
std::atomic<int> perPoint = 1;
std::atomic<std::uintptr_t> first = 0, firstFine = 0;
Mutex mutex;
std::bitset<mostWindows> used GUARDED_BY(mutex);
std::size_t next GUARDED_BY(mutex) = 0;  // free ones come back late
std::array<std::atomic<bool>, mostWindows> hasFine;

std::int32_t rowBytes() { return static_cast<std::int32_t>(sizeof(Pixel)) * desktop.right; }

bool reserve(std::atomic<std::uintptr_t>& begin, std::size_t size) {
  if (begin) return true;
  void* const all = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (all == MAP_FAILED) return false;
  begin = reinterpret_cast<std::uintptr_t>(all);
  return true;
}

// Without memory for them windows have no fine pixels, and their own are enlarged.
void makeFinePixels(std::size_t window) {
  if (!reserve(firstFine, 2 * allSize)) return;
  // Each window has two parts of largestScreen bytes here, which fineMemoryOf returns as a pair.
  const auto pixels = reinterpret_cast<void*>(firstFine + 2 * window * largestScreen);
  madvise(pixels, 2 * largestScreen, MADV_DONTNEED);
  // The mark is set last, so that fineMemoryOf does not give out addresses that cannot be used
  // yet.
  if (mprotect(pixels, 2 * largestScreen, PROT_READ | PROT_WRITE) == 0) hasFine[window] = true;
}

}  // namespace

void setDesktopArea(const Rect& area, int pixelsInPoint) {
  desktop = area;
  perPoint = pixelsInPoint;
  const int columns = (std::max<int>(area.right, 1) + 3) / 4 * 4;  // rows of a screen are that long
  const std::size_t inPoint =
      static_cast<std::size_t>(pixelsInPoint) * static_cast<std::size_t>(pixelsInPoint);
  // The fine pixels must fit into largestScreen as well: 1366 columns are rounded to 1368, and at
  // 2 pixels a point a row then takes 4 * 4 * 1368 = 21888 bytes.
  const std::size_t rows = largestScreen / (sizeof(Pixel) * inPoint * static_cast<std::size_t>(columns));
  desktop.bottom =
      static_cast<std::int16_t>(std::min<std::size_t>(rows, static_cast<std::size_t>(area.bottom)));
  const Lock lock(mutex);
  for (std::size_t i = 0; i < mostWindows; ++i) {
    hasFine[i] = false;
    if (pixelsInPoint > 1 && used[i]) makeFinePixels(i);
  }
}
const Rect& desktopArea() { return desktop; }
int pixelsPerPoint() { return perPoint; }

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
  // Without the test for a free slot the search below would never end.
  if (used.all() || !reserve(first, allSize)) return nullptr;
  while (used[next]) next = (next + 1) % mostWindows;
  const auto pixels = reinterpret_cast<Ptr>(first + next * largestScreen);
  if (mprotect(pixels, largestScreen, PROT_READ | PROT_WRITE) != 0) return nullptr;
  used[next] = true;
  if (perPoint > 1) makeFinePixels(next);
  next = (next + 1) % mostWindows;
  return pixels;
}

void freeWindowPixels(Ptr pixels) {
  if (!areWindowPixels(pixels)) return;
  const Lock lock(mutex);
  const std::size_t window = (reinterpret_cast<std::uintptr_t>(pixels) - first) / largestScreen;
  madvise(pixels, largestScreen, MADV_DONTNEED);
  // This has to come before hasFine is cleared, or fineMemoryOf would find nothing to give back.
  if (const FineMemory fine = fineMemoryOf(pixels); fine.pixels)
    madvise(fine.pixels, 2 * largestScreen, MADV_DONTNEED);
  hasFine[window] = false;
  used[window] = false;
}

bool areWindowPixels(const void* address) {
  const std::uintptr_t begin = first.load(std::memory_order_relaxed);
  // Addresses below the stretch wrap round to huge numbers in the unsigned subtraction, so one
  // comparison covers both ends. Slots that are free count too.
  return begin && reinterpret_cast<std::uintptr_t>(address) - begin < allSize;
}

// Rounds down to the start of the slot. The address must lie in the stretch, which areWindowPixels
// can tell.
const char* firstWindowPixel(const void* address) {
  const std::uintptr_t place = reinterpret_cast<std::uintptr_t>(address) - first;
  return reinterpret_cast<const char*>(first + place / largestScreen * largestScreen);
}

FineMemory fineMemoryOf(const void* address) {
  if (perPoint == 1 || !areWindowPixels(address)) return {};
  const std::size_t window = (reinterpret_cast<std::uintptr_t>(address) - first) / largestScreen;
  if (!hasFine[window]) return {};
  const auto pixels = reinterpret_cast<char*>(firstFine + 2 * window * largestScreen);
  return {pixels, pixels + largestScreen};
}
