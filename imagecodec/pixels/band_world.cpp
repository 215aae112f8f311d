// Worlds for bands of an image.
#include <algorithm>
#include <utility>

#include "host/grevel/devices.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/memory.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"

namespace {

// Gives the caller an offscreen world for a band of an image, or an error and no world.
// GetNewGWorld keeps a world that still fits. Otherwise it disposes of it, checks the request,
// settles colours and device, and tries one height after another: heightFor gives the first,
// lowerHeight each next one, until KMNewGWorld succeeds or the heights run out. Colour tables are
// compared by their seeds, not by their entries.
bool hasSeed(const PixMap& map, CTabHandle colors) {
  return map.colorTable && (**map.colorTable).seed == +(**colors).seed;
}

bool fits(GWorldPtr world, const BandWorld& wanted) {
  const PixMap& map = **GetPortPixMap(world);
  return formatOf(map) == wanted.pixelFormat && map.bounds.right == wanted.width &&
         map.bounds.bottom == wanted.height && (!wanted.colors || hasSeed(map, wanted.colors));
}

bool suits(GDHandle device, const BandWorld& wanted) {
  const PixMap& map = **(**device).pixMap;
  return wanted.colors ? hasSeed(map, wanted.colors) : formatOf(map) == wanted.pixelFormat;
}

// How many rows the memory of a band holds, in whole steps.
std::int32_t heightFor(const BandWorld& wanted, std::int16_t pixelSize) {
  // Rows are rounded up to 32 bytes. For 640 pixels of 32 bits that makes 2560 bytes, so the usual
  // memory holds 15420 rows, and with steps of 16 rows 15408 remain. Without a step the whole
  // height is wanted at once.
  constexpr std::int64_t usualMemory = 0x25A5A00, largerMemory = 0x2605A00;
  std::int64_t rows = wanted.height;
  if (wanted.heightStep > 0) {
    const std::int64_t rowBytes = (std::int64_t{wanted.width} * pixelSize + 255) / 256 * 32;
    const std::int64_t room = (wanted.mayBeLarger ? largerMemory : usualMemory) / rowBytes;
    rows = std::min(rows, room / wanted.heightStep * wanted.heightStep);
  }
  return static_cast<std::int32_t>(std::max<std::int64_t>(rows, wanted.minimumHeight));
}

// The next height to try after a failure, or 0.
std::int32_t lowerHeight(std::int32_t height, const BandWorld& wanted) {
  if (wanted.heightStep == 0 || height <= std::max(wanted.minimumHeight, 1)) return 0;
  // Halves, rounded up, but stays at the minimum: with a minimum of 3, 5 becomes 3 and then 0,
  // which ends the search.
  if (wanted.heightStep == 1) return std::max((height + 1) / 2, wanted.minimumHeight);
  const std::int32_t lower = height - wanted.heightStep;
  return lower < wanted.minimumHeight ? 0 : std::max(lower, 0);
}

void erase(GWorldPtr world) {
  const SavedWorld before;
  SetGWorld(world, nullptr);
  Rect bounds;
  GetPortBounds(world, &bounds);
  EraseRect(&bounds);
}

}  // namespace

OSErr GetNewGWorld(GWorldPtr* world, const BandWorld& request) {
  BandWorld wanted = request;
  if (*world && fits(*world, wanted)) return noErr;
  // The caller's pointer is cleared before the checks, so an error below leaves no pointer to a
  // world that is gone.
  if (*world) DisposeGWorld(std::exchange(*world, nullptr));
  constexpr std::int32_t largest = 0x7FFF;
  const bool isSound = wanted.width >= 1 && wanted.width <= largest && wanted.height >= 1 &&
                       wanted.height <= largest && wanted.minimumHeight >= 0 && wanted.heightStep >= 0;
  if (!isSound || wanted.pixelFormat == 0) return paramErr;
  OwnedHandle greys;
  // A grey format becomes its plain depth with a table of greys: 40 turns into 8 with table 40,
  // whatever colours the caller gave.
  if (wanted.pixelFormat > 32 && wanted.pixelFormat <= 40) {
    wanted.colors = GetCTable(static_cast<std::int16_t>(wanted.pixelFormat));
    greys.reset(reinterpret_cast<Handle>(wanted.colors));
    wanted.pixelFormat -= 32;
  }
  // The flag goes together with the device it belonged to.
  if (wanted.device && !suits(wanted.device, wanted)) {
    wanted.device = nullptr;
    wanted.flags &= ~noNewDevice;
  }
  const std::int16_t pixelSize = KMGetPixelSize(wanted.pixelFormat);
  if (pixelSize <= 0) return paramErr;
  for (std::int32_t height = heightFor(wanted, pixelSize); height > 0; height = lowerHeight(height, wanted)) {
    const Rect bounds{0, 0, static_cast<std::int16_t>(std::min(height, largest)),
                      static_cast<std::int16_t>(wanted.width)};
    const OSErr error =
        KMNewGWorld(world, wanted.pixelFormat, &bounds, wanted.colors, wanted.device, wanted.flags);
    if (error == noErr) {
      if (isDepth(wanted.pixelFormat) && !wanted.isErasedLater) erase(*world);
      return noErr;
    }
  }
  *world = nullptr;
  return memFullErr;
}
