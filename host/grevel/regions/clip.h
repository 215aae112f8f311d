// What of a shape shows in a port.
#pragma once

#include "host/grevel/port.h"

// One drawing into a port: cuts the shape, in the port's coordinates, to visible region, clip and pixels, and
// tells the port's notifications about the rest. While it lives the port keeps its place on the screen.
class Drawing {
 public:
  Drawing(GrevelPort& port, const SpanList& shape);
  ~Drawing();
  Drawing(const Drawing&) = delete;
  Drawing& operator=(const Drawing&) = delete;

  // False: nothing is left, or the pen level forbids drawing.
  explicit operator bool() const { return !pixels.empty(); }

  SpanList pixels;
  // What else could be drawn now.
  SpanList partSeen(const Rect& rect) const;

 private:
  GrevelPort& port_;
  const bool isOnScreen_;
};
