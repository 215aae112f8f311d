/*
 * Answers calls to the window server for the program's own windows. There is a single connection,
 * and the functions ignore which one they are given. Windows are found by the number that
 * makeWindow gave them, and changes to them go through rearrange, which brings the screens up to
 * date. Captured displays have shielding windows that exist only as numbers from firstShield up.
 */
#include "host/window_server.h"

#include <algorithm>
#include <new>

#include "host/ferrow/windows/window.h"

// Made by PVSNewRegionWithRect and owned by the caller until PVSReleaseRegion.
struct OpaquePVSRegion {
  PVRect rect;
};

namespace {

constexpr PVSConnectionID onlyConnection = 1;
// Shielding windows have numbers that no window gets.
constexpr PVSWindowID firstShield = 0x40000000;

// NULL if no window in the list has the number.
WindowRef windowOf(PVSWindowID number) {
  const auto found = std::ranges::find(allWindows(), number, &OpaqueWindow::number);
  return found == allWindows().end() ? nullptr : *found;
}

}  // namespace

// The server can put windows and their pictures together by itself (7), and lend the hardware for colours to
// players (13) and others (15).
std::uint32_t PVSServerOperationState(std::int32_t operation) {
  return operation == 7 || operation == 13 || operation == 15 ? 1 : 0;
}
PVSConnectionID _PVSDefaultConnection() { return onlyConnection; }
PVSConnectionID GetPVSConnectionID() { return onlyConnection; }

PVSWindowID GVGetNativeWindowFromPort(CGrafPtr port) {
  const WindowRef window = GetWindowFromPort(port);
  // 0 can stand for no window, as makeWindow counts from 1.
  return window ? window->number : 0;
}

// Levels lie 100 apart: key 3 gives 300.
std::int32_t PVWindowLevelForKey(PVWindowLevelKey key) { return std::int32_t{key} * 100; }
PVSWindowID PVShieldingWindowID(PVDirectDisplayID display) {
  // Display 2 gives 0x40000002 while it is captured, and 0 otherwise.
  return PVDisplayIsCaptured(display) ? firstShield + display : 0;
}

OSErr PVSSetWindowLevel(PVSConnectionID, PVSWindowID number, std::int32_t level) {
  return withoutExceptions([&]() -> OSErr {
    if (number >= firstShield) return noErr;  // they have no place among the windows
    const WindowRef window = windowOf(number);
    if (!window) return paramErr;
    // The level is set before the window is placed, and both share one update of the screens.
    rearrange([&] {
      window->level = level;
      placeWindow(window, inFrontOfAll);
    });
    return noErr;
  });
}

OSErr SetWindowLeastSize(WindowRef window, Point size) {
  if (!IsValidWindow(window) || size.h < 0 || size.v < 0) return paramErr;
  return withoutExceptions([&] {
    rearrange([&] { window->leastSize = size; });
    return OSErr{noErr};
  });
}

OSErr PVSNewRegionWithRect(const PVRect* rect, PVSRegion* region) {
  // Allocation does not throw here; a null result becomes memFullErr.
  if (!rect || !region) return paramErr;
  *region = new (std::nothrow) OpaquePVSRegion{*rect};
  return *region ? OSErr{noErr} : OSErr{memFullErr};
}
OSErr PVSReleaseRegion(PVSRegion region) {
  // Releasing a null region does nothing.
  delete region;
  return noErr;
}
OSErr PVSSetWindowOpaqueShape(PVSConnectionID, PVSWindowID number, PVSRegion shape) {
  return windowOf(number) && shape ? OSErr{noErr} : OSErr{paramErr};
}
// Turns edges into origin and size: left 10, top 20, right 110, bottom 70 becomes 10, 20 with 100
// by 50.
PVRect MapGVRectToPVSRect(const Rect* rect) {
  return {{static_cast<float>(rect->left), static_cast<float>(rect->top)},
          static_cast<float>(rect->right - rect->left),
          static_cast<float>(rect->bottom - rect->top)};
}
