/*
 * Keeps the list of screens, the area they cover together and the desktop region, and finds the
 * screen that a pixel record belongs to. One lasting object holds all three and starts with a
 * screen of 1024 by 768. Changes of mode go through change(), which holds a ScreenChange while the
 * action runs and the ports are updated, and calls the registered procedure afterwards. The
 * lookups go by address: a record is on a screen when it has that screen's base address or lies in
 * window memory. The other functions shift rectangles between the coordinates of the screens and
 * those of a record.
 */
#include "host/grevel/screens.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "host/ferrow/windows/desktop.h"
#include "host/grevel/colors/inverse_tables.h"
#include "host/grevel/mapping.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens/largest_screen.h"
#include "host/grevel/screens/new_device.h"
#include "host/grevel/simulatedscreen.h"
#include "host/grevel/window_pixels.h"
#include "host/lasting.h"
#include "host/memory.h"

namespace {

struct Mode {
  int depth;
  std::int64_t rowBytes;
};

// Ids from 33 to 40 mean a depth of 32 less, so 40 is 8 bits deep, while the full id still picks
// the colours. An id of 48 would pass as 16 bits, which is why ids above 40 are refused
// separately. `mode` is complete only when the result is true.
bool isKnown(const ScreenSetup& setup, Mode& mode) {
  const std::int16_t id = setup.depth;
  mode.depth = id > 32 ? id - 32 : id;
  if (mode.depth <= 8 ? standardColors(id).empty() : mode.depth != 16 && mode.depth != 32) return false;
  if (id > 40 || EmptyRect(&setup.rect)) return false;
  // Rows are rounded up to 16 bytes: 100 pixels of 1 bit give (100 + 127) / 128 * 16 = 16, and
  // 1024 pixels of 32 bits give 4096.
  mode.rowBytes = ((std::int64_t{setup.rect.right} - setup.rect.left) * mode.depth + 127) / 128 * 16;
  const std::int64_t size = mode.rowBytes * (setup.rect.bottom - setup.rect.top);
  return size <= std::int64_t{largestScreen};
}

// Every screen there ever was, so that a device that somebody still has stays a device.
class Screens {
 public:
  static Screens& all() {
    static Lasting<Screens> screens;
    return *screens;
  }

  GDHandle main() const { return devices_[0]; }
  const SpanList& area() const { return area_; }
  RgnHandle desktop() const { return desktop_; }

  OSErr configure(const ScreenSetup* setups, std::size_t count) {
    Mode mode;
    // All setups are checked before anything changes, so a bad one leaves the screens as they
    // were.
    for (std::size_t i = 0; i < count; ++i) {
      if (!isKnown(setups[i], mode)) return paramErr;
    }
    // Room is made first, so that push_back cannot throw and lose a device just made.
    devices_.reserve(count);
    while (devices_.size() < count) {
      const GDHandle device = newScreen();
      if (!device) return memFullErr;
      devices_.push_back(device);
    }
    for (std::size_t i = 0; i < devices_.size(); ++i) {
      GDevice& device = **devices_[i];
      // Devices beyond the count stay in devices_ but lose their flags and drop out of the linked
      // list.
      device.flags = i < count ? deviceIsScreen | deviceIsActive : 0;
      device.next = i + 1 < count ? devices_[i + 1] : nullptr;
    }
    // Each call works out the area from the rectangles known so far, so area and desktop are
    // complete after the last one.
    for (std::size_t i = 0; i < count; ++i) {
      if (const OSErr error = setMode(devices_[i], setups[i]); error != noErr) return error;
    }
    return noErr;
  }

