// Mapping points, rectangles and regions through matrices.
#include <algorithm>
#include <cstring>

#include "foundation/arithmetic.h"
#include "foundation/arithmetic/matrices.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "kinemo/arithmetic.h"

namespace {

// Maps points, rectangles and regions through a matrix in fixed-point arithmetic.
// TransformFixedPoints does the mapping for the rest: the rectangle functions send four corners
// through it, and the whole-number versions convert to 16.16 and round back. A region goes one of
// two ways. A rectangular one is redrawn as a polygon from its mapped corners; another shape is
// painted into a one-bit world, sampled through the inverse matrix into a second world and turned
// back into a region.
constexpr std::int16_t behindTheEye = -1;

// Sums of terms that should each fit 32 bits, and so should what they add up to on the way.
class CheckedSum {
 public:
  CheckedSum& add(wide term) {
    // The flag stays set once raised, so a sum that leaves 32 bits midway counts as an overflow
    // even if a later term brings it back: 0x7FFFFFFF plus 1 minus 1 is reported.
    overflowed_ |= term != low32(term);
    const wide sum = wide{value_} + low32(term);
    value_ = low32(sum);
    overflowed_ |= sum != value_;
    return *this;
  }
  // Two factors with 16 fraction bits give a product with 32, and the shift brings it back to 16:
  // 0x18000 times 0x20000 is 0x300000000, which becomes 0x30000 (1.5 times 2 is 3).
  CheckedSum& addProduct(Fixed a, Fixed b) { return add(WideShift(WideMultiply(a, b), 16)); }
  // Writes to the result only on overflow, so an error from an earlier point outlives later points
  // that fit.
  Fixed value(std::int16_t* result) const {
    if (overflowed_) *result = paramErr;
    return value_;
  }

 private:
  Fixed value_ = 0;
  bool overflowed_ = false;
};

// Goes from 30 fraction bits to 16, adding half a unit for rounding: 0x3FFFFFFF becomes 0x10000.
// The sum is wide because it can pass 32 bits near the top of the range.
Fixed fromFract(Fract value) { return low32((wide{value} + 0x2000) >> 14); }

std::int16_t mapPerspective(const MatrixRecord& m, FixedPoint* point, std::int16_t* result) {
  const wide depth = WideAdd(WideAdd(WideShift(WideMultiply(m.u, point->x), 30), fromFract(m.w)),
                             WideShift(WideMultiply(m.v, point->y), 30));
  const std::int32_t h = low32(depth);
  // Here the point stays as it was and the caller stops. A depth beyond 32 bits or a quotient at
  // their limit is reported through the result instead, and the point is still written.
  if (h <= 0) return behindTheEye;
  const auto mapped = [&](Fixed forX, Fixed forY, Fixed translation) {
    // Multiplying the translation by one gives it 32 fraction bits like the products. Dividing by
    // a depth with 16 leaves 16: x of 4.0 with a scale of 1.0 and a depth of 2.0 gives 2.0.
    const wide sum = WideAdd(WideAdd(WideMultiply(forX, point->x), WideMultiply(forY, point->y)),
                             WideMultiply(translation, fixedOne));
    const Fixed value = WideDivide(sum, h);
    if (depth != h || value == INT32_MAX || value == INT32_MIN) *result = behindTheEye;
    return value;
  };
  *point = {mapped(m.a, m.c, m.tx), mapped(m.b, m.d, m.ty)};
  return noErr;
}

// The shift rounds toward negative infinity, so -0.5 becomes -1 and not 0.
Rect roundedDown(const FixedRect& rect) {
  const auto whole = [](Fixed value) { return static_cast<std::int16_t>(value >> 16); };
  return {whole(rect.top), whole(rect.left), whole(rect.bottom), whole(rect.right)};
}

FixedRect boundsOf(const FixedPoint* corners) {
  FixedRect bounds{corners->x, corners->y, corners->x, corners->y};
  for (const FixedPoint* corner = corners + 1; corner < corners + 4; ++corner) {
    bounds.left = std::min(bounds.left, corner->x);
    bounds.top = std::min(bounds.top, corner->y);
    bounds.right = std::max(bounds.right, corner->x);
    bounds.bottom = std::max(bounds.bottom, corner->y);
  }
  return bounds;
}

FixedRect toFixed(const Rect& rect) {
  return {rect.left * fixedOne, rect.top * fixedOne, rect.right * fixedOne, rect.bottom * fixedOne};
}

// The corners go round the rectangle, so lines can join them in this order, and 0 and 2 are
// opposite each other.
void cornersOf(const FixedRect& rect, FixedPoint* corners) {
  corners[0] = {rect.left, rect.top};
  corners[1] = {rect.right, rect.top};
  corners[2] = {rect.right, rect.bottom};
  corners[3] = {rect.left, rect.bottom};
}

// Gives the thread its drawing world back.
class WorldSaver {
 public:
  WorldSaver() { GetGWorld(&port_, &device_); }
  ~WorldSaver() { SetGWorld(port_, device_); }

