/*
 * Keeps the set of living ports and answers for each port where it draws, what of it is visible
 * and how its coordinates lie on the screen. A port enters the set in newPort and leaves it in
 * deletePort; in between, nearly every call checks it with IsValidPort, since clients may pass
 * ports that are gone. ClosePort only empties a port and queues it, and the record is deleted much
 * later. What drawing threads share, such as the visible part, is changed inside a ScreenChange
 * and read inside a ScreenUse. Regions are read into a local list before a port is touched, so a
 * failure leaves it as it was.
 */
#include "host/grevel/ports.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <unordered_set>
#include <utility>
#include <vector>

#include "host/drop_error.h"
#include "host/grevel/closed_port.h"
#include "host/grevel/mapping.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/port.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"
#include "host/grevel/screens/new_device.h"
#include "host/grevel/simulatedscreen.h"
#include "host/grevel/worlds.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"

namespace {

// Every port there is, for when a screen changes its mode.
struct AllPorts {
  Mutex mutex;
  std::unordered_set<GrevelPort*> ports GUARDED_BY(mutex);
  // Raised under the mutex but read without it. IsValidPort compares it with the count it
  // remembered, so one port that goes makes all remembered answers stale, on every thread.
  std::atomic<std::uint32_t> goneCount{0};  // of those that were taken out
};
AllPorts& allPorts() {
  static Lasting<AllPorts> all;  // threads may end after the library's own data
  return *all;
}

// Ports on a screen whose pixels somebody uses, as often as they are locked.
struct LockedPorts {
  Mutex mutex;
  // One entry for each lock: a port that is locked twice is in it twice and needs two unlocks.
  std::vector<CGrafPtr> onScreen GUARDED_BY(mutex);
};
LockedPorts& lockedPorts() {
  static Lasting<LockedPorts> all;
  return *all;
}

// The map has a record of its own but shares the screen's pixels, so its bounds can be moved
// without moving those of the screen.
PixMapHandle newScreenPixMap() {
  const PixMap& screen = **(**mainScreen()).pixMap;
  const PixMapHandle map = newPixMap(screen.pixelSize, screen.bounds, screen.colorTable);
  if (!map) return nullptr;
  (**map).baseAddr = screen.baseAddr;
  if (setRowLength(**map, rowLength(&screen)) == noErr) return map;
  DisposePixMap(map);
  return nullptr;
}

// Maps that are not on a screen stay as they are. For window pixels the record is set up anew from
// its address; for the others depth, colours, row length and size are taken from the screen.
void updateScreenPixMap(PixMapHandle map, const PixMap& screen) {
  if (!map || !*map || !screenOf(*map)) return;
  PixMap& record = **map;
  if (areWindowPixels(record.baseAddr)) return void(useWindowPixels(record, record.baseAddr));
  // The new table is made before the old one is freed, so that short memory leaves a record that
  // still fits together.
  const CTabHandle colors = newColorTable(screen.colorTable, screen.pixelSize);
  if (!colors) return;
  if (record.colorTable) QRMemDisposeHandle(reinterpret_cast<Handle>(record.colorTable));
  setDepth(record, screen.pixelSize, colors);
  dropError("a screen's rows always fit", setRowLength(record, rowLength(&screen)));
  // The corner stays, because it holds the port's origin; only the size follows the screen. With
  // left at -200 and a screen 1024 wide, right becomes 824.
  record.bounds.right = cut(record.bounds.left + widthOf(screen.bounds));
  record.bounds.bottom = cut(record.bounds.top + heightOf(screen.bounds));
}

// Sums that must come out the same on the way back.
std::int16_t wrapped(int value) { return static_cast<std::int16_t>(value); }
// Wrapping can be undone, which limiting could not: 32767 moved by 10 becomes -32759, and moved by
// -10 it is 32767 again.
void moveBack(Rect& rect, int dh, int dv) {
  rect = {wrapped(rect.top + dv), wrapped(rect.left + dh), wrapped(rect.bottom + dv),
          wrapped(rect.right + dh)};
}

}  // namespace

GrevelPort* newPort() {
  return withoutExceptions([&]() -> GrevelPort* {
    // The port is owned here until it is in the set, so it is freed if the insertion throws.
    auto port = std::make_unique<GrevelPort>();
    port->clip.setRect(wholePlane);
    AllPorts& all = allPorts();
    const Lock lock(all.mutex);
    all.ports.insert(port.get());
    return port.release();
  });
}

