// Shapes as the lists of spans that the filler draws.
#pragma once

#include <span>

#include "host/grevel/port.h"

struct RoundRect {
  Rect rect;
  int ovalWidth, ovalHeight;  // of the corners; as large as the rectangle, or larger: an oval
};
inline RoundRect plainRect(const Rect& rect) { return {rect, 0, 0}; }
inline RoundRect ovalIn(const Rect& rect) { return {rect, 0x10000, 0x10000}; }

void makeRoundRect(const RoundRect& shape, SpanList& out);

// What the pen leaves when it goes around inside the edge.
void makeFrame(const RoundRect& shape, Point pen, SpanList& out);
void makeFrame(const SpanList& shape, Point pen, SpanList& out);

// Cuts a shape down to the sector of its rectangle between two angles.
void cutToSector(const Rect& rect, int start, int angle, SpanList& shape);

// What the pen covers on its way, hanging right and down of the line. Rows outside of the limits are left
// out.
void makeLine(Point from, Point to, Point pen, const Rect& limits, SpanList& out);
void makeLines(std::span<const Point> corners, Point pen, const Rect& limits, SpanList& out);

// What its corners enclose, by the even-odd rule, in the rows of the limits.
void makePolygon(std::span<const Point> corners, const Rect& limits, SpanList& out);

// NULL when memory is short.
PolyHandle newPolygon(std::span<const Point> corners);

// The handle must not change as long as they are used.
std::span<const Point> cornersOf(PolyHandle polygon);