  OSErr setMode(GDHandle screen, const ScreenSetup& setup) {
    Mode mode;
    if (!isKnown(setup, mode)) return paramErr;
    const auto rectOf = [&](GDHandle each) { return each == screen ? setup.rect : (**each).rect; };
    SpanList area, desktop;
    for (GDHandle each = main(); each; each = (**each).next) {
      combine(area, SpanList(rectOf(each)), SetOperation::unite, area);
    }
    const Rect first = rectOf(main());
    combine(area, SpanList({first.top, first.left, cut(first.top + menuBarHeight), first.right}),
            SetOperation::subtract, desktop);
    const CTabHandle colors = mode.depth > 8 ? newColorTable(nullptr, mode.depth) : GetCTable(setup.depth);
    OwnedHandle ownColors(reinterpret_cast<Handle>(colors));
    const ITabHandle inverse = colors ? newInverseTable(colors, mode.depth) : nullptr;
    OwnedHandle ownInverse(reinterpret_cast<Handle>(inverse));
    // A missing colour table leaves the inverse table null too, so this one test covers both.
    if (!inverse) return memFullErr;
    // Tables and region are made ready before the device is touched, so a failure up to here
    // leaves its old mode in place. After this the owners let go, because the device takes over
    // both tables.
    if (const OSErr error = writeRegion(desktop, desktop_); error != noErr) return error;
    ownColors.release();
    ownInverse.release();
    GDevice& device = **screen;
    PixMap& map = **device.pixMap;
    QRMemDisposeHandle(reinterpret_cast<Handle>(map.colorTable));
    QRMemDisposeHandle(reinterpret_cast<Handle>(device.inverseTable));
    setDepth(map, mode.depth, colors);
    device.inverseTable = inverse;
    device.rect = map.bounds = setup.rect;
    const std::size_t size = static_cast<std::size_t>(mode.rowBytes * (setup.rect.bottom - setup.rect.top));
    std::memset(map.baseAddr, mode.depth > 8 ? 0xFF : 0, size);  // white
    area_ = std::move(area);
    return setRowLength(map, static_cast<std::int32_t>(mode.rowBytes));
  }

  Screens() {
    // Nothing works without a screen. A request for memory that was refused once may still be met.
    const ScreenSetup first{{0, 0, 768, 1024}, 32};
    desktop_ = NewRgn();
    if (!desktop_) desktop_ = NewRgn();
    // Devices that were made stay in devices_, so a second attempt goes on from them.
    const auto start = [&] { return withoutExceptions([&] { return configure(&first, 1); }); };
    if (!desktop_ || (start() != noErr && start() != noErr)) std::abort();
  }

 private:
  // The pixels of a screen stay at one address whatever mode it has, because callers keep and compare it.
  // Memory that no mode has used costs nothing.
  GDHandle newScreen() {
    void* pixels = std::calloc(1, largestScreen);
    const GDHandle device = pixels ? newDevice(32, {}, nullptr) : nullptr;
    if (!device) {
      std::free(pixels);
      return nullptr;
    }
    (**device).reference = static_cast<std::int16_t>(devices_.size() + 1);
    (**(**device).pixMap).baseAddr = static_cast<Ptr>(pixels);
    return device;
  }

  std::vector<GDHandle> devices_;
  SpanList area_;
  RgnHandle desktop_;
};

std::atomic<void (*)()> screensChanged;

template <typename Action>
OSErr change(Action action) {
  OSErr error;
  {
    const ScreenChange screens;
    error = withoutExceptions(action);
    updateScreenPorts();
    noteDrawing((**mainScreen()).rect);
  }
  // Runs after the ScreenChange has ended, also when the action failed. The pointer is read once,
  // so that the one tested is the one called.
  if (const auto procedure = screensChanged.load()) procedure();
  return error;
}

}  // namespace

void setScreensChangedProcedure(void (*procedure)()) { screensChanged = procedure; }
const SpanList& screenArea() { return Screens::all().area(); }

GDHandle mainScreen() { return Screens::all().main(); }
// Programs ask for it to find a place for their first window.
GDHandle GetMainDevice() {
  lookForDesktop();
  return mainScreen();
}
RgnHandle GetGrayRgn() {
  lookForDesktop();
  return Screens::all().desktop();
}

void GetGVGlobalsScreenBits(BitMap* bits) {
  const PixMap& screen = **(**mainScreen()).pixMap;
  // The row length has to stay below 0x4000 in this record: 1024 pixels of 32 bits give 4096, but
  // 4096 pixels give 16384, which is 0x4000 and is reported as 0.
  const std::int32_t row = rowLength(&screen);
  *bits = {screen.baseAddr, static_cast<std::int16_t>(row < 0x4000 ? row : 0), screen.bounds};
}

