/*
 * Turns rectangles, ovals, sectors, pen lines and polygons into span lists. Simple shapes are
 * written row by row with a SpanBuilder, which wants its rows from top to bottom; frames, sectors
 * and paths of several lines are then put together from such lists with combine. Polygons go
 * through fillOutline instead. The last two functions pack corners into a handle and find them
 * there again.
 */
#include "host/grevel/shapes/shape_spans.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <vector>

#include "host/fixed.h"
#include "host/grevel/mapping.h"
#include "host/memory.h"

namespace {

// How far the row of an oval begins from its left edge. A pixel belongs to the oval when its centre does, and
// even the narrowest row has one.
int ovalInset(int row, int width, int height) {
  // Both y and half are in half pixels from the centre, so that pixel centres are whole numbers.
  // For the top row of a 4 by 4 oval, y is -3 and half about 2.65; (3 - 2.65) / 2 rounds up to an
  // inset of 1, which leaves columns 1 and 2. The height must not be 0.
  const double y = 2 * row + 1 - height;
  const double half = width * std::sqrt((height - y) * (height + y)) / height;
  return std::min(static_cast<int>(std::ceil((width - 1 - half) / 2)), (width - 1) / 2);
}

// Rounds down also below zero, where the division of the language would cut toward zero: -1 by 2
// gives -1, not 0.
std::int64_t floorDivide(std::int64_t a, std::int64_t b) {
  const std::int64_t q = a / b;
  return q * b != a && (a < 0) != (b < 0) ? q - 1 : q;
}

// The pixels of the rectangle that lie clockwise of the direction, up to half a turn.
void halfTurn(const Rect& rect, int degrees, SpanList& out) {
  const double angle = degrees * 3.14159265358979323846 / 180;
  // Angle 0 points up and 90 to the right. Rounding to whole numbers turns the tiny remainders of
  // sine and cosine at right angles into a true 0, which the case of slope 0 below relies on.
  const std::int64_t x = std::llround(sineOf(angle) * 0x100000);
  const std::int64_t y = std::llround(-cosineOf(angle) * 0x100000);
  const std::int64_t w = widthOf(rect), h = heightOf(rect);
  SpanBuilder builder(out);
  for (int row = 0; row < h; ++row) {
    // Twice the distance from the centre is (2 * column + 1 - w, 2 * row + 1 - h), and a column is in when
    // slope * (2 * column + 1 - w) <= limit.
    const std::int64_t slope = y * h, limit = x * w * (2 * row + 1 - h);
    std::int64_t first = 0, last = w - 1;
    // Dividing by a negative slope turns the comparison around, so one sign bounds the last column
    // and the other the first. In a 4 by 4 rectangle at angle 0 the limit is 0 and the slope
    // negative: first = -floor(-3 / 2) = 2, the right half.
    if (slope > 0) last = floorDivide(floorDivide(limit, slope) + w - 1, 2);
    if (slope < 0) first = -floorDivide(floorDivide(limit, -slope) + 1 - w, 2);
    // The direction is level here, so a row is in or out as a whole.
    if (slope == 0 && limit < 0) continue;
    first = std::max<std::int64_t>(first, 0);
    last = std::min(last, w - 1);
    if (first > last) continue;
    builder.rows(rect.top + row, rect.top + row + 1);
    builder.add(static_cast<int>(rect.left + first), static_cast<int>(rect.left + last + 1));
  }
  builder.finish();
}

}  // namespace

void makeRoundRect(const RoundRect& shape, SpanList& out) {
  const Rect& r = shape.rect;
  if (EmptyRect(&r)) return out.clear();
  // Cutting the corners to the rectangle makes the huge sizes from ovalIn an exact oval. Without a
  // positive width and height there is no curve, and the plain rectangle is left.
  const int width = std::min(shape.ovalWidth, widthOf(r)), height = std::min(shape.ovalHeight, heightOf(r));
  if (width <= 0 || height <= 0) return out.setRect(r);
  SpanBuilder builder(out);
  const int corner = height / 2;
  const auto row = [&](int v, int ovalRow) {
    const int inset = ovalInset(ovalRow, width, height);
    builder.rows(v, v + 1);
    builder.add(r.left + inset, r.right - inset);
  };
  for (int i = 0; i < corner; ++i) row(r.top + i, i);
  if (r.top + corner < r.bottom - corner) {
    builder.rows(r.top + corner, r.bottom - corner);
    builder.add(r.left, r.right);
  }
  for (int i = corner; i > 0; --i) row(r.bottom - i, height - i);
  builder.finish();
}

void makeFrame(const RoundRect& shape, Point pen, SpanList& out) {
  makeRoundRect(shape, out);
  const int h = std::max<int>(pen.h, 0), v = std::max<int>(pen.v, 0);
  const Rect& r = shape.rect;
  // A pen that meets itself in the middle leaves no hole, so the whole shape stays. Past this
  // check the inner edges cannot cross.
  if (widthOf(r) <= 2 * h || heightOf(r) <= 2 * v) return;
  // The corners of the hole shrink by the pen on both sides. When nothing is left of them,
  // makeRoundRect gives the hole square corners.
  const RoundRect inner{{static_cast<std::int16_t>(r.top + v), static_cast<std::int16_t>(r.left + h),
                         static_cast<std::int16_t>(r.bottom - v), static_cast<std::int16_t>(r.right - h)},
                        std::min(shape.ovalWidth, widthOf(r)) - 2 * h,
                        std::min(shape.ovalHeight, heightOf(r)) - 2 * v};
  SpanList hole;
  makeRoundRect(inner, hole);
  combine(out, hole, SetOperation::subtract, out);
}

