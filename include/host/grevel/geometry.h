// Points and rectangles. Coordinates lie between the pixels; a sum that passes 16 bits becomes the nearest
// number that fits, so that nothing turns over at the edge of the plane.
#pragma once

#include "host/types.h"

// Everything there is. As an argument it means "no limit".
inline constexpr Rect wholePlane{-32768, -32768, 32767, 32767};

// Whether the rectangle has no pixel.
bool EmptyRect(const Rect* rect);
bool EqualRect(const Rect* a, const Rect* b);
bool PtInRect(Point point, const Rect* rect);

// What both have in common. False, and (0, 0, 0, 0), when that is nothing. `out` may be one of them.
bool SectRect(const Rect* a, const Rect* b, Rect* out);

// The smallest rectangle around both; an empty one adds nothing.
void UnionRect(const Rect* a, const Rect* b, Rect* out);

void OffsetRect(Rect* rect, std::int16_t dh, std::int16_t dv);

// Moves all four edges inwards, or outwards when negative. What would turn over becomes (0, 0, 0, 0).
void InsetRect(Rect* rect, std::int16_t dh, std::int16_t dv);

// The pixel of the rectangle that is nearest to the point.
Point PinRect(const Rect* rect, Point point);

// Moves and scales the rectangle as `from` is moved and scaled to become `to`. Each edge is rounded by
// itself, so rectangles that touch still touch. A side of `from` without length maps onto the edge of `to`.
void MapRect(Rect* rect, const Rect* from, const Rect* to);
void MapPt(Point* point, const Rect* from, const Rect* to);
