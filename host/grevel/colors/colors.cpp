
/*
 * Colour lookups on the thread's current device, and the rebuilding of inverse tables. Both
 * conversions look at the device's pixel map anew at each call, so their answers follow the device
 * that the thread has at that moment, and MakeITable takes from the same device what its caller
 * leaves out.
 */
#include "host/grevel/colors.h"

#include <atomic>

#include "host/grevel/colors/color_tables.h"
#include "host/grevel/colors/inverse_tables.h"
#include "host/grevel/devices.h"
#include "host/grevel/surface.h"
#include "host/grevel/thread_state.h"
#include "host/memory.h"
#include "host/mutex.h"

std::uint32_t GetCTSeed() {
  // Atomic, so two threads cannot get the same seed before the counter wraps around.
  static std::atomic<std::uint32_t> next = 1024;
  return next++;
}

std::uint32_t Color2Index(const RGBColor* color) {
  const Surface device((**threadState().device).pixMap);
  return pixelValue(device, *color) & 0x00FFFFFF;
}

void Index2Color(std::uint32_t index, RGBColor* color) {
  const Surface device((**threadState().device).pixMap);
  if (device.depth == 16) {
    *color = colorOf(from15Bits(static_cast<std::uint16_t>(index)));
  } else if (device.depth == 32) {
    *color = colorOf(pixelOf(index >> 16 & 0xFF, index >> 8 & 0xFF, index & 0xFF));
  } else {
    *color = index < device.colors.size() ? device.colors[index].color() : RGBColor{};
  }
}

void MakeITable(CTabHandle colors, ITabHandle inverse, std::int16_t resolution) {
  withoutExceptions([&] {
    const GDevice& device = **threadState().device;
    if (!colors) colors = (**device.pixMap).colorTable;
    if (!inverse) inverse = device.inverseTable;
    // Threads share the devices of the screens.
    static Mutex lock;
    const Lock hold(lock);
    // Read under the lock, because another thread may be refilling this very table.
    if (resolution == 0 && device.inverseTable) resolution = (**device.inverseTable).resolution;
    setDrawingError(fillInverseTable(colors, inverse, resolution));
  });
}
