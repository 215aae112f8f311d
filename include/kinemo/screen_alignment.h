// Keeping images on the screen where they are drawn fastest: with their left edge at a pixel that suits the
// depth of the screens. And the scale of screens, which is always 1.
#pragma once

#include "host/grevel/devices.h"
#include "host/windows.h"
#include "kinemo/callbacks.h"

// A procedure of the caller's that sees each aligned rectangle and may move it. The record, and the procedure
// in it, may be NULL in all calls.
struct ICMAlignmentProcRecord {
  ICMAlignmentUPP procedure;
  Word refCon;
};

extern "C" {

// Moves a global rectangle sideways to the next good place.
void AlignScreenRect(Rect* rect, const ICMAlignmentProcRecord* alignment);

// Moves a window so that a rectangle in it is aligned; NULL: all of it.
void AlignWindow(WindowPtr window, bool toFront, const Rect* alignmentRect,
                 const ICMAlignmentProcRecord* alignment);

// DragWindow and DragGrayRgn with alignment, unless the user holds the Command key. The second one answers
// how far the region was moved, vertically in the high half, or 0x80008000 when the mouse was let go outside
// of `slop`. It leaves the outline of the region there. `axis`: 1 moves only sideways, 2 only up and down.
// The action, which may be NULL, is called all the while.
void DragAlignedWindow(WindowPtr window, Point start, const Rect* limits, const Rect* alignmentRect,
                       const ICMAlignmentProcRecord* alignment);
std::int32_t DragAlignedGrayRgn(RgnHandle region, Point start, const Rect* limits, const Rect* slop,
                                std::int16_t axis, void (*action)(), const Rect* alignmentRect,
                                const ICMAlignmentProcRecord* alignment);

// The screen for a new window: the deepest one, and the part of it below the menu bar. Either may be NULL.
OSErr GetBestDeviceRect(GDHandle* device, Rect* rect);

// noScreen: no screen. unknownPixelFormat: the screen cannot have this depth.
OSErr GDHasScale(GDHandle device, std::int16_t depth, Fixed* scale);
OSErr GDGetScale(GDHandle device, Fixed* scale, std::int16_t* flags);
OSErr GDSetScale(GDHandle device, Fixed scale);

// Have nothing to do here.
OSErr VBlankPreSync();
OSErr VBlankPostSync();

}  // extern "C"