// Nearly every call asks this, on all threads at once: what was there stays there until the next port goes.
bool IsValidPort(CGrafPtr port) {
  struct Known {
    CGrafPtr port;
    std::uint32_t goneCount;
  };
  // Eight slots for each thread, chosen by address. Ports that share a slot merely push each other
  // out, which costs another search under the lock.
  static constinit thread_local Known recent[8]{};
  Known& known = recent[reinterpret_cast<std::uintptr_t>(port) / sizeof(GrevelPort) % std::size(recent)];
  AllPorts& all = allPorts();
  // Read before the search on purpose. If a port goes in between, the answer is stored with an old
  // count and is not believed the next time.
  const std::uint32_t goneCount = all.goneCount;
  // The slots start with NULL and count 0, so without the first test NULL would pass as a valid
  // port.
  if (port && known.port == port && known.goneCount == goneCount) return true;
  const Lock lock(all.mutex);
  if (!all.ports.contains(port)) return false;
  known = {port, goneCount};
  return true;
}

// The port is taken out of the set before anything of it is freed, so that later checks already
// fail. The device is disposed of while the record that names it still exists.
void deletePort(GrevelPort* port) {
  if (!port) return;
  leave(port);
  {
    AllPorts& all = allPorts();
    const Lock lock(all.mutex);
    ++all.goneCount;
    all.ports.erase(port);
  }
  if (port->ownsDevice) disposeDevice(port->itsDevice());
  DisposePixMap(port->ownPixMap);
  delete port;
}

// Closing leaves the record in memory and in the set, so that clients who still hold the port can
// go on calling with it. Its visible part is empty from then on. A second closing does nothing.
void ClosePort(CGrafPtr port) {
  // So many windows later nobody draws there any more.
  constexpr std::size_t most = 10'000;
  static GrevelPort *first, *last;
  static std::size_t count;
  if (IsPortClosed(port)) return;
  leave(port);
  {
    const ScreenChange change;
    port->isClosed = true;
    port->visible.clear();
    port->dirty.clear();
    port->owner = {};
  }
  // Removes the port's watches now, instead of when the record is deleted.
  port->notifications.reset();
  AllPorts& all = allPorts();
  GrevelPort* oldest = nullptr;
  {
    const Lock lock(all.mutex);
    (first ? last->closedNext : first) = port;
    last = port;
    // The list runs from the oldest to the newest, linked through closedNext. The closing that
    // makes it 10,001 long takes the first one off, so 10,000 stay.
    if (++count > most) {
      --count;
      oldest = std::exchange(first, first->closedNext);
    }
  }
  // Outside of the block above, because deletePort takes the same mutex itself.
  deletePort(oldest);
}
bool IsPortClosed(CGrafPtr port) { return !IsValidPort(port) || port->isClosed; }
CGrafPtr GetClosedPort() {
  return withoutExceptions([] {
    static const CGrafPtr port = [] {
      const CGrafPtr made = CreateNewPort();
      // Throwing leaves the static variable unset, so the next call tries again instead of keeping
      // NULL for good.
      if (!made) throw std::bad_alloc();
      made->visible.clear();
      return made;
    }();
    return port;
  });
}

void updateScreenPorts() {
  const PixMap& screen = **(**mainScreen()).pixMap;
  AllPorts& all = allPorts();
  const Lock lock(all.mutex);
  for (GrevelPort* port : all.ports) {
    updateScreenPixMap(port->pixMap, screen);
    // A port may draw in a map other than its own, so both are updated; where they are the same,
    // once is enough.
    if (port->ownPixMap != port->pixMap) updateScreenPixMap(port->ownPixMap, screen);
  }
}

// Searches all ports, closed ones included as long as they are in the set. NULL matches nothing,
// even though ports may be without a map.
CGrafPtr FindPortOfPixMap(PixMapHandle record) {
  AllPorts& all = allPorts();
  const Lock lock(all.mutex);
  const auto found = std::ranges::find_if(
      all.ports, [&](const GrevelPort* port) { return record && port->pixMap == record; });
  return found == all.ports.end() ? nullptr : *found;
}

CGrafPtr CreateNewPort() {
  GrevelPort* port = newPort();
  if (port) port->pixMap = port->ownPixMap = newScreenPixMap();
  // Both failures end here; deletePort accepts NULL for the case that there is no port at all.
  if (!port || !port->pixMap) {
    deletePort(port);
    setDrawingError(memFullErr);
    return nullptr;
  }
  port->bounds = (**port->pixMap).bounds;
  port->visible.setRect(port->bounds);
  setDrawingError(noErr);
  return port;
}

