/*
 * Cuts a shape down to what may be drawn in a port and brackets the drawing with the use of the
 * screen. The constructor clips, announces the result if the port has notifications, and clips
 * again; the destructor notes the bounds of what was drawn and ends the use.
 */
#include "host/grevel/regions/clip.h"

#include "host/grevel/ports/announce.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"

namespace {

void clip(const GrevelPort& port, const SpanList& shape, SpanList& out) {
  SpanList pixels;
  pixelArea(*port.pixMap, pixels);
  combine(shape, pixels, SetOperation::intersect, out);
  combine(out, port.visible, SetOperation::intersect, out);
  combine(out, port.clip, SetOperation::intersect, out);
}

bool isOnScreen(const GrevelPort& port) { return port.pixMap && *port.pixMap && screenOf(*port.pixMap); }

}  // namespace

// isOnScreen_ is settled once, so each begin has its end even if the port's pixel map changes in
// between.
Drawing::Drawing(GrevelPort& port, const SpanList& shape) : port_(port), isOnScreen_(isOnScreen(port)) {
  if (isOnScreen_) beginScreenUse();
  // `pixels` stays empty here, so the drawing tests false; the destructor still ends the use begun
  // above.
  if (port.penLevel < 0 || !port.pixMap || !*port.pixMap) return;
  clip(port, shape, pixels);
  if (pixels.empty() || !port.notifications) return;
  // The notified code runs outside this drawing's screen use, which is taken up again before the
  // second clip.
  if (isOnScreen_) endScreenUse();
  announceDrawing(port, pixels);
  if (isOnScreen_) beginScreenUse();
  clip(port, shape, pixels);  // the notified may have changed everything
}

SpanList Drawing::partSeen(const Rect& rect) const {
  SpanList part;
  clip(port_, SpanList(rect), part);
  return part;
}

Drawing::~Drawing() {
  if (!isOnScreen_) return;
  if (!pixels.empty() && port_.pixMap && *port_.pixMap) noteDrawing(**port_.pixMap, pixels.bounds());
  endScreenUse();
}
