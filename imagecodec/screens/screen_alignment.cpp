// Aligning images to the pixels of the screens.
#include "kinemo/screen_alignment.h"

#include <algorithm>

#include "host/events.h"
#include "host/grevel/port_state.h"
#include "host/system.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/memory.h"

namespace {

// Moves rectangles and windows sideways so that their left edge falls on a pixel column that suits
// the depth of the screens below. AlignScreenRect does the work in global coordinates: it collects
// the screens under the rectangle, picks the nearer column and then lets the client's procedure
// change the result. AlignWindow applies this once, and DragAlignedWindow applies it through an
// event handler while the window is dragged. GetBestDeviceRect is separate and picks a screen by
// depth, mouse and main device.
constexpr std::uint32_t powerPC = 2;

// The left edge goes to a multiple of this and one more pixels.
int maskOfDepth(std::int16_t depth, bool isPowerPC) {
  // From 8 bits on, the steps are 8 bytes on PowerPC and 4 bytes elsewhere: at 16 bits that is 4
  // pixels or 2, so the masks are 3 and 1. A mask of 0 means no alignment.
  switch (depth) {
    case 1:
    case 2:
      return 15;
    case 4:
      return 7;
    case 8:
      return isPowerPC ? 7 : 3;
    case 16:
      return isPowerPC ? 3 : 1;
    case 32:
      return isPowerPC ? 1 : 0;
    default:
      return 0;
  }
}

struct Covered {
  int screens = 0;
  int mask = 0;  // the largest one
  Rect last{};   // the rectangle of the last screen
};

Covered screensUnder(const Rect& rect) {
  std::uint32_t architecture = 0;
  const bool isPowerPC = Gestalt('sysa', &architecture) == noErr && architecture == powerPC;
  Covered covered;
  for (GDHandle device = GetDeviceList(); device; device = GetNextDevice(device)) {
    Rect part;
    if (!SectRect(&rect, &(*device)->rect, &part)) continue;
    // All masks are one less than a power of two, so a column that suits the largest suits the
    // smaller ones as well.
    covered.mask = std::max(covered.mask, maskOfDepth((*(*device)->pixMap)->pixelSize, isPowerPC));
    // Meaningful when exactly one screen was counted; moveToAlign checks that before it uses this.
    covered.last = (*device)->rect;
    ++covered.screens;
  }
  return covered;
}

// How far to move to the nearer place; to the left one when the rectangle would leave its only screen.
int moveToAlign(const Rect& rect, const Covered& covered) {
  // With a mask of 7, a left edge at 13 could go up by 3 to 16 or down by 5 to 8, and goes up. At
  // 12 both are 4 away and it goes down. Clearing bits rounds towards the left for negative edges
  // too: from -3 down to -8.
  const int up = ((rect.left + covered.mask) & ~covered.mask) - rect.left;
  const int down = (rect.left & ~covered.mask) - rect.left;
  if (up >= -down) return down;
  return covered.screens == 1 && rect.right + up > covered.last.right ? down : up;
}

// What an aligned window is dragged with.
struct Drag {
  Rect rect;  // from the corner of the window's content
  const ICMAlignmentProcRecord* alignment;
};

Rect alignmentRectOf(WindowPtr window, const Rect* given) {
  if (given) return *given;
  Rect bounds;
  GetPortBounds(GetWindowPort(window), &bounds);
  return bounds;
}

// Converts with the current port, so the window's port has to be set before.
void toGlobal(Rect* rect) {
  Point corners[] = {{rect->top, rect->left}, {rect->bottom, rect->right}};
  for (Point& corner : corners) LocalToGlobal(&corner);
  *rect = {corners[0].v, corners[0].h, corners[1].v, corners[1].h};
}

OSErr WindowAlignOriginChange(EventHandlerCallRef next, EventRef event, Word data) {
  // The other handlers come first, so that the bounds read below are those they leave and the
  // aligned ones aren't replaced afterwards.
  CallNextEventHandler(next, event);
  Rect bounds;
  if (CommandDown() ||
      GetEventParameter(event, currentBoundsParameter, rectangleType, sizeof bounds, &bounds) != noErr) {
    return noErr;
  }
  const Drag& drag = *data.to<const Drag*>();
  // Aligns the chosen rectangle and not the window's corner. If it starts 10 pixels inside, a
  // window at 101 gives 111, which a mask of 7 moves to 112, and the window goes to 102.
  OffsetRect(&bounds, drag.rect.left, drag.rect.top);
  AlignScreenRect(&bounds, drag.alignment);
  OffsetRect(&bounds, static_cast<std::int16_t>(-drag.rect.left), static_cast<std::int16_t>(-drag.rect.top));
  SetEventParameter(event, currentBoundsParameter, rectangleType, sizeof bounds, &bounds);
  return noErr;
}

}  // namespace