CGrafPtr NewScreenPort(const Rect* global) {
  const CGrafPtr port = CreateNewPort();
  if (!port) return nullptr;
  // The map's bounds and the port's are moved by the same distance. For a place with top 100, left
  // 200, bottom 400 and right 600 on a screen that begins at (0, 0), the map begins at (-100,
  // -200) and the port's bounds become 0, 0, 300, 400. Local (0, 0) is then the screen's row 100,
  // column 200.
  moveBack((**port->pixMap).bounds, -global->left, -global->top);
  port->bounds = *global;
  moveBack(port->bounds, -global->left, -global->top);
  port->visible.setRect(port->bounds);
  return port;
}

void DisposePort(CGrafPtr port) { DisposeGWorld(port); }

void GetPort(CGrafPtr* port) { *port = currentPort(); }
// Unlike SetGWorld, this leaves the thread's device as it was.
void SetPort(CGrafPtr port) { threadState().port = IsValidPort(port) ? port : startingPort(); }

void GetGWorld(CGrafPtr* port, GDHandle* device) {
  const ThreadState& state = threadState();
  *port = state.port;
  *device = state.device;
}

void SetGWorld(CGrafPtr port, GDHandle device) {
  ThreadState& state = threadState();
  state.port = IsValidPort(port) ? port : startingPort();
  // The port's own device goes before the one that was passed, and the main screen is the last
  // resort.
  const GDHandle own = state.port->itsDevice();
  // A world may have the device of another one, which is gone by now.
  state.device = own ? own : device ? device : mainScreen();
}

// Nothing is kept that was worked out from a port's records.
void PortChanged(CGrafPtr) {}

void GetPortBounds(CGrafPtr port, Rect* bounds) { *bounds = IsValidPort(port) ? port->bounds : Rect{}; }
// Moves nothing else: the visible part, the clip and the map keep their coordinates. SetOrigin is
// what moves them together.
void SetPortBounds(CGrafPtr port, const Rect* bounds) {
  if (!IsValidPort(port)) return;
  port->bounds = *bounds;
}
PixMapHandle GetPortPixMap(CGrafPtr port) {
  if (!IsValidPort(port)) return {};
  return port->pixMap;
}

void GetPortVisRgn(CGrafPtr port, RgnHandle region) {
  if (!IsValidPort(port)) return;
  const ScreenUse use;
  setDrawingError(writeRegion(port->visible, region));
}
void SetPortVisRgn(CGrafPtr port, RgnHandle region) {
  if (!IsValidPort(port)) return;
  withoutExceptions(
      [&] {
        SpanList visible;
        readRegion(region, visible);
        // Begun only after the region has been read, so that other threads are not held up by it
        // and a failure changes nothing.
        const ScreenChange change;
        port->visible = std::move(visible);
      },
      tellShortMemory);
}
void GetPortClipRgn(CGrafPtr port, RgnHandle region) {
  if (!IsValidPort(port)) return;
  setDrawingError(writeRegion(port->clip, region));
}
void SetPortClipRgn(CGrafPtr port, RgnHandle region) {
  if (!IsValidPort(port)) return;
  withoutExceptions(
      [&] {
        SpanList clip;
        readRegion(region, clip);
        port->clip = std::move(clip);
      },
      tellShortMemory);
}
void GetClip(RgnHandle region) { GetPortClipRgn(currentPort(), region); }
void SetClip(RgnHandle region) { SetPortClipRgn(currentPort(), region); }
void ClipRect(const Rect* rect) { currentPort()->clip.setRect(*rect); }

// Renumbers the coordinates without moving pixels: bounds, visible part, dirty part and map all
// shift by the same distance. The clip does not, so it covers other pixels afterwards. If left is
// 0 and h is 10, everything shifted moves 10 to the right.
void SetOrigin(std::int16_t h, std::int16_t v) {
  withoutExceptions(
      [&] {
        GrevelPort& port = *currentPort();
        const ScreenChange change;
        const int dh = h - port.bounds.left, dv = v - port.bounds.top;
        // Copies are shifted first, because that may run out of memory; after it the port changes
        // as a whole.
        SpanList visible = port.visible, dirty = port.dirty;
        offset(visible, dh, dv);
        offset(dirty, dh, dv);
        port.visible = std::move(visible);
        port.dirty = std::move(dirty);
        moveBack(port.bounds, dh, dv);
        moveBack((**port.pixMap).bounds, dh, dv);
      },
      tellShortMemory);
}