 private:
  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
};

// A world of one bit a pixel, erased and current.
class BitWorld {
 public:
  explicit BitWorld(const Rect& bounds) : bounds_(bounds) {
    error = NewGWorld(&world_, 1, &bounds, nullptr, nullptr, 0);
    if (error != noErr) return;
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
    map_ = GetPortPixMap(world_);
    LockPixels(map_);
  }
  ~BitWorld() {
    if (map_) UnlockPixels(map_);
    DisposeGWorld(world_);
  }
  BitWorld(const BitWorld&) = delete;
  BitWorld& operator=(const BitWorld&) = delete;

  const Rect& bounds() const { return bounds_; }
  const PixMap* map() const { return *map_; }
  std::uint8_t* row(std::int32_t v) const {
    // The top two bits of a pixel map's rowBytes are flags, not part of the length.
    const std::int32_t rowBytes = (*map_)->rowBytes & 0x3FFF;
    return reinterpret_cast<std::uint8_t*>(GetPixBaseAddr(map_)) + Size{v - bounds_.top} * rowBytes;
  }
  bool hasPixel(std::int32_t v, std::int32_t h) const {
    // Positions outside the bounds count as unset, so the sampling loops need no clipping of their
    // own.
    if (v < bounds_.top || v >= bounds_.bottom || h < bounds_.left || h >= bounds_.right) return false;
    const std::int32_t column = h - bounds_.left;
    // The leftmost pixel is the highest bit: column 10 lies in byte 1 and is shifted down by 5.
    return row(v)[column / 8] >> (7 - column % 8) & 1;
  }

  OSErr error = noErr;

