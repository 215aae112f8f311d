/*
 * Makes, reshapes, replaces and frees drawing ports whose pixels lie in a memory handle. NewGWorld
 * checks its arguments and lets build fill a port; whatever build had made when it failed is given
 * back through DisposeGWorld. UpdateGWorld keeps a world that already has the wanted form, and
 * otherwise makes a second one and hands both to ReplaceGWorld. That swaps the contents of the
 * records, so the world's address and pixel map handle stay valid, and disposes of what is left
 * over.
 */
#include "host/grevel/worlds.h"

#include <utility>

#include "host/grevel/colors/color_tables.h"
#include "host/grevel/fine_worlds.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/port.h"
#include "host/grevel/replacing_worlds.h"
#include "host/grevel/screens/new_device.h"
#include "host/memory.h"

namespace {

// Gives 1 for a wanted 33 and 0 for a depth that is not supported, which NewGWorld turns into
// depthErr.
int depthOf(std::int16_t wanted) {
  switch (wanted) {
    case 33:
      return 1;
    case 1:
    case 2:
    case 4:
    case 8:
    case 16:
    case 32:
      return wanted;
    default:
      return 0;
  }
}

// Points a record at the pixels of a world.
OSErr attach(PixMapHandle map, Handle pixels, std::int32_t rowBytes) {
  (**map).baseAddr = reinterpret_cast<Ptr>(pixels);
  (**map).version = pixelsInHandle;
  // The handle and its mark are in the record before this can fail, so DisposeGWorld still finds
  // the pixels to free.
  return setRowLength(**map, rowBytes);
}

// Fills in a new world. What it has made by the time of an error goes with the port.
OSErr build(GrevelPort& port, int depth, const Rect& bounds, CTabHandle colors, GDHandle device,
            std::uint32_t flags) {
  const std::int64_t width = std::int64_t{bounds.right} - bounds.left;
  // Rounds each row up to a multiple of 16 bytes: 100 pixels of depth 8 are 800 bits, (800 + 127)
  // / 128 = 7, so 112 bytes. The 64-bit numbers keep the product with the height from overflowing
  // before it is checked.
  const std::int64_t rowBytes = (width * depth + 127) / 128 * 16;
  const std::int64_t size = rowBytes * (std::int64_t{bounds.bottom} - bounds.top);
  if (size > INT32_MAX) return memFullErr;

  // The port can be given another pixMap later; ownPixMap is the one that DisposeGWorld and
  // ReplaceGWorld go by.
  port.pixMap = port.ownPixMap = newPixMap(depth, bounds, colors);
  if (!port.pixMap) return memFullErr;
  OSErr error;
  const Handle pixels = QRMemNewHandle(static_cast<Size>(size), &error);
  if (pixels) error = attach(port.pixMap, pixels, static_cast<std::int32_t>(rowBytes));
  if (error != noErr) return error;
  port.bounds = bounds;
  port.visible.setRect(bounds);

  // A borrowed device leaves ownsDevice alone. Without one from the caller the thread's current
  // device is taken.
  if (flags & noNewDevice) {
    port.setDevice(device ? device : threadState().device);
    return noErr;
  }
  const GDHandle own = newDevice(depth, bounds, colors);
  port.setDevice(own);
  port.ownsDevice = true;
  // The device's pixel map shares the handle with the port's map. DisposeGWorld frees it through
  // the port's map, once.
  return own ? attach((**own).pixMap, pixels, static_cast<std::int32_t>(rowBytes)) : memFullErr;
}

bool isInForm(const GrevelPort& port, int depth, const Rect& bounds, CTabHandle colors, GDHandle device,
              std::uint32_t flags) {
  const PixMap& map = **port.pixMap;
  // Without a color table the depth stands in for the seed, so a world of depth 8 matches if its
  // table has seed 8. Above depth 8 the colors are not compared.
  const std::uint32_t seed = colors && *colors ? +(**colors).seed : static_cast<std::uint32_t>(depth);
  const bool sameColors = depth > 8 || (map.colorTable && (**map.colorTable).seed == seed);
  const bool ownDevice = !(flags & noNewDevice);
  // A world with a borrowed device also matches when the caller names no device.
  const bool sameDevice =
      ownDevice == port.ownsDevice && (ownDevice || !device || device == port.itsDevice());
  return map.pixelSize == depth && map.bounds == bounds && sameColors && sameDevice;
}

}  // namespace