void AlignScreenRect(Rect* rect, const ICMAlignmentProcRecord* alignment) {
  if (!rect) return;
  InitCodecManager();
  const Covered covered = screensUnder(*rect);
  // The mask is also 0 when the rectangle touches no screen; it then stays where it is, but the
  // client's procedure is still called.
  if (covered.mask) OffsetRect(rect, static_cast<std::int16_t>(moveToAlign(*rect, covered)), 0);
  if (alignment && alignment->procedure) alignment->procedure(rect, alignment->refCon);
}

void AlignWindow(WindowPtr window, bool toFront, const Rect* alignmentRect,
                 const ICMAlignmentProcRecord* alignment) {
  if (!IsValidWindow(window)) return;
  InitCodecManager();
  // Brings the caller's port and device back at the end, since both are changed for the conversion
  // to global coordinates.
  const SavedWorld before;
  SetPortWindowPort(window);
  SetGDevice(GetDeviceList());
  Rect rect = alignmentRectOf(window, alignmentRect);
  toGlobal(&rect);
  const Rect unaligned = rect;
  AlignScreenRect(&rect, alignment);
  const int dh = rect.left - unaligned.left, dv = rect.top - unaligned.top;
  if (dh || dv) {
    // The distance comes from the alignment rectangle, but MoveWindow needs the corner of the
    // whole content, so the distance is added to that.
    Rect bounds = alignmentRectOf(window, nullptr);
    toGlobal(&bounds);
    MoveWindow(window, static_cast<std::int16_t>(bounds.left + dh),
               static_cast<std::int16_t>(bounds.top + dv), toFront);
  }
}

void DragAlignedWindow(WindowPtr window, Point start, const Rect* limits, const Rect* alignmentRect,
                       const ICMAlignmentProcRecord* alignment) {
  if (!IsValidWindow(window)) return;
  InitCodecManager();
  // The handler gets a pointer to this local, so it has to be removed before the function returns.
  Drag drag{alignmentRectOf(window, alignmentRect), alignment};
  const Rect all = alignmentRectOf(window, nullptr);
  OffsetRect(&drag.rect, static_cast<std::int16_t>(-all.left), static_cast<std::int16_t>(-all.top));
  EventHandlerRef handler = nullptr;
  InstallEventHandler(GetWindowEventTarget(window), WindowAlignOriginChange, windowBoundsChanging, &drag,
                      &handler);
  DragWindow(window, start, limits);
  RemoveEventHandler(handler);
}

OSErr GetBestDeviceRect(GDHandle* device, Rect* rect) {
  InitCodecManager();
  Point mouse;
  GetMouse(&mouse);
  LocalToGlobal(&mouse);
  const GDHandle main = GetMainDevice();
  GDHandle best = nullptr;
  int bestDepth = 0;
  bool bestHoldsMouse = false;
  for (GDHandle each = GetDeviceList(); each; each = GetNextDevice(each)) {
    // From 16 bits on, all colours are good enough.
    const int depth = std::min<int>((*(*each)->pixMap)->pixelSize, 16);
    if (!((*each)->flags & deviceIsActive) || depth < bestDepth) continue;
    const bool holdsMouse = PtInRect(mouse, &(*each)->rect);
    // Among screens of equal depth, the main one or the one with the mouse wins, whichever comes
    // first in the device list. If neither is among them, the first stays.
    const bool isBetter = depth > bestDepth || !best || (best != main && holdsMouse);
    if (isBetter || (best != main && each == main && !bestHoldsMouse)) {
      best = each;
      bestDepth = depth;
      bestHoldsMouse = isBetter && holdsMouse;
    }
  }
  // No active screen was found.
  if (!best) best = main;
  if (rect) {
    *rect = (*best)->rect;
    if (best == main) rect->top = static_cast<std::int16_t>(rect->top + GetMBarHeight());
  }
  if (device) *device = best;
  return noErr;
}