 private:
  Rect bounds_;
  GWorldPtr world_ = nullptr;
  PixMapHandle map_ = nullptr;
};

std::int16_t transformRectangularRgn(const MatrixRecord* matrix, const Rect& bounds, RgnHandle region) {
  FixedPoint corners[4];
  cornersOf(toFixed(bounds), corners);
  std::int16_t result = TransformFixedPoints(matrix, corners, 4);
  if (result != noErr) return result;
  Point rounded[4];
  for (int i = 0; i < 4; ++i) {
    // Above this limit rounding would pass 32767, the largest QuickDraw coordinate: 0x7FFF8000
    // plus a half is 0x80000000. The region is still built, but the error is returned.
    if (corners[i].x > 0x7FFF7FFF || corners[i].y > 0x7FFF7FFF) result = paramErr;
    rounded[i] = {FixRound(corners[i].y), FixRound(corners[i].x)};
  }
  CGrafPtr saved = nullptr;
  GetPort(&saved);
  CGrafPtr port = CreateNewPort();
  if (!port) return memFullErr;
  SetPort(port);
  // Until CloseRgn the lines are collected as an outline instead of drawn. The last one returns to
  // corner 0 to close it.
  OpenRgn();
  MoveTo(rounded[0].h, rounded[0].v);
  for (int i : {1, 2, 3, 0}) LineTo(rounded[i].h, rounded[i].v);
  CloseRgn(region);
  if (result == noErr) result = GVError();
  SetPort(saved);
  DisposePort(port);
  return result;
}

// After how many steps a coordinate comes to another whole number.
wide stepsToNext(wide at, Fixed step) {
  const wide fraction = at & 0xFFFF;
  if (step == 0) return INT32_MAX;
  // Upward, the distance to the next whole number is divided by the step and rounded up; downward,
  // the fraction must be passed, not just used up. From 0.5, steps of 0.25 take 2, but steps of
  // -0.25 take 3, since 0.0 still has the same whole part. The result is at least 1, so fetchRuns
  // always moves on.
  return step > 0 ? (fixedOne - fraction + step - 1) / step : fraction / -wide{step} + 1;
}

// Fills from `from` up to but not including `to`: single bits to a byte boundary, whole bytes,
// then the rest. From 6 to 21 that is bits 6 and 7, byte 1, and bits 16 to 20.
void setBits(std::uint8_t* bytes, std::int32_t from, std::int32_t to) {
  for (; from < to && from % 8 != 0; ++from) bytes[from / 8] |= 0x80 >> from % 8;
  const std::int32_t whole = std::max(to - from, 0) / 8;
  std::memset(bytes + from / 8, 0xFF, static_cast<std::size_t>(whole));
  for (from += 8 * whole; from < to; ++from) bytes[from / 8] |= 0x80 >> from % 8;
}

// One row of the destination, where each pixel of the source may have become many.
void fetchRuns(const MatrixRecord& inverse, wide x, wide y, const BitWorld& source, std::uint8_t* bytes,
               std::int32_t width) {
  for (std::int32_t column = 0; column < width;) {
    // Within a run neither source coordinate changes its whole part, so one lookup serves all its
    // pixels.
    const wide run = std::min({stepsToNext(x, inverse.a), stepsToNext(y, inverse.b), wide{width - column}});
    const std::int32_t end = column + static_cast<std::int32_t>(run);
    if (source.hasPixel(low32(y) >> 16, low32(x) >> 16)) setBits(bytes, column, end);
    x += run * inverse.a;
    y += run * inverse.b;
    column = end;
  }
}

// Goes through the destination and fetches its pixels from the source; `inverse` maps the one to the other.
void fetchPixels(const MatrixRecord& inverse, Fixed startX, Fixed startY, const BitWorld& source,
                 const BitWorld& destination) {
  const Fixed u = fromFract(inverse.u), v = fromFract(inverse.v), w = fromFract(inverse.w);
  const auto start = [&](Fixed forX, Fixed forY, Fixed translation) {
    return wide{FixMul(forX, startX)} + FixMul(forY, startY) + translation;
  };
  // With a negative step a destination pixel covers source positions below its starting point, so
  // sampling starts lower. For a mirror with a of -1.0 and tx of 8.0, column 0 reads source column
  // 7 instead of 8.
  wide rowX = start(inverse.a, inverse.c, inverse.tx) + std::min({inverse.a, inverse.c, 0});
  wide rowY = start(inverse.b, inverse.d, inverse.ty) + std::min({inverse.b, inverse.d, 0});
  wide rowH = start(u, v, w);
  const Rect& bounds = destination.bounds();
  // When the divisor stays one, fetchRuns does the whole row, and the loop over single pixels
  // starts at the width and does nothing.
  const bool isFlat = u == 0 && v == 0 && rowH == fixedOne;
  for (std::int32_t row = bounds.top; row < bounds.bottom; ++row) {
    wide x = rowX, y = rowY, h = rowH;
    std::uint8_t* bytes = destination.row(row);
    const std::int32_t width = bounds.right - bounds.left;
    if (isFlat) fetchRuns(inverse, x, y, source, bytes, width);
    for (std::int32_t column = isFlat ? width : 0; column < width; ++column) {
      const Fixed sourceX = h == fixedOne ? low32(x) : FixDiv(low32(x), low32(h));
      const Fixed sourceY = h == fixedOne ? low32(y) : FixDiv(low32(y), low32(h));
      if (source.hasPixel(sourceY >> 16, sourceX >> 16)) bytes[column / 8] |= 0x80 >> column % 8;
      x += inverse.a;
      y += inverse.b;
      h += u;
    }
    rowX += inverse.c;
    rowY += inverse.d;
    rowH += v;
  }
}

}  // namespace

std::int16_t TransformFixedPoints(const MatrixRecord* matrix, FixedPoint* points, std::int32_t count) {
  const std::int16_t type = GetMatrixType(matrix);
  std::int16_t result = noErr;
  if (type == identityMatrixType) return result;
  const MatrixRecord& m = *matrix;
  for (FixedPoint* point = points; point < points + count; ++point) {
    if (type == translateMatrixType) {
      *point = {host_detail::limited(wide{point->x} + m.tx), host_detail::limited(wide{point->y} + m.ty)};
    } else if (type == perspectiveMatrixType) {
      // Points before this one are already mapped, and those after it stay unmapped.
      if (mapPerspective(m, point, &result) != noErr) return behindTheEye;
    } else {
      // Both sums are complete before the point is written, since each may need both old
      // coordinates. An overflow is noted, and the loop goes on with the next point.
      CheckedSum x, y;
      if (type >= linearMatrixType) x.addProduct(point->y, m.c);
      x.addProduct(point->x, m.a).add(m.tx);
      if (type >= linearMatrixType) y.addProduct(point->x, m.b);
      y.addProduct(point->y, m.d).add(m.ty);
      *point = {x.value(&result), y.value(&result)};
    }
  }
  return result;
}

