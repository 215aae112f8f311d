/*
 * Turns the calls for lines, rectangles, ovals, arcs, regions and polygons into calls of the
 * current port's procedures, with a verb for the shapes that says whether to frame, paint or
 * erase. Moves just set the pen location in the port. Between BeginPolygon and EndPolygon the port
 * holds a list of corners, from which the polygon is made at the end.
 */
#include "host/grevel/shapes.h"

#include <new>

#include "host/grevel/dispatch.h"
#include "host/grevel/shape_spans.h"
#include "host/memory.h"

void MoveTo(std::int16_t h, std::int16_t v) { currentPort()->pen.location = {v, h}; }

void MoveBy(std::int16_t dh, std::int16_t dv) {
  const Point at = currentPort()->pen.location;
  MoveTo(static_cast<std::int16_t>(at.h + dh), static_cast<std::int16_t>(at.v + dv));
}

void LineTo(std::int16_t h, std::int16_t v) { portProcedure (&GVProcs::line)({v, h}); }

void LineBy(std::int16_t dh, std::int16_t dv) {
  const Point at = currentPort()->pen.location;
  LineTo(static_cast<std::int16_t>(at.h + dh), static_cast<std::int16_t>(at.v + dv));
}

void FrameRect(const Rect* rect) { portProcedure (&GVProcs::rect)(frameVerb, rect); }
void PaintRect(const Rect* rect) { portProcedure (&GVProcs::rect)(paintVerb, rect); }
void EraseRect(const Rect* rect) { portProcedure (&GVProcs::rect)(eraseVerb, rect); }

void FrameOval(const Rect* rect) { portProcedure (&GVProcs::oval)(frameVerb, rect); }
void PaintOval(const Rect* rect) { portProcedure (&GVProcs::oval)(paintVerb, rect); }

void FrameArc(const Rect* rect, std::int16_t start, std::int16_t angle) {
  portProcedure (&GVProcs::arc)(frameVerb, rect, start, angle);
}

void FrameRgn(RgnHandle region) { portProcedure (&GVProcs::rgn)(frameVerb, region); }
void PaintRgn(RgnHandle region) { portProcedure (&GVProcs::rgn)(paintVerb, region); }
void EraseRgn(RgnHandle region) { portProcedure (&GVProcs::rgn)(eraseVerb, region); }

void FramePolygon(PolyHandle polygon) { portProcedure (&GVProcs::poly)(frameVerb, polygon); }
void PaintPolygon(PolyHandle polygon) { portProcedure (&GVProcs::poly)(paintVerb, polygon); }

void BeginPolygon() try {
  // A list that is already open is replaced by an empty one.
  currentPort()->polygon = std::make_shared<std::vector<Point>>();
} catch (const std::bad_alloc&) {
  setDrawingError(memFullErr);
}

PolyHandle EndPolygon() {
  // Taking the list out of the port ends the recording even if newPolygon fails. Without an open
  // list the result is null.
  const auto corners = std::exchange(currentPort()->polygon, nullptr);
  return corners ? newPolygon(*corners) : nullptr;
}

void DisposePolygon(PolyHandle polygon) {
  if (polygon) DisposeHandle(reinterpret_cast<Handle>(polygon));
}
