/*
 * Public entry points for sprite worlds and the sprites in them. NewSpriteWorld supplies a world,
 * NewSprite takes that world to make sprites in it, and property, invalidation, idle and hit test
 * calls then work on either. Each forwards through enter to its _priv counterpart.
 */
#include "entry/enter.h"
#include "output/sprites/sprite_world.h"

OSErr NewSpriteWorld(SpriteWorld* world, GWorldPtr destination, GWorldPtr spriteLayer,
                     const RGBColor* backgroundColor, GWorldPtr background) {
  return enter(NewSpriteWorld_priv, world, destination, spriteLayer, backgroundColor, background);
}
// A return with an operand is allowed in a void function only when the operand is itself void, so
// DisposeSpriteWorld_priv has to stay without a result for this line to compile.
void DisposeSpriteWorld(SpriteWorld world) { return enter(DisposeSpriteWorld_priv, world); }
OSErr SetSpriteWorldMatrix(SpriteWorld world, const MatrixRecord* matrix) {
  return enter(SetSpriteWorldMatrix_priv, world, matrix);
}
OSErr SetSpriteWorldClip(SpriteWorld world, RgnHandle clip) {
  return enter(SetSpriteWorldClip_priv, world, clip);
}
OSErr SetSpriteWorldGraphicsMode(SpriteWorld world, std::int32_t mode, const RGBColor* color) {
  return enter(SetSpriteWorldGraphicsMode_priv, world, mode, color);
}
// The flags and mask have the same type, so exchanging them would compile silently.
OSErr SetSpriteWorldFlags(SpriteWorld world, std::uint32_t flags, std::uint32_t mask) {
  return enter(SetSpriteWorldFlags_priv, world, flags, mask);
}
OSErr InvalidateSpriteWorld(SpriteWorld world, const Rect* area) {
  return enter(InvalidateSpriteWorld_priv, world, area);
}
// The flags go in by value and the answer comes back separately, apart from the error code.
OSErr SpriteWorldIdle(SpriteWorld world, std::uint32_t flags, std::uint32_t* answer) {
  return enter(SpriteWorldIdle_priv, world, flags, answer);
}
// The sprite result comes first and the world second, so the world has to exist before this call.
OSErr NewSprite(Sprite* sprite, SpriteWorld world, ImageDescriptionHandle description, const void* data,
                const MatrixRecord* matrix, bool visible, std::int16_t layer) {
  return enter(NewSprite_priv, sprite, world, description, data, matrix, visible, layer);
}
void DisposeSprite(Sprite sprite) { return enter(DisposeSprite_priv, sprite); }
// Takes the world, not a sprite, and is separate from DisposeSpriteWorld.
void DisposeAllSprites(SpriteWorld world) { return enter(DisposeAllSprites_priv, world); }
// The value is a Word passed directly, while GetSpriteProperty takes an untyped address to write
// to. That address must point at storage large enough for the chosen property.
OSErr SetSpriteProperty(Sprite sprite, std::int16_t property, Word value) {
  return enter(SetSpriteProperty_priv, sprite, property, value);
}
OSErr GetSpriteProperty(Sprite sprite, std::int16_t property, void* value) {
  return enter(GetSpriteProperty_priv, sprite, property, value);
}
void InvalidateSprite(Sprite sprite) { return enter(InvalidateSprite_priv, sprite); }
// Tests one known sprite and answers with a bool; SpriteWorldHitTest below answers with a sprite
// instead.
OSErr SpriteHitTest(Sprite sprite, std::uint32_t flags, Point where, bool* hit) {
  return enter(SpriteHitTest_priv, sprite, flags, where, hit);
}
OSErr SpriteWorldHitTest(SpriteWorld world, std::uint32_t flags, Point where, Sprite* sprite) {
  return enter(SpriteWorldHitTest_priv, world, flags, where, sprite);
}