std::int16_t TransformPoints(const MatrixRecord* matrix, Point* points, std::int32_t count) {
  std::int16_t result = noErr;
  for (Point* point = points; point < points + count; ++point) {
    FixedPoint mapped{point->h * fixedOne, point->v * fixedOne};
    const std::int16_t error = TransformFixedPoints(matrix, &mapped, 1);
    // Keeps the first error and still maps the remaining points. A point behind the eye comes out
    // with its old coordinates.
    if (result == noErr) result = error;
    *point = {FixRound(mapped.y), FixRound(mapped.x)};
  }
  return result;
}

// Returns true if the mapping succeeded and the matrix does no more than scale and translate;
// otherwise the rectangle is only the bounds of the mapped corners. The corners are filled in even
// for the identity.
bool TransformFixedRect(const MatrixRecord* matrix, FixedRect* rect, FixedPoint* corners) {
  FixedPoint own[4];
  if (!corners) corners = own;
  cornersOf(*rect, corners);
  const std::int16_t type = GetMatrixType(matrix);
  if (type == identityMatrixType) return true;
  const bool isExact = TransformFixedPoints(matrix, corners, 4) == noErr;
  // Taking opposite corners directly keeps the edges of an inverted rectangle in their order,
  // where boundsOf would sort them.
  if (type == translateMatrixType) {
    *rect = {corners[0].x, corners[0].y, corners[2].x, corners[2].y};
    return isExact;
  }
  *rect = boundsOf(corners);
  return isExact && type <= scaleTranslateMatrixType;
}

bool TransformRect(const MatrixRecord* matrix, Rect* rect, FixedPoint* corners) {
  FixedRect mapped = toFixed(*rect);
  const bool result = TransformFixedRect(matrix, &mapped, corners);
  *rect = {FixRound(mapped.top), FixRound(mapped.left), FixRound(mapped.bottom), FixRound(mapped.right)};
  return result;
}

// Measures where the mapped rectangle's top left lies now and translates by the difference: a left
// edge at 30.0 with x of 10.0 moves by -20.0.
void AlignMatrix(MatrixRecord* matrix, const Rect* rect, Fixed x, Fixed y) {
  FixedRect mapped = toFixed(*rect);
  TransformFixedRect(matrix, &mapped, nullptr);
  TranslateMatrix(matrix, low32(wide{x} - mapped.left), low32(wide{y} - mapped.top));
}

std::int16_t ComplexTransformRgn(const MatrixRecord* matrix, RgnHandle region) {
  Rect bounds;
  GetRegionBounds(region, &bounds);
  if (IsRegionRectangular(region)) return transformRectangularRgn(matrix, bounds, region);

  FixedPoint corners[4];
  cornersOf(toFixed(bounds), corners);
  std::int16_t result = noErr;
  // Mapping the corners one by one gives each its turn even if another fails. One matrix yields
  // one kind of error code, so combining them with OR keeps that code intact.
  for (FixedPoint& corner : corners) result |= TransformFixedPoints(matrix, &corner, 1);
  const FixedRect mapped = boundsOf(corners);
  const Rect destinationBounds = roundedDown(mapped);
  // Both edges are rounded down, so a shape from 3.2 to 3.9 has no width and leaves an empty
  // region. This is decided before errors are looked at.
  if (EmptyRect(&destinationBounds)) {
    SetEmptyRgn(region);
    return noErr;
  }
  if (result != noErr) return result;

  const std::int16_t left = destinationBounds.left, top = destinationBounds.top;
  MatrixRecord toOrigin = matrix ? *matrix : identityMatrix, inverse;
  TranslateMatrix(&toOrigin, -left * fixedOne, -top * fixedOne);
  InverseMatrix(&toOrigin, &inverse);

  // Declared before the worlds, which make themselves current, so that each return below restores
  // the caller's world.
  WorldSaver saver;
  const BitWorld source(bounds);
  if (source.error != noErr) return source.error;
  // Must come before the destination is made, because painting goes to the current world.
  PaintRgn(region);
  Rect atOrigin = destinationBounds;
  OffsetRect(&atOrigin, -left, -top);
  const BitWorld destination(atOrigin);
  if (destination.error != noErr) return destination.error;
  // The destination starts at a whole pixel, and the fractions put the samples where the mapped
  // bounds really begin: a left edge at 10.25 makes pixel 0 sample at 0.25.
  fetchPixels(inverse, mapped.left & 0xFFFF, mapped.top & 0xFFFF, source, destination);
  result = BitMapToRegion(region, destination.map());
  if (result == noErr) OffsetRgn(region, left, top);
  return result;
}