void makeFrame(const SpanList& shape, Point pen, SpanList& out) {
  SpanList hole = shape;
  inset(hole, std::max<int>(pen.h, 0), std::max<int>(pen.v, 0));
  combine(shape, hole, SetOperation::subtract, out);
}

void cutToSector(const Rect& rect, int start, int angle, SpanList& shape) {
  // A negative angle runs backwards from the start; the same sector is described clockwise from
  // its other end.
  if (angle < 0) {
    start += angle;
    angle = -angle;
  }
  if (angle >= 360) return;
  SpanList sector, rest;
  halfTurn(rect, start % 360, sector);
  halfTurn(rect, (start + angle) % 360, rest);
  // Up to half a turn, the sector is the half after the start without the half after the end.
  // Beyond that, it is the half after the start together with the half before the end: for 0 to
  // 270 degrees, the right and the lower half.
  if (angle <= 180) {
    combine(sector, rest, SetOperation::subtract, sector);
  } else {
    SpanList before;
    combine(SpanList(rect), rest, SetOperation::subtract, before);
    combine(sector, before, SetOperation::unite, sector);
  }
  combine(shape, sector, SetOperation::intersect, shape);
}

void makeLine(Point from, Point to, Point pen, const Rect& limits, SpanList& out) {
  if (pen.h <= 0 || pen.v <= 0) return out.clear();
  // From here on the line runs down, or to the right when it is level, so dv is not negative and
  // only dh may be.
  if (from.v > to.v || (from.v == to.v && from.h > to.h)) std::swap(from, to);
  const std::int64_t dh = to.h - from.h, dv = to.v - from.v;
  // The columns that the line has in a row, counted from 0: a pixel where it is steep, a run where it is
  // flat.
  const auto first = [&](std::int64_t row) -> std::int64_t {
    if (dv == 0) return 0;
    if (std::abs(dh) <= dv) return floorDivide(2 * row * dh + dv, 2 * dv);
    // Row r of a flat line begins at the first column whose height rounds to r. With dh 4 and dv
    // 1, row 1 begins at floor((4 - 1) / 2) + 1 = 2, so row 0 has columns 0 and 1, and row 1 has 2
    // to 4.
    const std::int64_t begin = row == 0 ? 0 : floorDivide((2 * row - 1) * std::abs(dh) - 1, 2 * dv) + 1;
    return dh < 0 ? -begin : begin;
  };
  const auto last = [&](std::int64_t row) -> std::int64_t {
    if (dv == 0) return dh;
    if (std::abs(dh) <= dv) return first(row);
    if (row == dv) return dh;
    return first(row + 1) + (dh < 0 ? 1 : -1);
  };
  SpanBuilder builder(out);
  const std::int64_t end = std::min<std::int64_t>(dv + pen.v, limits.bottom - from.v);
  for (std::int64_t row = std::max(limits.top - from.v, 0); row < end; ++row) {
    // The pen reaches this row from all rows of the line that lie less than its height above.
    const std::int64_t top = std::max<std::int64_t>(row - pen.v + 1, 0), bottom = std::min(row, dv);
    // The line goes steadily to one side, so its outermost columns are in the top and bottom rows
    // of this stretch; which is left depends on the sign of dh.
    const std::int64_t left = dh < 0 ? last(bottom) : first(top), right = dh < 0 ? first(top) : last(bottom);
    const int v = static_cast<int>(from.v + row), h = from.h;
    builder.rows(v, v + 1);
    builder.add(static_cast<int>(h + left), static_cast<int>(h + right + pen.h));
  }
  builder.finish();
}

void makeLines(std::span<const Point> corners, Point pen, const Rect& limits, SpanList& out) {
  if (corners.size() < 2) return out.clear();
  if (corners.size() == 2) return makeLine(corners[0], corners[1], pen, limits, out);
  // Both halves keep the middle corner, or the line next to it would be lost: five corners become
  // 0 to 2 and 2 to 4. Halving keeps the recursion shallow.
  const std::size_t middle = corners.size() / 2;
  SpanList rest;
  makeLines(corners.first(middle + 1), pen, limits, out);
  makeLines(corners.subspan(middle), pen, limits, rest);
  combine(out, rest, SetOperation::unite, out);
}

void makePolygon(std::span<const Point> corners, const Rect& limits, SpanList& out) {
  std::vector<Line> lines;
  for (std::size_t i = 0; i < corners.size(); ++i)
    lines.push_back({corners[i], corners[(i + 1) % corners.size()]});
  fillOutline(lines, limits, out);
}

PolyHandle newPolygon(std::span<const Point> corners) {
  constexpr std::size_t head = offsetof(Polygon, points);
  const Handle handle = QRMemNewHandleClear(head + corners.size_bytes());
  if (!handle || corners.empty()) return reinterpret_cast<PolyHandle>(handle);
  // Bounds start inside out, so that the first corner sets all four sides.
  Rect bounds{32767, 32767, -32768, -32768};
  for (const Point p : corners) {
    bounds = {std::min(bounds.top, p.v), std::min(bounds.left, p.h), std::max(bounds.bottom, p.v),
              std::max(bounds.right, p.h)};
  }
  const auto polygon = reinterpret_cast<PolyHandle>(handle);
  (**polygon).bounds = bounds;
  std::memcpy(*handle + head, corners.data(), corners.size_bytes());
  return polygon;
}

std::span<const Point> cornersOf(PolyHandle polygon) {
  const Size size = polygon && *polygon ? QRMemGetHandleSize(reinterpret_cast<Handle>(polygon)) : 0;
  constexpr Size head = offsetof(Polygon, points);
  // The number of corners follows from the size of the block. A missing handle counts as size 0
  // and gives no corners.
  if (size <= head) return {};
  return {(**polygon).points, static_cast<std::size_t>(size - head) / sizeof(Point)};
}
