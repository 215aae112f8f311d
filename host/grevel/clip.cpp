/*
 * Intersects a shape with what can be drawn on in a port, step by step in the same output list.
 * The result counts only when true is returned, as a refusal by the pen level leaves the list as
 * it was.
 */
#include "host/grevel/clip.h"

#include "host/grevel/announce.h"
#include "host/grevel/screens.h"

namespace {

bool clip(const GrevelPort& port, const SpanList& shape, SpanList& out) {
  if (port.penLevel < 0 || !port.pixMap || !*port.pixMap) return false;
  SpanList pixels;
  pixelArea(*port.pixMap, pixels);
  combine(shape, pixels, SetOperation::intersect, out);
  combine(out, port.visible, SetOperation::intersect, out);
  combine(out, port.clip, SetOperation::intersect, out);
  return !out.empty();
}

}  // namespace

bool prepareDrawing(GrevelPort& port, const SpanList& shape, SpanList& out) {
  if (!clip(port, shape, out)) return false;
  if (!port.notifications) return true;
  announceDrawing(port, out);
  // Starts again from the whole shape, not from the first result, because the visible part may
  // also have grown.
  return clip(port, shape, out);  // the notified may have changed everything
}
