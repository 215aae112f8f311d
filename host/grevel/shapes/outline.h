// What is drawn between OpenRgn and CloseRgn: lines, and shapes that count as their own outline.
#pragma once

#include <vector>

#include "host/grevel/spans.h"

struct Line {
  Point from, to;
};

struct Outline {
  std::vector<Line> lines;
  SpanList shapes;

  void add(Point from, Point to) { lines.push_back({from, to}); }
  void add(const SpanList& shape) { combine(shapes, shape, SetOperation::exclude, shapes); }
};

// The pixels inside closed outlines, by the even-odd rule: those whose centres lie within. Lines may come in
// any order and direction. Rows outside of the limits are left out.
void fillOutline(const std::vector<Line>& lines, const Rect& limits, SpanList& out);