OSErr NewGWorld(GWorldPtr* out, std::int16_t depth, const Rect* bounds, CTabHandle colors, GDHandle device,
                std::uint32_t flags) {
  if (!out) return setDrawingError(paramErr);
  *out = nullptr;
  const int known = depthOf(depth);
  if (known == 0) return setDrawingError(depthErr);
  if (!bounds || EmptyRect(bounds)) return setDrawingError(paramErr);
  GrevelPort* port = newPort();
  const OSErr error =
      port ? withoutExceptions([&] { return build(*port, known, *bounds, colors, device, flags); })
           : memFullErr;
  if (error == noErr) {
    *out = port;
  } else {
    DisposeGWorld(port);
  }
  // Set after the disposal, so that this call's error is the one that remains.
  return setDrawingError(error);
}

OSErr UpdateGWorld(GWorldPtr* world, std::int16_t depth, const Rect* bounds, CTabHandle colors,
                   GDHandle device, std::uint32_t flags) {
  if (!world || !IsValidPort(*world) || !(**world).itsDevice()) return setDrawingError(paramErr);
  const int known = depthOf(depth);
  // An unknown depth or missing bounds skip the shortcut, and NewGWorld reports them. The old
  // world is untouched if that fails; if it succeeds, the old pixels are not carried over.
  if (known && bounds && isInForm(**world, known, *bounds, colors, device, flags))
    return setDrawingError(noErr);
  GWorldPtr fresh;
  const OSErr error = NewGWorld(&fresh, depth, bounds, colors, device, flags);
  return error == noErr ? ReplaceGWorld(*world, fresh) : error;
}

OSErr ReplaceGWorld(GWorldPtr world, GWorldPtr fresh) {
  if (!IsValidPort(world) || !IsValidPort(fresh) || !world->itsDevice()) return setDrawingError(paramErr);
  // The records stay where they are, because callers have their handles.
  std::swap(**world->ownPixMap, **fresh->ownPixMap);
  // Two owned devices trade contents, which keeps the world's device handle valid. Otherwise the
  // pointers trade places, and the ownership flags must go with them so that each port answers for
  // the device it now holds.
  if (world->ownsDevice && fresh->ownsDevice) {
    std::swap(**world->itsDevice(), **fresh->itsDevice());
  } else {
    std::swap(world->device, fresh->device);
    std::swap(world->ownsDevice, fresh->ownsDevice);
  }
  world->bounds = fresh->bounds;
  world->visible = std::move(fresh->visible);
  // By now `fresh` holds the old pixels, so it must go after the swaps and its pointer is dead for
  // the caller.
  DisposeGWorld(fresh);
  if (currentPort() == world) SetGWorld(world, nullptr);  // its device may be another one now
  return setDrawingError(noErr);
}

void DisposeGWorld(GWorldPtr world) {
  if (IsPortClosed(world) || world == startingPort()) return;  // ClosePort frees those of windows
  const PixMapHandle map = world->ownPixMap;
  forgetFineWorld(map);
  // The address counts as a handle to free if the version says pixelsInHandle; other pixels belong
  // to someone else.
  const bool ownsPixels = map && *map && (**map).version & pixelsInHandle && (**map).baseAddr;
  if (ownsPixels) QRMemDisposeHandle(reinterpret_cast<Handle>((**map).baseAddr));
  deletePort(world);
}

GDHandle GetGWorldDevice(GWorldPtr world) { return IsValidPort(world) ? world->itsDevice() : nullptr; }
