/*
 * Reckons with rectangles whose right and bottom edges lie just outside them, so one with equal or
 * crossed edges is empty. Intersecting, uniting and insetting turn an empty result into all zeros;
 * moving and mapping leave it as it comes out.
 */
#include "host/grevel/geometry.h"

#include <algorithm>

#include "host/grevel/mapping.h"

bool EmptyRect(const Rect* rect) { return rect->right <= rect->left || rect->bottom <= rect->top; }
bool EqualRect(const Rect* a, const Rect* b) { return *a == *b; }

bool PtInRect(Point point, const Rect* rect) {
  return point.h >= rect->left && point.h < rect->right && point.v >= rect->top && point.v < rect->bottom;
}

bool SectRect(const Rect* a, const Rect* b, Rect* out) {
  // Reckoned in full before anything is written, so the result may go into one of the two sources.
  const Rect both{std::max(a->top, b->top), std::max(a->left, b->left), std::min(a->bottom, b->bottom),
                  std::min(a->right, b->right)};
  const bool any = !EmptyRect(&both);
  *out = any ? both : Rect{};
  return any;
}

void UnionRect(const Rect* a, const Rect* b, Rect* out) {
  // The edges of an empty rectangle must not count, or one at 0, 0 would stretch the union to
  // there.
  if (EmptyRect(a) || EmptyRect(b)) {
    *out = EmptyRect(a) ? *b : *a;
    if (EmptyRect(out)) *out = {};
    return;
  }
  *out = {std::min(a->top, b->top), std::min(a->left, b->left), std::max(a->bottom, b->bottom),
          std::max(a->right, b->right)};
}

void OffsetRect(Rect* rect, std::int16_t dh, std::int16_t dv) { *rect = moved(*rect, dh, dv); }

// Negative distances enlarge. Edges that meet or cross give zeros: 10 to 14, inset by 3, would be
// 13 to 11.
void InsetRect(Rect* rect, std::int16_t dh, std::int16_t dv) {
  *rect = {cut(rect->top + dv), cut(rect->left + dh), cut(rect->bottom - dv), cut(rect->right - dh)};
  if (EmptyRect(rect)) *rect = {};
}

Point PinRect(const Rect* rect, Point point) {
  // The last place inside is one before the right edge: with 10 to 20, 25 becomes 19. The maximum
  // keeps the bounds in order for an empty rectangle, where everything goes to its left or top.
  const int lastH = std::max<int>(rect->left, rect->right - 1);
  const int lastV = std::max<int>(rect->top, rect->bottom - 1);
  return {cut(std::clamp<int>(point.v, rect->top, lastV)), cut(std::clamp<int>(point.h, rect->left, lastH))};
}

void MapPt(Point* point, const Rect* from, const Rect* to) {
  *point = {mapped(point->v, from->top, from->bottom, to->top, to->bottom),
            mapped(point->h, from->left, from->right, to->left, to->right)};
}

void MapRect(Rect* rect, const Rect* from, const Rect* to) {
  *rect = {mapped(rect->top, from->top, from->bottom, to->top, to->bottom),
           mapped(rect->left, from->left, from->right, to->left, to->right),
           mapped(rect->bottom, from->top, from->bottom, to->top, to->bottom),
           mapped(rect->right, from->left, from->right, to->left, to->right)};
}
