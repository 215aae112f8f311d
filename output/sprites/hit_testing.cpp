// Which sprite lies at a point.
#include "foundation/arithmetic.h"
#include "host/drop_error.h"
#include "kinemo/matrices.h"
#include "kinemo/sequence_parameters.h"
#include "output/sprites/sprite_world.h"

namespace {

constexpr std::uint32_t whatCounts = spriteHitBounds | spriteHitImage;

// In the image itself. A pixel lies where its middle does, or an image that is turned or enlarged would be hit
// beside its edges.
Point pointInImage(Sprite sprite, std::uint32_t flags, Point where) {
  constexpr Fixed half = 0x8000;
  FixedPoint point{where.h * 0x10000 + half, where.v * 0x10000 + half};
  if (flags & spriteHitInDestination) {
    TransformFixedPoints(&sprite->world->inverse, &point, 1);  // counts from the sprite layer's corner
    const Point corner = sprite->world->corner();
    point = {rFixAdd(point.x, corner.h * 0x10000), rFixAdd(point.y, corner.v * 0x10000)};
  }
  MatrixRecord inverse;
  InverseMatrix(&sprite->matrix, &inverse);
  TransformFixedPoints(&inverse, &point, 1);
  return {static_cast<std::int16_t>(point.y >> 16), static_cast<std::int16_t>(point.x >> 16)};
}

}  // namespace

OSErr SpriteHitTest_priv(Sprite sprite, std::uint32_t flags, Point where, bool* hit) {
  if (!hit) return paramErr;
  *hit = false;
  if (!isThere(sprite) || !(flags & whatCounts) || !sprite->description) return paramErr;
  if ((!sprite->canBeHit && !(flags & spriteHitAll)) || !sprite->sequence ||
      (!sprite->isVisible && !(flags & spriteHitInvisible))) {
    return noErr;
  }
  const Point point = pointInImage(sprite, flags, where);
  const Rect image{0, 0, sprite->height, sprite->width};
  *hit = PtInRect(point, &image);
  if (!*hit || !(flags & spriteHitImage)) return noErr;
  // Most codecs cannot tell: then all of the image counts.
  const OSErr error = PtInDSequenceData(sprite->sequence, sprite->data, sprite->dataSize, point, hit);
  if (error != noErr) *hit = true;
  return noErr;
}

OSErr SpriteWorldHitTest_priv(SpriteWorld world, std::uint32_t flags, Point where, Sprite* sprite) {
  if (!sprite) return paramErr;
  *sprite = nullptr;
  if (!isThere(world) || !(flags & whatCounts)) return paramErr;
  const std::vector<Sprite>& order = world->inOrder();
  for (auto each = order.rbegin(); each != order.rend(); ++each) {
    bool isHit = false;
    dropError("what cannot be asked is not hit",
              SpriteHitTest_priv(*each, flags | spriteHitInDestination, where, &isHit));
    if (!isHit) continue;
    *sprite = *each;
    return noErr;
  }
  return noErr;
}