namespace {

// The global place of the current port's (0, 0). Real displays need not begin at theirs.
Point globalOrigin() {
  const BitMap& record = **currentPort()->pixMap;
  const bool isScreen = !areWindowPixels(record.baseAddr) && screenOf(&record) == mainScreen();
  const Rect first = isScreen ? (**mainScreen()).rect : Rect{};
  // The map's corner is the negative of the port's place: bounds that begin at (-100, -200) give
  // the origin (100, 200), so local (5, 7) is global (105, 207).
  return {cut(first.top - record.bounds.top), cut(first.left - record.bounds.left)};
}

}  // namespace

void LocalToGlobal(Point* point) {
  const ScreenUse use;
  const Point origin = globalOrigin();
  *point = {cut(point->v + origin.v), cut(point->h + origin.h)};
}
void GlobalToLocal(Point* point) {
  const ScreenUse use;
  const Point origin = globalOrigin();
  *point = {cut(point->v - origin.v), cut(point->h - origin.h)};
}

Word GetPortOwner(CGrafPtr port) {
  if (!IsValidPort(port)) return {};
  return port->owner;
}
void SetPortOwner(CGrafPtr port, Word owner) {
  if (!IsValidPort(port)) return;
  port->owner = owner;
}
GVProcs* GetPortProcs(CGrafPtr port) {
  if (!IsValidPort(port)) return {};
  return port->procedures;
}
void SetPortProcs(CGrafPtr port, GVProcs* procedures) {
  if (!IsValidPort(port)) return;
  // The table is not copied. It must live as long as the port uses it.
  port->procedures = procedures;
}

bool IsPortOffscreen(CGrafPtr port) {
  if (!IsValidPort(port)) return {};
  return !screenOf(*port->pixMap);
}

// Ports may go while they are locked, and their locks must end all the same.
static bool endLock(CGrafPtr port) {
  LockedPorts& locked = lockedPorts();
  const Lock lock(locked.mutex);
  const auto found = std::ranges::find(locked.onScreen, port);
  if (found == locked.onScreen.end()) return false;
  locked.onScreen.erase(found);
  return true;
}
OSErr LockPortBits(CGrafPtr port) {
  if (!IsValidPort(port)) return paramErr;
  // Pixels that are not on a screen need no lock, so nothing is noted and the matching unlock
  // finds no entry.
  if (IsPortOffscreen(port)) return noErr;
  return withoutExceptions([&]() -> OSErr {
    {
      LockedPorts& locked = lockedPorts();
      const Lock lock(locked.mutex);
      // Noted before the use begins: if the list cannot grow, no use is left open without an entry
      // that ends it.
      locked.onScreen.push_back(port);
    }
    beginScreenUse();
    return noErr;
  });
}
OSErr UnlockPortBits(CGrafPtr port) {
  // Comes before the check of the port, so that a lock is ended even if its port was deleted
  // meanwhile. Without an entry, a valid port still gets noErr.
  if (endLock(port)) {
    endScreenUse();
    return noErr;
  }
  return IsValidPort(port) ? noErr : paramErr;
}
bool GVDone(CGrafPtr) { return true; }

static void noteDirty(const GrevelPort& port, const SpanList& part) {
  // Only the rectangle around the part is passed on, so scattered pieces also report what lies
  // between them.
  if (port.pixMap && *port.pixMap) noteDrawing(**port.pixMap, part.bounds());
}

// Those who draw past Grevel say so here, before or after: the screen shows it without being asked.
void GVGetDirtyRegion(CGrafPtr port, RgnHandle region) {
  if (!IsValidPort(port)) return;
  const ScreenUse use;
  setDrawingError(writeRegion(port->dirty, region));
}
// Replaces the dirty part instead of adding to it.
void GVSetDirtyRegion(CGrafPtr port, RgnHandle region) {
  if (!IsValidPort(port)) return;
  withoutExceptions(
      [&] {
        SpanList dirty;
        readRegion(region, dirty);
        const ScreenUse use;
        port->dirty = std::move(dirty);
        noteDirty(*port, port->dirty);
      },
      tellShortMemory);
}
void GVFlushPortBuffer(CGrafPtr port, RgnHandle region) {
  if (!IsValidPort(port)) return;
  const ScreenUse use;
  // The whole dirty part is reported, even if a region is given. The region only decides what is
  // reported in addition and what stops being dirty.
  noteDirty(*port, port->dirty);
  if (!region) return port->dirty.clear();
  withoutExceptions(
      [&] {
        SpanList flushed;
        readRegion(region, flushed);
        noteDirty(*port, flushed);
        combine(port->dirty, flushed, SetOperation::subtract, port->dirty);
      },
      tellShortMemory);
}
