// Lines and shapes, drawn into the current port.
//
// The pen hangs right and down of its location, and a frame lies inside its rectangle. Framing and painting
// use the pen's pattern and mode, erasing uses the background pattern. Between OpenRgn and CloseRgn lines and
// frames become the outline of a region instead.
#pragma once

#include <cstdint>

#include "host/grevel/regions.h"
#include "host/types.h"

void MoveTo(std::int16_t h, std::int16_t v);
void LineTo(std::int16_t h, std::int16_t v);
void LineBy(std::int16_t dh, std::int16_t dv);

void FrameRect(const Rect* rect);
void PaintRect(const Rect* rect);
void EraseRect(const Rect* rect);

void FrameOval(const Rect* rect);
void PaintOval(const Rect* rect);

// A part of the oval's frame. Angles are degrees, clockwise from 0 at the top; in a rectangle that is not
// square they follow it, so that 45 is always its corner.
void FrameArc(const Rect* rect, std::int16_t start, std::int16_t angle);

void FrameRgn(RgnHandle region);
void PaintRgn(RgnHandle region);
void EraseRgn(RgnHandle region);

// The corners of a polygon, in a handle of exactly their number. Painting fills by the even-odd rule and
// closes the outline, framing draws the lines as they were drawn.
struct Polygon {
  Rect bounds;
  Point points[1];
};
using PolyHandle = Polygon**;

// Lines in between are not drawn but become the polygon. NULL when memory was short; 8 bytes of bounds, all
// 0, when there were no lines.
void BeginPolygon();
PolyHandle EndPolygon();
void DisposePolygon(PolyHandle polygon);

void FramePolygon(PolyHandle polygon);
void PaintPolygon(PolyHandle polygon);
