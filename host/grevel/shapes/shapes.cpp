/*
 * Entry points for moving the pen and drawing shapes in the current port. Drawing calls make no
 * pixels here: they go through callProcedure, with the member of GVProcs for the kind of shape
 * and, except for lines, a verb. Polygons are collected in the port between BeginPolygon and
 * EndPolygon, which packs the corners into a handle that DisposePolygon frees.
 */
#include "host/grevel/shapes.h"

#include "host/grevel/ports/dispatch.h"
#include "host/grevel/shapes/shape_spans.h"
#include "host/memory.h"

// A Point has v before h, the reverse of the arguments.
void MoveTo(std::int16_t h, std::int16_t v) { currentPort()->pen.location = {v, h}; }

void LineTo(std::int16_t h, std::int16_t v) { callProcedure<&GVProcs::line>(Point{v, h}); }

void LineBy(std::int16_t dh, std::int16_t dv) {
  const Point at = currentPort()->pen.location;
  LineTo(static_cast<std::int16_t>(at.h + dh), static_cast<std::int16_t>(at.v + dv));
}

void FrameRect(const Rect* rect) { callProcedure<&GVProcs::rect>(frameVerb, rect); }
void PaintRect(const Rect* rect) { callProcedure<&GVProcs::rect>(paintVerb, rect); }
void EraseRect(const Rect* rect) { callProcedure<&GVProcs::rect>(eraseVerb, rect); }

void FrameOval(const Rect* rect) { callProcedure<&GVProcs::oval>(frameVerb, rect); }
void PaintOval(const Rect* rect) { callProcedure<&GVProcs::oval>(paintVerb, rect); }

void FrameArc(const Rect* rect, std::int16_t start, std::int16_t angle) {
  callProcedure<&GVProcs::arc>(frameVerb, rect, start, angle);
}

void FrameRgn(RgnHandle region) { callProcedure<&GVProcs::rgn>(frameVerb, region); }
void PaintRgn(RgnHandle region) { callProcedure<&GVProcs::rgn>(paintVerb, region); }
void EraseRgn(RgnHandle region) { callProcedure<&GVProcs::rgn>(eraseVerb, region); }

void FramePolygon(PolyHandle polygon) { callProcedure<&GVProcs::poly>(frameVerb, polygon); }
void PaintPolygon(PolyHandle polygon) { callProcedure<&GVProcs::poly>(paintVerb, polygon); }

void BeginPolygon() {
  // The empty list in the port marks a polygon as open. Beginning again replaces the port's list
  // with a new one.
  withoutExceptions([&] { currentPort()->polygon = std::make_shared<std::vector<Point>>(); },
                    tellShortMemory);
}

PolyHandle EndPolygon() {
  const auto corners = std::exchange(currentPort()->polygon, nullptr);
  // The exchange has closed the polygon already, so the port does not stay open when newPolygon
  // fails. Without a list, the drawing error is left as it was.
  if (!corners) return nullptr;  // BeginPolygon has told why
  const PolyHandle polygon = newPolygon(*corners);
  setDrawingError(polygon ? noErr : memFullErr);
  return polygon;
}

void DisposePolygon(PolyHandle polygon) {
  if (polygon) DisposeHandle(reinterpret_cast<Handle>(polygon));
}
