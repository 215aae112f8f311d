// The window server: windows as the screens know them, by number and level.
#pragma once

#include <cstdint>

#include "host/displays.h"
#include "host/errors.h"
#include "host/plavo.h"

// The state of one of its operations; 0: not available.
std::uint32_t PVSServerOperationState(std::int32_t operation);

// A program has one connection.
using PVSConnectionID = std::uint32_t;
PVSConnectionID _PVSDefaultConnection();
PVSConnectionID GetPVSConnectionID();

// 0: not the port of a window.
using PVSWindowID = std::uint32_t;
PVSWindowID GVGetNativeWindowFromPort(CGrafPtr port);

// The windows of a higher level are in front of all others. The shielding window covers a captured display.
enum PVWindowLevelKey : std::int32_t {
  normalLevelKey = 4,
  floatingLevelKey = 5,
  dockLevelKey = 7,
  menuBarLevelKey = 8,
  screenSaverLevelKey = 13,
};
std::int32_t PVWindowLevelForKey(PVWindowLevelKey key);
PVSWindowID PVShieldingWindowID(PVDirectDisplayID display);  // 0: not captured
OSErr PVSSetWindowLevel(PVSConnectionID connection, PVSWindowID window, std::int32_t level);

// The user can make its content no smaller; programs can.
OSErr SetWindowLeastSize(struct OpaqueWindow* window, Point size);
// The colour with which its content is erased before updates draw it, and the background colour of its port.
OSErr SetWindowBackground(struct OpaqueWindow* window, const RGBColor& color);

// The part of a window that hides what is behind it, in its own coordinates. All of them do everywhere: this
// is accepted and changes nothing.
using PVSRegion = struct OpaquePVSRegion*;
OSErr PVSNewRegionWithRect(const PVRect* rect, PVSRegion* region);
OSErr PVSReleaseRegion(PVSRegion region);
OSErr PVSSetWindowOpaqueShape(PVSConnectionID connection, PVSWindowID window, PVSRegion shape);
PVRect MapGVRectToPVSRect(const Rect* rect);
