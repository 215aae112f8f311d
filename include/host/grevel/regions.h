// Regions: sets of pixels of any shape.
//
// A region is a plain relocatable handle that holds its storage form: its size in bytes, its bounds and,
// unless it is a rectangle, its rows (`host/grevel/regions.md`). It can be copied to and from files as it is.
// Equal regions have equal bytes.
//
// Any handle will do where a region is changed, also one that never was a region. A handle whose bytes are no
// sound region is taken for the rectangle of its bounds, or for an empty region when it is too short for
// that. Arithmetic leaves its result in GVError(): regionTooLargeErr when a region would pass 32,767 bytes,
// and after any error the region is as it was.
#pragma once

#include "host/grevel/errors.h"
#include "host/grevel/geometry.h"
#include "host/types.h"

struct RegionRecord {
  Big<std::int16_t> size;
  BigRect bounds;
};
static_assert(sizeof(RegionRecord) == 10);
using RgnHandle = RegionRecord**;

// A new, empty region; NULL and memFullErr when memory is short.
RgnHandle NewRgn();
void DisposeRgn(RgnHandle region);

void CopyRgn(RgnHandle from, RgnHandle to);
void SetEmptyRgn(RgnHandle region);
void SetRectRgn(RgnHandle region, std::int16_t left, std::int16_t top, std::int16_t right,
                std::int16_t bottom);
void RectRgn(RgnHandle region, const Rect* rect);

// What is in both, in one of them, in `a` but not in `b`. `out` may be `a` or `b`.
void SectRgn(RgnHandle a, RgnHandle b, RgnHandle out);
void UnionRgn(RgnHandle a, RgnHandle b, RgnHandle out);
void DiffRgn(RgnHandle a, RgnHandle b, RgnHandle out);

// Moves the region. What leaves the plane is lost.
void OffsetRgn(RgnHandle region, std::int16_t dh, std::int16_t dv);

// Takes away what lies within `dh` and `dv` of the edge, or adds as much when they are negative.
void InsetRgn(RgnHandle region, std::int16_t dh, std::int16_t dv);

// Moves and scales every edge as MapRect does.
void MapRgn(RgnHandle region, const Rect* from, const Rect* to);

bool EmptyRgn(RgnHandle region);
bool EqualRgn(RgnHandle a, RgnHandle b);
bool IsRegionRectangular(RgnHandle region);  // also true of an empty one
bool PtInRgn(Point point, RgnHandle region);
bool RectInRgn(const Rect* rect, RgnHandle region);  // whether they share a pixel
void GetRegionBounds(RgnHandle region, Rect* bounds);

// Lines and framed rectangles and ovals drawn in between are not drawn but become the outline of a region;
// what lies inside by the even-odd rule is in it.
void OpenRgn();
void CloseRgn(RgnHandle out);

// The 1 bits of a bitmap, or of a pixel map of depth 1, in the coordinates of its bounds. paramErr for other
// depths, bitmapTooLargeErr when the region would be too large: a less scattered picture may still fit.
struct BitMap;
OSErr BitMapToRegion(RgnHandle region, const BitMap* bitmap);

// Check and copy a region that comes from outside or goes there. paramErr, and an empty region, when the
// storage is shorter than a region or than it says.
OSErr HandleToRgn(Handle storage, RgnHandle out);
OSErr RgnToHandle(RgnHandle region, Handle out);

// Makes sure that a region can be handed on: always 0.
OSErr GVAssureCompatibleRegionFormat(RgnHandle region);

// 0 when the region covers the whole rectangle. Otherwise 1, and the rectangle is cut to the bounds of what
// they share. Negative numbers are errors. The last argument changes nothing.
std::int16_t TrimRect(RgnHandle region, Rect* rect, bool);
