// Ports: where drawing goes, and how.
//
// Every thread has a current port and a current device. It starts with a port over the main screen, which
// becomes current again when the current port is disposed of, or when one that is gone is made current.
#pragma once

#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "host/types.h"

using CGrafPtr = struct GrevelPort*;
using GWorldPtr = CGrafPtr;  // a port with pixels of its own, see worlds.h
struct GDevice;
using GDHandle = GDevice**;
struct GVProcs;

// A new port over the main screen: black on white, without a clip, with the normal pen. NULL when memory is
// short.
CGrafPtr CreateNewPort();
void DisposePort(CGrafPtr port);
bool IsValidPort(CGrafPtr port);  // also for one that may be gone

// Ends the port of a window while other threads, or movies, may still draw there: nothing of it is seen from
// now on. The record goes much later, so that whoever keeps the port can find out.
void ClosePort(CGrafPtr port);
bool IsPortClosed(CGrafPtr port);

void GetPort(CGrafPtr* port);
void SetPort(CGrafPtr port);

// The current port and device. An offscreen world brings its own device, whatever is passed; with other ports
// NULL stands for the main device.
void GetGWorld(CGrafPtr* port, GDHandle* device);
void SetGWorld(CGrafPtr port, GDHandle device);

// Must be called after fields of the port's pixel map, or of its patterns, were changed in place.
void PortChanged(CGrafPtr port);

// --- Where it draws. Drawing reaches only pixels that lie in the visible region, in the clip and in the
// bounds of the pixel map, or for a port on the screen, on any screen.

void GetPortBounds(CGrafPtr port, Rect* bounds);
void SetPortBounds(CGrafPtr port, const Rect* bounds);

// The port's own record.
PixMapHandle GetPortPixMap(CGrafPtr port);

// The regions are copied, in and out.
void GetPortVisRgn(CGrafPtr port, RgnHandle region);
void SetPortVisRgn(CGrafPtr port, RgnHandle region);
void GetPortClipRgn(CGrafPtr port, RgnHandle region);
void SetPortClipRgn(CGrafPtr port, RgnHandle region);

// The same for the current port.
void GetClip(RgnHandle region);
void SetClip(RgnHandle region);
void ClipRect(const Rect* rect);

// Gives the top-left corner of the current port's bounds new coordinates. All pixels move along, the clip
// keeps its numbers.
void SetOrigin(std::int16_t h, std::int16_t v);

// Between the current port's coordinates and those of its pixels' first one, or of the screens.
void LocalToGlobal(Point* point);
void GlobalToLocal(Point* point);

// --- Colours of the current port

void RGBForeColor(const RGBColor* color);
void RGBBackColor(const RGBColor* color);
void GetForeColor(RGBColor* color);
void GetBackColor(RGBColor* color);

enum : std::int32_t { whiteColor = 30, blackColor = 33 };
void ForeColor(std::int32_t number);
void BackColor(std::int32_t number);

// The share of the source in the blend mode of copies: 0x8000 for each channel at first.
void GetPortOpColor(CGrafPtr port, RGBColor* color);
void SetPortOpColor(CGrafPtr port, const RGBColor* color);

// --- Patterns of 8 x 8 pixels, the first in the high bits: 1 is foreground, 0 background

struct Pattern {
  std::uint8_t rows[8];
  constexpr bool operator==(const Pattern&) const = default;
};
inline constexpr Pattern solidPattern{{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
inline constexpr Pattern plainPattern{};  // all background

// What erasing draws with: plain background at first.
void BackPat(const Pattern* pattern);

struct PixPat {
  Pattern pattern;
};
using PixPatHandle = PixPat**;

// A new one is plain background; NULL when memory is short.
PixPatHandle NewPixPat();
void DisposePixPat(PixPatHandle pattern);

// The background pattern is copied, in and out.
void GetPortBackPixPat(CGrafPtr port, PixPatHandle copy);
void SetPortBackPixPat(CGrafPtr port, PixPatHandle pattern);

// --- The pen of the current port

enum : std::int16_t {
  penCopy = 0,
  penXor = 14,  // drawing twice restores the pixels
};

struct PenState {
  Point location;
  Point size;
  std::int16_t mode;
  Pattern pattern;
  constexpr bool operator==(const PenState&) const = default;
};
void GetPenState(PenState* pen);
void SetPenState(const PenState* pen);

// Size 1 x 1, solid, mode 0. The location stays.
void ResetPen();

// Below 0 nothing is drawn. Recording a picture or a region lowers it by one.
std::int16_t GetPortPenLevel(CGrafPtr port);
void SetPortPenLevel(CGrafPtr port, std::int16_t level);

// --- The rest

// The port's drawing procedures, see procedures.h. It keeps the address; NULL stands for the standard ones.
GVProcs* GetPortProcs(CGrafPtr port);
void SetPortProcs(CGrafPtr port, GVProcs* procedures);

// A value for the window that owns the port. Grevel only keeps it.
Word GetPortOwner(CGrafPtr port);
void SetPortOwner(CGrafPtr port, Word owner);

// Whether its pixels are not the screen's.
bool IsPortOffscreen(CGrafPtr port);

// Nest, and always answer 0.
OSErr LockPortBits(CGrafPtr port);
OSErr UnlockPortBits(CGrafPtr port);

// What was drawn by others and is still to be shown. Flushing takes a region out of it; NULL means all.
void GVGetDirtyRegion(CGrafPtr port, RgnHandle region);
void GVSetDirtyRegion(CGrafPtr port, RgnHandle region);
void GVFlushPortBuffer(CGrafPtr port, RgnHandle region);

// Whether all drawing has arrived: always true, because it has when a call returns.
bool GVDone(CGrafPtr port);