OSErr ConfigureScreens(const ScreenSetup* screens, std::int32_t count) {
  if (!screens || count < 1 || screens[0].rect.left != 0 || screens[0].rect.top != 0) return paramErr;
  return change([&] { return Screens::all().configure(screens, static_cast<std::size_t>(count)); });
}

OSErr SetScreenMode(GDHandle screen, std::int16_t width, std::int16_t height, std::int16_t depth) {
  if (!screen || !((**screen).flags & deviceIsActive)) return paramErr;
  const Rect& old = (**screen).rect;
  const ScreenSetup setup{{old.top, old.left, cut(old.top + height), cut(old.left + width)}, depth};
  return change([&] { return Screens::all().setMode(screen, setup); });
}

OSErr setDesktop(const Rect& area, const Rect& mainDisplay, int pixelsInPoint) {
  return change([&] {
    // This comes first because it may shorten desktopArea(), which then limits the main screen. If
    // the two do not overlap, the empty rectangle makes setMode return paramErr.
    setDesktopArea(area, pixelsInPoint);
    Rect main;
    SectRect(&mainDisplay, &desktopArea(), &main);
    return Screens::all().setMode(mainScreen(), {main, 32});
  });
}

GDHandle screenOf(const BitMap* record) {
  const bool isPixelMap = static_cast<std::uint16_t>(record->rowBytes) & pixelMapMark;
  if (isPixelMap && static_cast<const PixMap*>(record)->version & pixelsInHandle) return nullptr;
  if (areWindowPixels(record->baseAddr)) return mainScreen();
  for (GDHandle screen = mainScreen(); screen; screen = (**screen).next) {
    if ((**(**screen).pixMap).baseAddr == record->baseAddr) return screen;
  }
  return nullptr;
}

GDHandle GetScreenOfPixels(const BitMap* record) { return screenOf(record); }

// Starts from a copy of the screen's map, which shares its colour table, moved into the record's
// coordinates: with the main screen at 0 and the record's left at -100, a screen at 1024 comes to
// 924. For window pixels the address, bounds and row length are the record's, while depth and
// colours remain the screen's.
void GetPixelsOnScreen(const BitMap* record, GDHandle screen, PixMap* part) {
  *part = **(**screen).pixMap;
  const Rect& main = (**mainScreen()).rect;
  part->bounds = moved(part->bounds, record->bounds.left - main.left, record->bounds.top - main.top);
  if (!areWindowPixels(record->baseAddr)) return;
  part->baseAddr = record->baseAddr;
  part->bounds = record->bounds;
  part->rowBytes = static_cast<std::int16_t>(record->rowBytes | pixelMapMark);
  if (static_cast<std::uint16_t>(part->rowBytes) == rowBytesInExtension)
    part->extension = static_cast<const PixMap*>(record)->extension;
}

void pixelArea(const BitMap* record, SpanList& area) {
  const GDHandle on = screenOf(record);
  if (!on || areWindowPixels(record->baseAddr)) return area.setRect(record->bounds);
  area = Screens::all().area();
  offset(area, record->bounds.left - (**on).rect.left, record->bounds.top - (**on).rect.top);
}

Surface screenSurface(GDHandle screen, const BitMap* record, GDHandle on) {
  Surface surface((**screen).pixMap);
  const int dh = record->bounds.left - (**on).rect.left, dv = record->bounds.top - (**on).rect.top;
  const Rect r = surface.bounds;
  surface.bounds = moved(r, dh, dv);
  // Coordinates have 16 bits: a left of 30000 moved by 10000 cannot be held as 40000, so the
  // comparison fails and the surface gets no memory.
  const bool fits = surface.bounds.left == r.left + dh && surface.bounds.top == r.top + dv;
  if (!fits) surface.base = nullptr;  // beyond the coordinates of this record
  return surface;
}
